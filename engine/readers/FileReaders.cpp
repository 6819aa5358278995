#include "readers/FileReaders.h"

#include <nolvaret/BStr.h>

#include <optional>
#include <vector>

#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "graph/CDecodeParser.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "readers/ImageTarget.h"
#include "readers/OpenTargets.h"
#include "readers/ReaderCreation.h"
#include "readers/TargetOptions.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

constexpr double kPreroll = 1.0;    // seconds

bool IsPlaying(eZState state) { return state > eZS_Stopped; }

std::u16string FileNameOf(IZPacker_I* reader) {
    BStr name;
    if (auto file = QueryFor<IZFile>(reader)) file->FileNameGet(name.Put());
    return std::u16string(name.View());
}

}    // namespace

void FileReaders::NextIndex() {
    states_[++current_ & 1].atStart = false;    // it plays from now on
}

std::array<ComPtr<IZPacker_I>, 2> FileReaders::TakeAll() { return {slots_[0].Detach(), slots_[1].Detach()}; }

// ---- Opening ----

// One target on its way into a slot, with the object lock held.
class FileReaders::Opening {
public:
    Opening(FileReaders& readers, int32_t index, const How& how, std::string target)
        : readers_(readers),
          slot_(readers.slots_[index & 1]),
          state_(readers.states_[index & 1]),
          how_(how),
          target_(std::move(target)),
          options_(FindTargetOptions(readers.owner_.Tree().GetPropsNode(), target_)) {}

    HRESULT Run() {
        if (!how_.reuseOff && FileNameOf(slot_.Get().Get()) == ToUtf16(target_)) return Reuse();
        HRESULT hr = PutReader();
        if (FAILED(hr)) return hr;
        hr = OpenReader();
        if (FAILED(hr) && !state_.isDecoder && state_.kind == Kind::Image && IsDecoderAvailable())
            hr = OpenPictureWithDecoder();
        if (FAILED(hr)) Empty();
        return hr;
    }

    // Readers that left the slot; to be released once the object lock is free.
    std::vector<ComPtr<IZPacker_I>> left;

private:
    HRESULT Reuse();
    HRESULT PutReader();
    HRESULT PutDecoder();
    bool WantsFilterGraph();
    HRESULT OpenReader();
    HRESULT OpenItem();
    HRESULT OpenPictureWithDecoder();
    void Empty();

    FileReaders& readers_;
    CAutoObj<IZPacker_I>& slot_;
    SlotState& state_;
    const How& how_;
    const std::string target_;
    const XMLNodePtr options_;
};

// The slot's reader has this target already.
HRESULT FileReaders::Opening::Reuse() {
    // One that was played, or is still being played to its end, has to go back to its start first.
    if (how_.openItem || !(state_.atStart || how_.interrupted)) return OpenItem();
    LockGuard props(readers_.owner_.PropsLock(), LockMode::Write, "UpdateFile_I");
    readers_.FillFileInfoProps(slot_.Get().Get());
    return S_FALSE;
}

void FileReaders::Opening::Empty() {
    ComPtr<IZPacker_I> reader = slot_.Detach();
    if (!reader) return;
    reader->PackerClose_I();
    left.push_back(std::move(reader));
}

HRESULT FileReaders::Opening::PutReader() {
    const bool isObject = IsObjectUrl(target_);
    const bool isPicture = !isObject && IsImageFileName(target_) != ImageKind::None &&
                           !GetNodeAttribute(options_, "image.force_ffmpeg", false);
    state_.kind = isPicture ? Kind::Image : isObject || IsStreamUrl(target_) ? Kind::Stream : Kind::File;
    if (!isPicture && !isObject) return WantsFilterGraph() ? Empty(), REGDB_E_CLASSNOTREG : PutDecoder();

    Empty();
    state_.isDecoder = false;
    ComPtr<IZPacker_I> reader;
    const XMLNodePtr root = readers_.owner_.Tree().GetPropsNode();
    const HRESULT hr = isPicture ? CreateImageReader(root, &reader) : CreateSinkReader(root, &reader);
    slot_.Set(std::move(reader));
    return hr;
}

