#include "readers/FileReaders.h"

#include <nolvaret/BStr.h>

#include <optional>
#include <vector>

#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "packer/TargetOptions.h"
#include "platform/system/File.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "readers/GraphChoice.h"
#include "readers/ImageTarget.h"
#include "readers/OpenTargets.h"
#include "readers/ReaderCreation.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

constexpr std::chrono::seconds kRetryDelay{1};

bool IsPlaying(eZState state) { return state > eZS_Stopped; }

class Underway {
public:
    explicit Underway(std::atomic<int>& count) : count_(count) { ++count_; }
    ~Underway() { --count_; }
    Underway(const Underway&) = delete;
    Underway& operator=(const Underway&) = delete;

private:
    std::atomic<int>& count_;
};

std::u16string FileNameOf(IZPacker_I* reader) {
    BStr name;
    if (auto file = QueryFor<IZFile>(reader)) file->FileNameGet(name.Put());
    return std::u16string(name.View());
}

}    // namespace

void FileReaders::NextIndex() {
    ++current_;
    for (SlotState& state : states_) state.start = 0;    // one plays from now on, the other has played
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

    // Whether the slot's reader has this target already.
    bool CanReuse() const {
        return how_.present != Present::IsReplaced && FileNameOf(slot_.Get().Get()) == ToUtf16(target_);
    }
    HRESULT Reuse();
    // Into an empty slot. It is empty again after a failure; readers that couldn't open the target go to `failed`.
    HRESULT Run(std::vector<ComPtr<IZPacker_I>>* failed);

private:
    using Create = HRESULT (Opening::*)(ComPtr<IZPacker_I>* reader);

    enum class Attempt { First, Fallback };    // a fallback isn't told the wanted formats

    HRESULT TryReader(Create create, std::vector<ComPtr<IZPacker_I>>* failed, Attempt attempt = Attempt::First);
    HRESULT TryWithFallback(Create first, Create second, std::vector<ComPtr<IZPacker_I>>* failed);
    HRESULT CreateImage(ComPtr<IZPacker_I>* reader) { return CreateImageReader(Root(), reader); }
    HRESULT CreateSink(ComPtr<IZPacker_I>* reader) { return CreateSinkReader(Root(), reader); }
    HRESULT CreateDecoder(ComPtr<IZPacker_I>* reader);
    HRESULT CreateGraphReader(ComPtr<IZPacker_I>* reader) { return CreateDSReader(reader); }
    void HandOver(IZPacker_I* reader, Create create, Attempt attempt);
    HRESULT OpenItem();
    void LimitPicture();
    XMLNodePtr Root() const { return readers_.owner_.Tree().GetPropsNode(); }

    FileReaders& readers_;
    CAutoObj<IZPacker_I>& slot_;
    SlotState& state_;
    const How& how_;
    const std::string target_;
    const XMLNodePtr options_;
};

HRESULT FileReaders::Opening::Reuse() {
    const bool goesOn =
        how_.present == Present::GoesOn || (how_.present == Present::GoesOnAtStart && readers_.IsAtStart(state_));
    return goesOn ? S_FALSE : OpenItem();
}

HRESULT FileReaders::Opening::Run(std::vector<ComPtr<IZPacker_I>>* failed) {
    if (IsObjectUrl(target_)) {
        state_.kind = Kind::Stream;
        return TryWithFallback(&Opening::CreateSink, &Opening::CreateDecoder, failed);
    }
    if (IsImageFileName(target_) == ImageKind::PictureFile && IsSpecialFile(target_)) return FILE_E_BAD_IMAGE;
    if (IsImageFileName(target_) == ImageKind::None || GetNodeAttribute(options_, "image.force_ffmpeg", false)) {
        state_.kind = IsStreamUrl(target_) ? Kind::Stream : Kind::File;
        if (WantsFilterGraph(options_, target_))
            return TryWithFallback(&Opening::CreateGraphReader, &Opening::CreateDecoder, failed);
        return TryWithFallback(&Opening::CreateDecoder, &Opening::CreateGraphReader, failed);
    }
    state_.kind = Kind::Image;
    HRESULT hr = TryReader(&Opening::CreateImage, failed);
    if (SUCCEEDED(hr) || !IsDecoderAvailable()) return hr;
    hr = TryReader(&Opening::CreateDecoder, failed);    // it knows more kinds of pictures
    if (SUCCEEDED(hr)) LimitPicture();
    return hr;
}

HRESULT FileReaders::Opening::TryWithFallback(Create first, Create second, std::vector<ComPtr<IZPacker_I>>* failed) {
    const HRESULT hr = TryReader(first, failed);
    if (SUCCEEDED(hr) || !IsDecoderAvailable() || !ReadOption(options_, target_options::kOtherDecoderToo)) return hr;
    // What has killed or hung a server would do the same to this process, where the graph runs.
    const bool wasHosted = first == &Opening::CreateDecoder &&
                           ReadOption(readers_.owner_.Tree(), server_options::kExternalProcess, "object");
    if (wasHosted && (hr == Z_E_PEER_FAILED || hr == Z_E_TIMEOUT)) return hr;
    return TryReader(second, failed, Attempt::Fallback);
}

