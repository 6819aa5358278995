/*
 * Creates a preview object and feeds it a player's frames in one of two ways: the preview is
 * started on the player and pulls them, or the output pushes them through a channel added for it.
 * Create has to come first, since the other calls do nothing while no preview is held.
 */
#include "fileobject/PreviewLink.h"

#include <nolvaret/BStr.h>

#include <algorithm>

#include "formats/NodeExport.h"
#include "foundation/FrameRuntime.h"
#include "framework/PreviewOptions.h"
#include "framework/PropsRoutes.h"
#include "output/IZProxyImpl2.h"
#include "platform/com/ClassTable.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

constexpr char16_t kChannel[] = u"_preview_";

}    // namespace

void PreviewLink::Create() {
    ComPtr<IZObject> preview = CreateClass<IZObject>(CLSID_ZPreview);
    // Without an object the name would go to the properties of the whole process.
    if (preview) PropsSetAny(preview.Get(), "register_object", "false");
    preview_.Set(std::move(preview));
}

void PreviewLink::Connect(IUnknown* player, IZProxyImpl2& output, PropertyTree& options) {
    ComPtr<IZObject> preview = preview_.Get();
    ComPtr<IZPacker_I> packer = preview.As<IZPacker_I>();
    if (!packer) return;
    const bool pulls = ReadOption(options, preview_options::kPull);
    PropsSetAny(preview.Get(), "pull_mode", pulls ? "true" : "false");
    // In both modes the packer is opened on the player before frames can flow. Disconnect goes the
    // other way round: the channel first, then the packer.
    packer->PackerOpen_I(player);
    if (pulls)
        preview->ObjectStart(player);
    else if (auto receiver = preview.As<IZReceiver_I>())
        output.ChannelAdd_I(receiver.Get(), kChannel, u"rate_control=0", nullptr);
}

void PreviewLink::Disconnect(IZProxyImpl2& output) {
    ComPtr<IZPacker_I> packer = preview_.Get().As<IZPacker_I>();
    if (!packer) return;
    // Called after pull mode too, where Connect has added no channel.
    output.SenderChannelRemove_I(kChannel);
    packer->PackerClose_I();
}

void PreviewLink::SetOptions(PropertyTree& options) {
    ComPtr<IZObject> preview = preview_.Get();
    if (preview)
        FlattenNodeTree(options.GetPropsNode(), preview.Get(), Names(kPreviewOptions.data(), kPreviewOptions.size()));
}

// Nothing is also the answer for a preview option while no preview is held, so it doesn't prove
// that the name is foreign to the preview.
std::optional<HRESULT> PreviewLink::SetOption(std::string_view path, std::string_view value) {
    ComPtr<IZProps> preview = preview_.Get().As<IZProps>();
    if (!preview || std::find(kPreviewOptions.begin(), kPreviewOptions.end(), path) == kPreviewOptions.end())
        return std::nullopt;
    return preview->PropsSet(BStr(path), BStr(value));
}

}    // namespace nolvaret
