#include "playlist/Stretch.h"

#include "fileobject/PlayPhase.h"

namespace nolvaret {

namespace {

bool PlaysBackwards(const ComPtr<CCoZItem>& item) {
    double rate = 1;
    return AskInner(item->InnerObject(), &IZFile::FileRateGet, &rate) == S_OK && rate < 0;
}

}    // namespace

Stretch::Stretch(const ComPtr<CCoZItem>& item) : record_(item ? item->Record() : nullptr) {
    if (!record_) return;
    seeks_ = record_->seeks;
    ePlayPhase phase = ePP_Closed;
    const auto player = item->InnerObject().As<IZPlayPhase_I>();
    if (player) player->PlayPhaseGet_I(&phase, &ended_);
    if (phase != ePP_Ended) ended_ = 0;
    isBackwards_ = ended_ && PlaysBackwards(item);
}

bool Stretch::IsOver() const {
    const bool wasSeeked = record_ && seeks_ != record_->seeks;
    if (!wasSeeked && ended_ == 0) return false;
    const std::vector<ComPtr<IUnknown>> items = record_->Items();
    if (items.empty()) return wasSeeked;
    const ComPtr<CCoZItem> item = CCoZItem::Of(items.front().Get());
    if (wasSeeked) return item->Phase() != ePP_Ended;
    ePlayPhase phase = ePP_Closed;
    uint64_t now = ended_;
    if (const auto player = item->InnerObject().As<IZPlayPhase_I>()) player->PlayPhaseGet_I(&phase, &now);
    return phase == ePP_Running && now != ended_ && PlaysBackwards(item) == isBackwards_;
}

}    // namespace nolvaret
