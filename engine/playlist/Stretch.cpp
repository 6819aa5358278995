/*
 * Notes an item's seek count and, if it has ended, its stretch number and direction, then compares
 * them with the item's present state to tell whether that end still stands.
 */
#include "playlist/Stretch.h"

#include "fileobject/PlayPhase.h"
#include "foundation/PlaybackRate.h"

namespace nolvaret {
namespace {

// As the item's object counts, once that has the phase; else 0.
uint64_t StretchIn(ePlayPhase wanted, const ComPtr<CCoZItem>& item) {
    ePlayPhase phase = ePP_Closed;
    uint64_t stretch = 0;
    const auto player = item->InnerObject().As<IZPlayPhase_I>();
    return player && player->PlayPhaseGet_I(&phase, &stretch) == S_OK && phase == wanted ? stretch : 0;
}

}    // namespace

Stretch::Stretch(const ComPtr<CCoZItem>& item) : record_(item ? item->Record() : nullptr) {
    if (!record_) return;
    seeks_ = record_->seeks;
    ended_ = StretchIn(ePP_Ended, item);
    isBackwards_ = ended_ && PlaysBackwards(item->InnerObject().Get());
}

bool Stretch::IsOver() const {
    const bool wasSeeked = record_ && seeks_ != record_->seeks;
    // Without a record ended_ is 0 too, so an empty Stretch leaves here and record_ is set below.
    if (!wasSeeked && ended_ == 0) return false;
    const std::vector<ComPtr<IUnknown>> items = record_->Items();
    if (items.empty()) return wasSeeked;
    const ComPtr<CCoZItem> item = CCoZItem::Of(items.front().Get());
    if (wasSeeked) return item->Phase() != ePP_Ended;
    const uint64_t now = StretchIn(ePP_Running, item);
    // Ended in stretch 4: running in 5 the same way gives true; running in 5 the other way, or not
    // running (0), gives false.
    return now != 0 && now != ended_ && PlaysBackwards(item->InnerObject().Get()) == isBackwards_;
}

}    // namespace nolvaret
