#include "playlist/Stretch.h"

namespace nolvaret {

bool Stretch::IsOver() const {
    if (!record_ || seeks_ == record_->seeks) return false;
    const std::vector<ComPtr<IUnknown>> items = record_->Items();
    return items.empty() || CCoZItem::Of(items.front().Get())->Phase() != ePP_Ended;
}

}    // namespace nolvaret
