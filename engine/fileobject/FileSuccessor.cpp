/*
 * Makes a new file object from an existing one by saving that to a string and loading the string
 * into the new one. Both public calls go through CreateCopy. CopyCreate_I hands out its result as
 * it is, while SuccessorCreate_I then moves names, tracks and the queue over.
 */
#include "fileobject/FileSuccessor.h"

#include <nolvaret/BStr.h>

#include "fileobject/CCoZFile.h"
#include "framework/StoredOptions.h"
#include "output/OutputOptions.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// The node "file" comes with the target, and the statistics begin anew.
void CopyOptions(PropertyTree& from, PropertyTree& to) {
    // Fetched before the loop, which leaves this node out by identity, not by name.
    const XMLNodePtr source = from.GetPropsNode(), statistics = from.GetStatisticsNode("stat");
    MergeAttributes(source, to.GetPropsNode(), eZUT_Update);
    for (const XMLNodePtr& node : source->GetChildren())
        if (!node->IsText() && !node->IsNamed("file") && node != statistics)
            MergeNodes(node, to.GetPropsNode(node->GetName()), false, eZUT_Update);
}

}    // namespace

HRESULT CCoZFile::CreateCopy(ComPtr<CCoZFile>* copy) {
    return ComCall([&] {
        const KeptOptions kept;
        BStr saved;
        if (HRESULT hr = PersistSaveToString(nullptr, saved.Put(), nullptr); FAILED(hr)) return hr;
        ComPtr<CCoZFile> made = MakeObject<CCoZFile>(0);
        // Goes before the load, so that what the saved document does hold is applied last.
        CopyOptions(Tree(), made->Tree());    // a document holds only some of them
        made->SetItemOptions(0);              // this one may have stood alone
        if (HRESULT hr = made->PersistLoad(nullptr, saved, nullptr); FAILED(hr)) return hr;
        // Only a loaded copy gets the listeners; after an earlier return `copy` is still
        // untouched.
        made->Events().ShareListenersOf(Events());
        *copy = std::move(made);
        return S_OK;
    });
}

HRESULT CCoZFile::CopyCreate_I(IZObject** copy) {
    ComPtr<CCoZFile> made;
    // On failure `made` stays empty, so the caller gets null along with the error.
    const HRESULT hr = CreateCopy(&made);
    *copy = made.Detach();
    return hr;
}

HRESULT CCoZFile::SuccessorCreate_I(IZObject** successor) {
    ComPtr<CCoZFile> made;
    const HRESULT hr = CreateCopy(&made);
    // CreateCopy fills `made` as its last step, so testing it is as good as testing `hr`.
    if (made) {    // the name is the item's
        made->SenderNameShare_I(*this);
        made->ObjectNameSet(BStr(ObjectName()));
        constexpr const auto& kOffered = output_options::kExternalAccess;
        WriteOption(made->Tree(), kOffered, ReadOption(Tree(), kOffered, "object"), "object");
        made->TakeTracksOf(*this);
        made->filmShift_ = filmShift_.load();
    }
    if (const std::optional<WaitingTarget> film = programme_.Own(); made && film) made->RestoreTracks(*film->tracks);
    // Tested before TakeQueued, so that a failed copy leaves the queue with this object.
    if (made)
        if (std::optional<WaitingTarget> queued = programme_.TakeQueued()) made->programme_.Queue(std::move(*queued));
    if (made) departure_.Detaches();
    *successor = made.Detach();
    return hr;
}

}    // namespace nolvaret
