/*
 * Starts each lookup at the root that the shared Bindings holds at that moment, so a root replaced
 * through SetPropsNode counts from the next call on.
 */
#include "proptree/PropertyTree.h"

#include "proptree/Bindings.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

PropertyTree::PropertyTree(std::string_view rootName) : bindings_(std::make_shared<Bindings>()) {
    bindings_->SetRoot(XMLParse::CreateNode(rootName), bindings_);
}

// The Bindings is shared and may be held longer than this object lives, so its root is taken out
// here explicitly.
PropertyTree::~PropertyTree() { bindings_->SetRoot(nullptr, bindings_); }

XMLNodePtr PropertyTree::GetPropsNode(std::string_view path) { return GetNode(bindings_->Root(), path, true); }
XMLNodePtr PropertyTree::FindPropsNode(std::string_view path) const {
    XMLNodePtr root = bindings_->Root();
    return path.empty() ? root : GetNode(root, path);
}

XMLNodePtr PropertyTree::SetPropsNode(const XMLNodePtr& root) {
    if (root) bindings_->SetRoot(root, bindings_);
    return bindings_->Root();
}

XMLNodePtr PropertyTree::GetStatisticsNode(std::string_view defaultPath) {
    // A missing attribute gives "stat"; one that is there but empty lets `defaultPath` in.
    std::string path = GetNodeAttribute(FindPropsNode("object"), kStatisticsPath, "stat");
    if (path.empty()) path = defaultPath;
    return path.empty() ? nullptr : GetPropsNode(path);
}

HRESULT PropertyTree::ParseText(std::string_view xml) { return XMLParse::ParseText(bindings_->Root(), xml); }

}    // namespace nolvaret