HRESULT FileReaders::Opening::TryReader(Create create, std::vector<ComPtr<IZPacker_I>>* failed, Attempt attempt) {
    ComPtr<IZPacker_I> reader;
    if (HRESULT hr = (this->*create)(&reader); FAILED(hr)) return hr;
    slot_.Set(reader);
    HandOver(reader.Get(), create, attempt);
    {
        Hold hold(readers_.openingLock_);
        readers_.opening_ = reader;
        readers_.isEnded_ = false;
    }
    HRESULT hr = OpenItem();
    {
        Hold hold(readers_.openingLock_);
        readers_.opening_.Reset();
        if (readers_.isEnded_) hr = E_ABORT;    // also when it was too late
    }
    if (FAILED(hr)) failed->push_back(slot_.Detach());
    return hr;
}

HRESULT FileReaders::Opening::CreateDecoder(ComPtr<IZPacker_I>* reader) {
    if (EqualNoCase(FindFileExtension(target_), ".sbe")) readers_.owner_.Tree().Set("object::external_process", false);
    const HRESULT hr = CoCreateInstance(CLSID_ZDecoderReader, nullptr, 0, IID_IZPacker_I, reader->PutVoid());
    if (SUCCEEDED(hr)) LaunchServerProcess(reader->Get(), readers_.owner_.Tree());
    return hr;
}

// What the reader doesn't like about it shows when it opens.
void FileReaders::Opening::HandOver(IZPacker_I* reader, Create create, Attempt attempt) {
    std::string options;    // the other readers read them where they are
    if (create == &Opening::CreateDecoder) options = SaveToStream(options_);
    if (create == &Opening::CreateGraphReader) options = GraphReaderParameters(options_, target_);
    if (auto file = QueryFor<IZFile>(reader)) file->FileNameSet(ToUtf16(target_).c_str(), ToUtf16(options).c_str());
    if (auto format = QueryFor<IZFormat>(reader); format && attempt == Attempt::First) {
        const Z_AV_PROPS wanted = readers_.formats_.GetSlot(eZFT_Convert);
        format->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
        format->FormatAudioSet(eZFT_Convert, &wanted.audProps);
    }
}

HRESULT FileReaders::Opening::OpenItem() {
    FileReadersOwner& owner = readers_.owner_;
    const double preroll = ReadOption(options_, target_options::kPrerollIn);
    const uint64_t start = readers_.start_;    // it may move meanwhile
    const HRESULT hr = owner.OpenItemFile(slot_.Get().Get(), preroll, how_.position);
    state_.start = SUCCEEDED(hr) ? start : 0;
    return hr;
}

// The decoder repeats a single picture until the out point.
void FileReaders::Opening::LimitPicture() {
    bool found = false;
    const std::string usual = GetNodeAttribute(options_, target_options::kStillDuration.path, "", &found);
    const bool hasOutPoint = GetNodeAttribute(options_, "out", 0.0) > GetNodeAttribute(options_, "in", 0.0);
    if (found && !hasOutPoint) SetNodeAttribute(options_, "out", GetNodeAttribute(options_, "duration", usual));
}

void FileReaders::EndOpening() {
    ComPtr<IZPacker_I> reader;
    {
        Hold hold(openingLock_);
        reader = opening_;
        isEnded_ = true;
    }
    if (reader) reader->PackerClose_I();
}

HRESULT FileReaders::Open(int32_t index, const How& how, const std::string* target) {
    return ComCall([&] {
        // A reader leaves its slot under the lock and is closed without it. The new one comes after that: it may need
        // what the old one holds.
        std::vector<ComPtr<IZPacker_I>> left;
        const Underway opening(openings_);
        std::optional<HRESULT> result;
        while (!result) {
            result = OpenOrLeave(index, how, target, &left);
            for (auto& reader : std::exchange(left, {})) owner_.CloseReader(reader.Get());
        }
        const bool failed = FAILED(*result) && *result != E_ABORT && *result != Z_E_TIMEOUT;
        retryFrom_ = failed ? std::chrono::steady_clock::now() + kRetryDelay : std::chrono::steady_clock::time_point();
        return *result;
    });
}

std::optional<HRESULT> FileReaders::OpenOrLeave(int32_t index, const How& how, const std::string* target,
                                                std::vector<ComPtr<IZPacker_I>>* left) {
    auto givesUp = [&] { return owner_.GetState() < how.least; };
    LockGuard hold(owner_.ObjectLock(), "FileReaders::Open", givesUp);
    if (!hold || givesUp()) return E_ABORT;
    if (IsPlaying(owner_.GetState()) && index <= current_) return Z_E_TIMEOUT;

    const std::string path = target ? *target : owner_.TargetPath();
    if (path.empty()) return E_INVALIDARG;
    Opening opening(*this, index, how, path);
    if (opening.CanReuse()) return opening.Reuse();
    if (ComPtr<IZPacker_I> reader = slots_[index & 1].Detach()) {
        left->push_back(std::move(reader));
        return std::nullopt;
    }
    return opening.Run(left);
}

// ---- The same target once more ----

bool FileReaders::PrepareNext(Present present) {
    LockGuard target(targetLock_, "PrepareNext", [] { return true; });
    if (!target || HasJustFailed() || preparing_.exchange(true)) return false;
    QueueWork([this, keep = ComPtr<IUnknown>(owner_.Identity()), index = current_ + 1, present] {
        LockGuard turn(targetLock_, "PrepareNext");
        Open(index, {.present = present, .least = eZS_Stopped});    // a failure shows when its turn comes
        preparing_ = false;
    });
    return true;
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