// Media files go to the decoder unless a client, or the table of file types, names the other reader.
bool FileReaders::Opening::WantsFilterGraph() {
    const std::string choice = GetNodeAttribute(options_, "decode", "");
    if (EqualNoCase(choice, "ffmpeg")) return false;
    const XMLNodePtr type = CDecodeParser::Get().ParseOpenTarget(target_);
    return type && (EqualNoCase(choice, "dshow") || EqualNoCase(GetNodeAttribute(type, "decode", ""), "dshow"));
}

// A decoder that is there already takes the next target too.
HRESULT FileReaders::Opening::PutDecoder() {
    if (EqualNoCase(FindFileExtension(target_), ".sbe")) readers_.owner_.Tree().Set("object::external_process", false);
    ComPtr<IZPacker_I> reader = slot_.Get();
    if (reader && state_.isDecoder) {
        reader->PackerClose_I();
        return S_FALSE;
    }
    Empty();
    state_.isDecoder = true;
    const HRESULT hr = CoCreateInstance(CLSID_ZDecoderReader, nullptr, 0, IID_IZPacker_I, reader.PutVoid());
    slot_.Set(std::move(reader));
    return hr;
}

// Hands the target over and opens it.
HRESULT FileReaders::Opening::OpenReader() {
    const ComPtr<IZPacker_I> reader = slot_.Get();
    auto file = QueryFor<IZFile>(reader.Get());
    if (!file) return E_UNEXPECTED;
    // What it doesn't like about them shows when it opens.
    const std::string parameters = state_.isDecoder ? SaveToStream(options_) : std::string();
    file->FileNameSet(ToUtf16(target_).c_str(), ToUtf16(parameters).c_str());
    if (auto format = QueryFor<IZFormat>(reader.Get())) {
        const Z_AV_PROPS wanted = readers_.formats_.GetSlot(eZFT_Convert);
        format->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
        format->FormatAudioSet(eZFT_Convert, &wanted.audProps);
    }
    return OpenItem();
}

HRESULT FileReaders::Opening::OpenItem() {
    FileReadersOwner& owner = readers_.owner_;
    const double preroll = GetNodeAttribute(options_, "preroll-in", kPreroll);
    const HRESULT hr = owner.OpenItemFile(slot_.Get().Get(), preroll, how_.position, owner.PlaybackRate());
    state_.atStart = SUCCEEDED(hr);
    return hr;
}

// The decoder knows more kinds of pictures. It has no length for them, so they get an out point.
HRESULT FileReaders::Opening::OpenPictureWithDecoder() {
    if (HRESULT hr = PutDecoder(); FAILED(hr)) return hr;
    const HRESULT hr = OpenReader();
    if (FAILED(hr)) return hr;
    bool found = false;
    const std::string duration = GetNodeAttribute(options_, "img.default_duration", "", &found);
    const bool hasOutPoint = GetNodeAttribute(options_, "out", 0.0) > GetNodeAttribute(options_, "in", 0.0);
    if (found && !hasOutPoint) SetNodeAttribute(options_, "out", duration);
    return hr;
}

HRESULT FileReaders::UpdateFile_I(int32_t index, const How& how, const std::string* target) {
    return Open(index, how, target, how.wait == Wait::WhilePlaying ? eZS_Paused : eZS_Error);
}

