#include "framework/IZPersistImpl.h"

#include <nolvaret/BStr.h>
#include <sys/stat.h>

#include "platform/system/ComCall.h"
#include "platform/system/File.h"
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

bool IsEmpty(const XMLNodePtr& document) { return !document->HasAttributes() && document->GetChildCount() == 0; }

enum class DocumentKind { Text, File, Folder };

// A document isn't asked of the disk: that may not answer for long, and a list makes copies of its items by this.
DocumentKind DocumentKindOf(const std::string& xmlOrPath) {
    const size_t first = xmlOrPath.find_first_not_of(" \t\r\n");
    if (first != std::string::npos && xmlOrPath[first] == '<') return DocumentKind::Text;
    struct stat info;
    // A file whose disk fails is there all the same: reading it tells why it can't be read.
    if (stat(xmlOrPath.c_str(), &info) != 0)
        return ResultOfErrno(errno) == Z_E_NO_ENTRY ? DocumentKind::Text : DocumentKind::File;
    return S_ISDIR(info.st_mode) ? DocumentKind::Folder : DocumentKind::File;
}

}    // namespace

HRESULT IZPersistImpl::PersistSaveToFile(const char16_t*, const char16_t* path, const char16_t* params) {
    if (!path || !*path) return E_INVALIDARG;
    return ComCall([&] {
        const std::string file = FullPath(ToUtf8(path));    // media lie relative to it
        if (DocumentKindOf(file) == DocumentKind::Folder) return E_ACCESSDENIED;
        XMLNodePtr options = ReadParams(params, file);
        XMLNodePtr document = XMLParse::CreateNode(kRoot);
        const HRESULT made = PersistSave_I(document, file, options);
        if (FAILED(made) && IsEmpty(document)) return made;
        const HRESULT hr =
            SaveXMLToFile(document, file,
                          {.unicode = GetNodeAttribute(options, "unicode", false),
                           .header = GetNodeAttribute(options, "xml_header", false) ? kHeader : std::string_view()});
        return FAILED(made) && SUCCEEDED(hr) ? made : hr;
    });
}

HRESULT IZPersistImpl::PersistSaveToString(const char16_t*, BSTR* xml, const char16_t* params) {
    if (!xml) return E_POINTER;
    return ComCall([&] {
        XMLNodePtr options = ReadParams(params);
        XMLNodePtr document = XMLParse::CreateNode(kRoot);
        HRESULT hr = PersistSave_I(document, GetNodeAttribute(options, "path", ""), options);
        if (SUCCEEDED(hr) || !IsEmpty(document)) *xml = BStr(SaveToString(document)).Detach();
        return FAILED(hr) ? hr : S_OK;
    });
}

HRESULT IZPersistImpl::PersistLoad(const char16_t*, const char16_t* xmlOrPath, const char16_t* params) {
    if (!xmlOrPath || !*xmlOrPath) return E_INVALIDARG;
    return ComCall([&] {
        std::string text = ToUtf8(xmlOrPath);
        const DocumentKind kind = DocumentKindOf(text);
        if (kind == DocumentKind::Folder) return E_ACCESSDENIED;
        const std::string file = kind == DocumentKind::File ? FullPath(text) : std::string();
        XMLNodePtr options = ReadParams(params, file);
        XMLNodePtr document = XMLParse::CreateNode("bc-root");
        HRESULT hr = kind == DocumentKind::File ? LoadXMLFromFile(document, file) : ParseDocument(document, text);
        if (FAILED(hr)) return hr;
        std::string().swap(text);    // a long list takes its memory again while it loads
        return PersistLoad_I(document, file.empty() ? GetNodeAttribute(options, "path", "") : file, options);
    });
}

}    // namespace nolvaret
