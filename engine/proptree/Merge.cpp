/*
 * Copies attributes and whole subtrees from one node to another. MergeNodes checks the pair,
 * removes the destination's children, merges the attributes and lets CopyChildren rebuild the
 * children depth first. The source is read through copies of its lists, so none of its locks is
 * held while the destination is written.
 */
#include "proptree/Merge.h"

namespace nolvaret::XMLParse {
namespace {

bool Passes(std::string_view name, Names include, Names exclude) {
    if (include.empty() && exclude.empty()) return true;
    // With include {a} and exclude {b}, a and c pass and b doesn't; with include {a} alone, c
    // fails too.
    return include.Has(name) || (!exclude.empty() && !exclude.Has(name));
}

// The destination is complete before it is put into a tree, so that no reader sees half of it.
int CopyChildren(const CoXMLNode& source, CoXMLNode& destination, Names skip) {
    int count = 0;
    for (auto& child : source.GetChildren()) {
        if (child->IsText()) {
            destination.AppendText(child->GetTextRef());
        } else if (child->FindNameInList(skip) < 0) {
            XMLNodePtr copy = CreateNode(child->GetName());
            MergeAttributes(child, copy, eZUT_AddNew);
            // The 1 is the copy itself, and texts aren't counted. The empty list means that skip
            // holds for the first level only.
            count += 1 + CopyChildren(*child, *copy, {});
            destination.InsertChild(copy);
        }
    }
    return count;
}

}    // namespace

int MergeAttributes(const XMLNodePtr& source, const XMLNodePtr& destination, eZUpdateType update, Names include,
                    Names exclude) {
    if (!source || !destination || source == destination) return -1;
    const auto attributes = source->GetAttributes();
    if (update == eZUT_ClearDest) destination->RemoveAttributes();
    int count = 0;
    for (auto& [name, text] : attributes) {
        if (!Passes(name, include, exclude)) continue;
        destination->SetAttributeT(name, text, update == eZUT_Update);
        ++count;
    }
    return count;
}

int MergeNodes(const XMLNodePtr& source, const XMLNodePtr& destination, bool copyName, eZUpdateType update,
               Names skip) {
    if (!source || source->IsText() || !destination || destination->IsInside(source.Get())) return -1;
    destination->RemoveNodes();
    if (copyName) destination->OnAttributeSet(source->GetName());
    MergeAttributes(source, destination, update);
    return CopyChildren(*source, *destination, skip);
}

}    // namespace nolvaret::XMLParse
