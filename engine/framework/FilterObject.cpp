/*
 * Makes one filter at the first demand and keeps it for later calls. Get writes the setting into
 * it each time, after giving up the lock, so other callers needn't wait for that.
 */
#include "framework/FilterObject.h"

#include <nolvaret/BStr.h>

#include "platform/com/ClassTable.h"

namespace nolvaret {

void FilterObject::Load() {
    Hold hold(lock_);
    if (!filter_) filter_ = CreateClass<IZPlugin>(classId_);
}

ComPtr<IZPlugin> FilterObject::Get(std::string_view setting) {
    if (setting.empty()) return nullptr;
    Hold hold(lock_);
    if (!filter_) filter_ = CreateClass<IZPlugin>(classId_);    // a missing class is soon asked for: the table knows
    ComPtr<IZPlugin> filter = filter_;
    hold.unlock();
    auto props = filter.As<IZProps>();
    if (!props) return nullptr;
    props->PropsSet(BStr(option_), BStr(setting));
    return filter;
}

}    // namespace nolvaret
