#include "framework/IZPersistImpl.h"

#include <nolvaret/BStr.h>
#include <sys/stat.h>

#include "platform/system/ComCall.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr std::string_view kRoot = "m_config";
constexpr std::string_view kHeader = "<?xml version=\"1.0\"?>\r\n";

// A client's parameters, with the document's path unless they name another.
XMLNodePtr ReadParams(const char16_t* params, const std::string& path = {}) {
    XMLNodePtr node = XMLParse::CreateNode("param");
    ParseAttributes(node, ToUtf8(params));
    if (!path.empty()) SetNodeAttribute(node, "path", path, false, true);
    return node;
}

bool IsFile(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0;
}

}    // namespace

HRESULT IZPersistImpl::PersistSaveToFile(const char16_t*, const char16_t* path, const char16_t* params) {
    if (!path || !*path) return E_INVALIDARG;
    return ComCall([&] {
        std::string file = ToUtf8(path);
        XMLNodePtr options = ReadParams(params, file);
        XMLNodePtr document = XMLParse::CreateNode(kRoot);
        if (HRESULT hr = PersistSave_I(document, file, options); FAILED(hr)) return hr;
        return SaveXMLToFile(document, file,
                             {.unicode = GetNodeAttribute(options, "unicode", false),
                              .header = GetNodeAttribute(options, "xml_header", false) ? kHeader : std::string_view()});
    });
}

HRESULT IZPersistImpl::PersistSaveToString(const char16_t*, BSTR* xml, const char16_t* params) {
    if (!xml) return E_POINTER;
    return ComCall([&] {
        XMLNodePtr options = ReadParams(params);
        XMLNodePtr document = XMLParse::CreateNode(kRoot);
        HRESULT hr = PersistSave_I(document, GetNodeAttribute(options, "path", ""), options);
        if (SUCCEEDED(hr)) *xml = BStr(SaveToString(document)).Detach();
        return FAILED(hr) ? hr : S_OK;
    });
}

HRESULT IZPersistImpl::PersistLoad(const char16_t*, const char16_t* xmlOrPath, const char16_t* params) {
    if (!xmlOrPath || !*xmlOrPath) return E_INVALIDARG;
    return ComCall([&] {
        std::string text = ToUtf8(xmlOrPath);
        const bool isFile = IsFile(text);
        XMLNodePtr options = ReadParams(params, isFile ? text : std::string());
        XMLNodePtr document = XMLParse::CreateNode("bc-root");
        HRESULT hr = isFile ? LoadXMLFromFile(document, text) : ParseText(document, text);
        if (FAILED(hr)) return hr;
        return PersistLoad_I(document, isFile ? text : GetNodeAttribute(options, "path", ""), options);
    });
}

}    // namespace nolvaret
