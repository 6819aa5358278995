// IZPersist: an object's state as an XML document, in a file or a text.
#pragma once
#include <nolvaret/Interfaces.h>

#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// Any thread may call. Nothing is kept between two calls.
class IZPersistImpl : public IZPersist {
public:
    HRESULT PersistSaveToFile(const char16_t* objectName, const char16_t* path, const char16_t* params) override;
    HRESULT PersistSaveToString(const char16_t* objectName, BSTR* xml, const char16_t* params) override;
    HRESULT PersistLoad(const char16_t* objectName, const char16_t* xmlOrPath, const char16_t* params) override;

protected:
    // Fills the empty document with the object's state, or brings the object into the document's. Paths of media in it
    // are relative to `basePath`, the document's own; empty when it has none. `params` has what the client gave as
    // parameters.
    // A failure to save leaves the document empty. If it isn't, it is whole and gets saved, but something that was to
    // lie beside it is missing, as a film that an export can't copy.
    virtual HRESULT PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                  const XMLParse::XMLNodePtr& params) = 0;
    virtual HRESULT PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                  const XMLParse::XMLNodePtr& params) = 0;
};

}    // namespace nolvaret