HRESULT FileReaders::Open(int32_t index, const How& how, const std::string* target, eZState least) {
    return ComCall([&]() -> HRESULT {
        std::optional<Opening> opening;    // outlives the lock
        std::optional<LockGuard> hold;
        CRWSynchroLiteRW& lock = owner_.ObjectLock();
        if (how.wait == Wait::ForLock)
            hold.emplace(lock, LockMode::Write, "UpdateFile_I");
        else
            hold.emplace(lock, LockMode::Write, "UpdateFile_I",
                         [&] { return how.wait == Wait::No || owner_.GetState() < least; });
        if (!*hold) return how.wait == Wait::No ? Z_E_BUSY : E_ABORT;
        if (owner_.GetState() < least) return E_ABORT;
        if (IsPlaying(owner_.GetState()) && index <= current_) return Z_E_TIMEOUT;
        const std::string path = target ? *target : owner_.FilePathGet_I();
        if (path.empty()) return E_INVALIDARG;
        opening.emplace(*this, index, how, path);
        return opening->Run();
    });
}

// ---- The same target once more ----

bool FileReaders::UpdateNext_I(bool tryLock, bool queued, bool reuseOff) {
    if (!queued) {
        LockGuard target(targetLock_, LockMode::Write, "UpdateNext_I");
        UpdateFile_I(current_ + 1, {.wait = tryLock ? Wait::No : Wait::ForLock, .reuseOff = reuseOff});
        return true;
    }
    LockGuard target(targetLock_, LockMode::Write, "UpdateNext_I", [] { return true; });
    if (!target || preparing_.exchange(true)) return false;
    ComPtr<IUnknown> keep(owner_.Identity());
    QueueWork([this, keep, index = current_ + 1, reuseOff] { UpdateFile_Thread(index, reuseOff); });
    return true;
}

void FileReaders::UpdateFile_Thread(int32_t index, bool reuseOff) {
    LockGuard target(targetLock_, LockMode::Write, "UpdateFile_Thread");
    Open(index, {.reuseOff = reuseOff}, nullptr, eZS_Stopped);    // a failure shows when its turn comes
    preparing_ = false;
}

// ---- What the reader knows of its file ----

HRESULT FileReaders::FillFileInfoProps(IUnknown* reader) {
    auto packer = QueryFor<IZPacker_I>(reader);
    if (!packer) return E_NOINTERFACE;
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    if (SUCCEEDED(packer->PackerFormatGet_I(&video, &audio))) {
        FormatSlots::Stored<Z_VID_PROPS> videoBefore;
        FormatSlots::Stored<Z_AUD_PROPS> audioBefore;
        formats_.SetVideo(eZFT_Input, &video, &videoBefore);
        formats_.SetAudio(eZFT_Input, &audio, &audioBefore);
        owner_.SetInputAudio(audio);
    }
    auto props = QueryFor<IZProps>(reader);
    if (!props) return E_NOINTERFACE;

    const XMLNodePtr file = owner_.Tree().GetPropsNode("file");
    BStr tree;
    props->PropsGet(nullptr, tree.Put());
    const XMLNodePtr parsed = XMLParse::CreateNode("zfile-xxx");
    if (tree && SUCCEEDED(ParseText(parsed, tree.Utf8())))
        if (const XMLNodePtr info = GetNode(parsed, "info"))
            MergeNodes(info, GetNode(file, "info", true), false, eZUT_Update);
    if (QueryFor<IZFile>(reader)) SetNodeAttribute(file, "info::path", ToUtf8(FileNameOf(packer.Get())), true);

    std::string start = GetNodeAttribute(file, "start_timecode", "");
    const bool isFromUser = !start.empty();
    if (!isFromUser) {
        start = GetNodeAttribute(file, "info::start_timecode", "");
        SetNodeAttribute(file, "start_timecode", "");
    }
    owner_.SetStartTimecode(start, isFromUser);
    for (auto [timecodeName, name] : {std::pair{"tc_in", "in"}, std::pair{"tc_out", "out"}}) {
        const Z_TIMECODE timecode = ParseTimeText(GetNodeAttribute(file, timecodeName, ""), video.dblRate);
        if (IsValidTimecode(timecode)) SetNodeAttribute(file, name, owner_.TimecodeToSeconds(timecode));
    }
    return S_OK;
}

}    // namespace nolvaret
