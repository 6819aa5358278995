#include "output/CZDelayImpl.h"

namespace nolvaret {
namespace {

constexpr Option<bool> kEnabled{"mdelay.enabled", false};
constexpr Option<bool> kLivePreview{"mdelay.live_preview", false};

}    // namespace

void CZDelayImpl::InitDefaults(PropertyTree& tree) {
    enabled_.Bind(tree, kEnabled, "object");
    livePreview_.Bind(tree, kLivePreview, "object");
}

HRESULT CZDelayImpl::ProcessFrame(IUnknown*, ComPtr<IZFFrame_I>*) {
    if (enabled_.Get()) enabled_.Set(false);    // clients see that nothing is delayed
    return S_FALSE;
}

}    // namespace nolvaret
