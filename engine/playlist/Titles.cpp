#include "playlist/Titles.h"

#include <algorithm>
#include <utility>

#include "fileobject/CgCommand.h"
#include "playlist/CgItems.h"
#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

XMLParse::XMLNodePtr TitlesOf(const Item& item) { return item ? item->Tree().FindPropsNode("cg") : nullptr; }

}    // namespace

void Titles::Enter(const Item& item, int64_t position) {
    Leave();
    if (!list_.IsPlaying()) return;
    shown_ = item;
    CgItemsUpdate(item, true, position);
}

void Titles::Leave() {
    const Item item = std::exchange(shown_, nullptr);
    if (!item) return;
    list_.locks.ReleaseLater(item->Identity());
    CgItemsUpdate(item, false, 0);
}

void Titles::CgItemsUpdate(const Item& item, bool isEntering, int64_t position) {
    const XMLParse::XMLNodePtr titles = TitlesOf(item);
    const ComPtr<ICgEngine> engine = titles ? FindCgEngine(list_.owner.Identity()) : nullptr;
    if (!engine) return;
    const PlayRange::Values range = item->Range();
    const CgScene scene{.titles = titles,
                        .nextTitles = isEntering ? TitlesOf(Upcoming()) : announced_,
                        .isEntering = isEntering,
                        .position = ToSeconds(std::max<int64_t>(position - range.in, 0)),
                        .duration = ToSeconds(range.out - range.in),
                        .basePath = list_.owner.ListName(),
                        .sendsFileTime = ReadOption(list_.owner.Tree(), list_options::kCgFileTime, "object")};
    announced_ = isEntering ? scene.nextTitles : nullptr;
    ComCall([&] { return CgApplyItemProps(*engine.Get(), scene); });    // a plug-in that throws doesn't stop the list
}

// A break is followed by the film that it interrupts, and no break is announced. The next slot isn't settled yet when
// an item goes on air.
Item Titles::Upcoming() const {
    Item item = list_.items.Current();
    if (const Item owner = WithoutCommand(item); owner && !BreakPlayer::EndsWithWhatPlays(owner)) return owner;
    for (int32_t left = list_.items.Count(); item && left > 0; --left) {
        item = list_.next.FindFollowing(item, list_.IsLoop());
        if (item && !item->IsCommand()) return item;
    }
    return nullptr;
}

}    // namespace nolvaret
