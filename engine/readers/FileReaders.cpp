#include "readers/FileReaders.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "foundation/ValueText.h"
#include "framework/UsageRecords.h"
#include "packer/ReaderHost.h"
#include "packer/TargetOptions.h"
#include "platform/system/LocalTime.h"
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

constexpr int kMostDeaths = 4;    // of servers in one opening
constexpr std::chrono::seconds kRetryDelay{1};
constexpr int kMoment = 100;                              // ms, for a turn that lasts no longer
constexpr std::chrono::milliseconds kLongestLook{200};    // at a file that could just be opened

bool IsPlaying(eZState state) { return state > eZS_Stopped; }

std::u16string FileNameOf(IZPacker_I* reader) {
    BStr name;
    if (auto file = QueryFor<IZFile>(reader)) file->FileNameGet(name.Put());
    return std::u16string(name.View());
}

// The second reader may find no such file, where only the first could play it and had no memory for that.
HRESULT ResultOfBoth(HRESULT first, HRESULT second) {
    return FAILED(second) && first == E_OUTOFMEMORY ? first : second;
}

}    // namespace

bool FileReaders::HasPicture(IUnknown* reader) {
    std::string frames;
    return PropsGetAny(reader, "buffer.frames", &frames) != S_OK || ParseInt(frames) > 0;
}

std::map<std::string, HRESULT> FileReaders::CompanionsOf(IUnknown* reader, const XMLNodePtr& options) {
    std::map<std::string, HRESULT> companions;
    const auto decoder = QueryFor<IZHosted_I>(reader);
    for (std::string_view option : target_options::kCompanionFiles) {
        const std::string path = GetNodeAttribute(options, option, "");
        if (path.empty() || option == target_options::kImageStub.path) continue;
        HRESULT& state = companions[path];    // two options may name the same one
        if (state == S_OK) state = decoder ? decoder->CompanionCheck_I(option) : E_NOTIMPL;
    }
    return companions;
}

void FileReaders::NextIndex() {
    Hold hold(lock_);
    ++current_;
    for (Place& place : places_) place.open.start = 0;    // one plays from now on, the other has played
}

bool FileReaders::OtherIsAtStart(const std::string& target) const {
    return OtherIsAtStart() && FileNameOf(Other().Get()) == ToUtf16(target);
}

std::vector<ComPtr<IZPacker_I>> FileReaders::TakeAll() {
    std::vector<ComPtr<IZPacker_I>> all;
    for (int32_t index : {0, 1, kIncoming}) all.push_back(TakeFrom(index));
    for (OpenReader& kept : std::exchange(kept_, {})) all.push_back(std::move(kept.reader));
    all.push_back(successor_.Detach());
    return all;
}

void FileReaders::ReplaceCurrent(const ComPtr<IZPacker_I>& reader) {
    Hold hold(lock_);
    OpenReader &current = PlaceOf(current_).open, &incoming = PlaceOf(kIncoming).open;
    if (incoming.reader == reader) {
        incoming.options = current.options;    // the present target's, which it has now
        current = std::exchange(incoming, {});
    } else {
        current.reader = reader;
    }
}

void FileReaders::PutIncoming() {
    Hold hold(lock_);
    PlaceOf(current_ + 1).open = std::exchange(PlaceOf(kIncoming).open, {});
}

void FileReaders::KeepOther(const XMLNodePtr& options) {
    Hold hold(lock_);
    OpenReader& other = PlaceOf(current_ + 1).open;
    if (other.reader && other.options == options) kept_.push_back(std::exchange(other, {}));
}

ComPtr<IZPacker_I> FileReaders::Kept(const XMLNodePtr& options) const {
    const auto kept = std::ranges::find(kept_, options, &OpenReader::options);
    return kept == kept_.end() ? nullptr : kept->reader;
}

ComPtr<IZPacker_I> FileReaders::Waiting(const XMLNodePtr& options) const {
    const OpenReader other = At(current_ + 1);
    return other.options == options ? other.reader : Kept(options);
}

std::vector<ComPtr<IZPacker_I>> FileReaders::TakeKept(const std::function<bool(const OpenReader&)>& isNeeded) {
    std::vector<ComPtr<IZPacker_I>> left;
    std::erase_if(kept_, [&](const OpenReader& kept) {
        if (isNeeded(kept)) return false;
        left.push_back(kept.reader);
        return true;
    });
    return left;
}

std::array<ComPtr<IZPacker_I>, 2> FileReaders::EmptyOther() {
    return {TakeFrom(current_ + 1), TakeOpening(current_ + 1)};
}

std::array<FileReaders::PlayedFile, 2> FileReaders::PlayedFiles() {
    LockGuard target(targetLock_, "PlayedFiles", [waited = 0]() mutable { return ++waited > kMoment; });
    if (!target) return {};
    auto fileOf = [this](int32_t index) {
        const OpenReader open = At(index);
        return PlayedFile{open.reader, ToUtf8(FileNameOf(open.reader.Get())), open.files};
    };
    return {fileOf(current_), fileOf(current_ + 1)};
}

void FileReaders::KeepOldFilm(const FilesOnDisk& old, const FilesOnDisk& now) {
    LockGuard target(targetLock_, "KeepOldFilm");
    Hold hold(lock_);
    for (int32_t index : {0, 1})
        if (FilesOnDisk& files = PlaceOf(index).open.files; files == old) files = now;
}

// ---- Opening ----

// One target on its way into a slot. Only the first and the last step hold the locks: the one looks what is there, the
// other puts the open reader to use.
class FileReaders::Opening {
public:
    Opening(FileReaders& readers, int32_t index, const How& how, const Target* target)
        : readers_(readers),
          owner_(readers.owner_),
          index_(index),
          place_(readers.PlaceOf(index)),
          how_(how),
          given_(target),
          position_(how.position) {
        if (!how_.isAhead) ++readers_.openings_;
    }
    ~Opening() {
        if (!how_.isAhead) --readers_.openings_;
    }
    Opening(const Opening&) = delete;
    Opening& operator=(const Opening&) = delete;

    HRESULT Run();

private:
    using Create = HRESULT (Opening::*)(ComPtr<IZPacker_I>* reader);

    enum class Attempt { First, Fallback };    // a fallback isn't told the wanted formats

    bool GivesUp() const { return owner_.GetState() < how_.least || owner_.MustNotWait(); }
    std::optional<HRESULT> Begin(std::array<ComPtr<IZPacker_I>, 2>* before);
    bool CanReuse() const;
    bool IsOldPass() const;
    FilesOnDisk StampTarget(IZPacker_I* reader, WallTime begin) const;
    std::optional<FileStamp> Stamp(const std::string& path, WallTime begin) const;
    HRESULT Reuse();
    HRESULT TryReaders();
    HRESULT TryReader(Create create, Attempt attempt = Attempt::First);
    HRESULT TryWithFallback(Create first, Create second);
    HRESULT CreateImage(ComPtr<IZPacker_I>* reader) { return CreateImageReader(Root(), reader, options_); }
    HRESULT CreateSink(ComPtr<IZPacker_I>* reader) { return CreateSinkReader(Root(), reader, options_); }
    HRESULT CreateDecoder(ComPtr<IZPacker_I>* reader);
    HRESULT CreateGraphReader(ComPtr<IZPacker_I>* reader) { return CreateDSReader(reader); }
    void HandOver(IZPacker_I* reader, Create create, Attempt attempt);
    HRESULT PutToUse(const ComPtr<IZPacker_I>& reader);
    HRESULT FindLoss(IZPacker_I* reader) const;
    HRESULT Take(OpenReader* open);
    void SetKind(Kind kind);
    void LimitPicture();
    XMLNodePtr Root() const { return owner_.Tree().GetPropsNode(); }

    FileReaders& readers_;
    FileReadersOwner& owner_;
    const int32_t index_;
    Place& place_;
    const How& how_;
    const Target* const given_;
    double position_;
    std::string target_;
    XMLNodePtr options_;
    uint64_t request_ = 0;
    OpenReader fresh_;
};

HRESULT FileReaders::Opening::Run() {
    std::array<ComPtr<IZPacker_I>, 2> before;
    const std::optional<HRESULT> hr = Begin(&before);
    for (const auto& reader : before)    // first: the new one may need what they hold
        if (reader) owner_.CloseReader(reader.Get());
    before = {};
    return hr ? *hr : TryReaders();
}

// Nothing when the slot is empty now, and a reader is to be opened. `before`: what has left it.
std::optional<HRESULT> FileReaders::Opening::Begin(std::array<ComPtr<IZPacker_I>, 2>* before) {
    LockGuard turn(readers_.targetLock_, "FileReaders::Open", [this] { return GivesUp(); });
    if (!turn) return E_ABORT;
    LockGuard hold(owner_.ObjectLock(), "FileReaders::Open", [this] { return GivesUp(); });
    if (!hold || GivesUp()) return E_ABORT;
    if (index_ != kIncoming && IsPlaying(owner_.GetState()) && index_ <= readers_.current_) return Z_E_TIMEOUT;
    target_ = given_ ? given_->path : owner_.TargetPath();
    if (target_.empty()) return E_INVALIDARG;
    options_ = given_ ? given_->options : GetNode(Root(), "file");
    const auto kept = std::ranges::find(readers_.kept_, options_, &OpenReader::options);
    const bool isKept = kept != readers_.kept_.end();
    if (!isKept && CanReuse()) return Reuse();
    const bool hasTarget = readers_.At(index_).options == options_;
    request_ = ++place_.request;
    *before = {readers_.TakeFrom(index_), place_.opening.Detach()};
    // It has broken: only it knows which picture it was to show next.
    if (how_.present == Present::GoesOn && position_ >= 0 && hasTarget)
        ReadNextPosition(before->front().Get(), &position_);
    if (!isKept) return std::nullopt;
    {
        Hold slots(readers_.lock_);
        place_.open = std::move(*kept);
        place_.open.start = 0;
    }
    readers_.kept_.erase(kept);
    return Reuse();
}

// Whether the slot's reader has this target already.
bool FileReaders::Opening::CanReuse() const {
    const OpenReader there = readers_.At(index_);
    return how_.present != Present::IsReplaced && there.options == options_ && !IsOldPass() &&
           FileNameOf(there.reader.Get()) == ToUtf16(target_);
}

// The film has been replaced, and the present pass is the first one of the new film.
bool FileReaders::Opening::IsOldPass() const {
    return !given_ && index_ > readers_.current_ && readers_.At(index_).files != readers_.At(readers_.current_).files;
}

HRESULT FileReaders::Opening::Reuse() {
    OpenReader open = readers_.At(index_);
    const bool goesOn =
        how_.present == Present::GoesOn || (how_.present == Present::GoesOnAtStart && readers_.IsAtStart(open));
    if (goesOn) return S_FALSE;
    const HRESULT hr = Take(&open);
    Hold slots(readers_.lock_);
    place_.open.start = open.start;
    return hr;
}

HRESULT FileReaders::Opening::TryReaders() {
    if (IsObjectUrl(target_)) {
        SetKind(Kind::Stream);
        return TryWithFallback(&Opening::CreateSink, &Opening::CreateDecoder);
    }
    if (IsNoPictureFile(target_)) return FILE_E_BAD_IMAGE;
    const ImageKind image = IsImageFileName(target_);
    // Only the decoder plays a picture with the sound of another file.
    const bool hasSound = !ReadOption(options_, target_options::kExternalAudio).empty();
    if (image == ImageKind::None || (image == ImageKind::PictureFile && hasSound) ||
        GetNodeAttribute(options_, "image.force_ffmpeg", false)) {
        SetKind(IsStreamUrl(target_) ? Kind::Stream : Kind::File);
        if (WantsFilterGraph(options_, target_))
            return TryWithFallback(&Opening::CreateGraphReader, &Opening::CreateDecoder);
        return TryWithFallback(&Opening::CreateDecoder, &Opening::CreateGraphReader);
    }
    SetKind(Kind::Image);
    const HRESULT hr = TryReader(&Opening::CreateImage);
    // The decoder knows more kinds of pictures, but no way round a disk that doesn't answer.
    if (SUCCEEDED(hr) || hr == E_ABORT || hr == Z_E_TIMEOUT || !IsDecoderAvailable()) return hr;
    const HRESULT other = TryReader(&Opening::CreateDecoder);
    if (SUCCEEDED(other)) LimitPicture();
    return ResultOfBoth(hr, other);
}

HRESULT FileReaders::Opening::TryWithFallback(Create first, Create second) {
    const HRESULT hr = TryReader(first);
    if (SUCCEEDED(hr) || hr == E_ABORT || !IsDecoderAvailable()) return hr;
    if (!ReadOption(options_, target_options::kOtherDecoderToo)) return hr;
    // What has killed or hung a server would do the same to this process, where the graph runs.
    const bool wasHosted =
        first == &Opening::CreateDecoder && ReadOption(owner_.Tree(), server_options::kExternalProcess, "object");
    if (wasHosted && (hr == Z_E_PEER_FAILED || hr == Z_E_TIMEOUT)) return hr;
    return ResultOfBoth(hr, TryReader(second, Attempt::Fallback));
}

HRESULT FileReaders::Opening::TryReader(Create create, Attempt attempt) {
    ComPtr<IZPacker_I> reader;
    HRESULT hr;
    int deaths = 0;
    // A server may die for reasons of its own. What opens ahead of its turn would be lost; a client may try again.
    auto hasDied = [&] { return hr == Z_E_PEER_FAILED && how_.isAhead && ++deaths < kMostDeaths; };
    auto isOld = [&] {
        return SUCCEEDED(hr) && !given_ && fresh_.kind == Kind::File && fresh_.content != readers_.content_;
    };
    do {
        if (reader) owner_.CloseReader(reader.Get());
        fresh_.content = readers_.content_;
        const WallTime begin = WallNow();
        if (hr = (this->*create)(&reader); FAILED(hr)) return hr;
        HandOver(reader.Get(), create, attempt);
        hr = place_.request == request_ ? OpenAt(reader, &place_.opening) : E_ABORT;
        if (SUCCEEDED(hr)) fresh_.files = StampTarget(reader.Get(), begin);
    } while (hasDied() || isOld());
    if (FAILED(hr) && hr != E_ABORT) ReportAnalyticsEvent("openfailed", FindFileExtension(target_), "Feature");
    if (SUCCEEDED(hr)) hr = PutToUse(reader);
    if (FAILED(hr)) owner_.CloseReader(reader.Get());
    return hr;
}

// Only now, since their disks have just answered. A companion file whose disk hasn't isn't waited for once more.
FileReaders::FilesOnDisk FileReaders::Opening::StampTarget(IZPacker_I* reader, WallTime begin) const {
    if (fresh_.kind == Kind::Stream) return {};
    FilesOnDisk files{{target_, Stamp(target_, begin)}};
    if (!files[target_]) return {};
    for (const auto& [path, state] : CompanionsOf(reader, options_)) {
        const bool isSilent = state == Z_E_TIMEOUT && !how_.files.contains(path);
        if (state != E_NOTIMPL) files.try_emplace(path, isSilent ? std::nullopt : Stamp(path, begin));
    }
    return files;
}

std::optional<FileStamp> FileReaders::Opening::Stamp(const std::string& path, WallTime begin) const {
    if (const auto known = how_.files.find(path); known != how_.files.end()) return known->second;
    const auto look = [path] { return StampFile(path); };
    std::optional<FileStamp> file = LookWithin(kLongestLook, look).value_or(std::nullopt);
    // If it came during the opening the reader may have another one, which this tells from all that will be found
    // there. What is later than now was written by another clock, or before this one was set back.
    const WallTime changed(std::chrono::nanoseconds(file ? file->changed : 0));
    if (file && changed >= begin && changed <= WallNow()) file->changed = 0;
    return file;
}

HRESULT FileReaders::Opening::CreateDecoder(ComPtr<IZPacker_I>* reader) {
    if (EqualNoCase(FindFileExtension(target_), ".sbe")) owner_.Tree().Set("object::external_process", false);
    const HRESULT hr = CoCreateInstance(CLSID_ZDecoderReader, nullptr, 0, IID_IZPacker_I, reader->PutVoid());
    if (SUCCEEDED(hr)) LaunchServerProcess(reader->Get(), owner_.Tree());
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

HRESULT FileReaders::Opening::PutToUse(const ComPtr<IZPacker_I>& reader) {
    auto isTooLate = [this] { return GivesUp() || place_.request != request_; };
    LockGuard turn(readers_.targetLock_, "FileReaders::Open", isTooLate);
    if (!turn) return E_ABORT;
    LockGuard hold(owner_.ObjectLock(), "FileReaders::Open", isTooLate);
    if (!hold || isTooLate()) return E_ABORT;
    if (HRESULT hr = FindLoss(reader.Get()); FAILED(hr)) return hr;
    fresh_.reader = reader;
    fresh_.options = options_;
    const HRESULT hr = Take(&fresh_);
    if (FAILED(hr)) return hr;
    // Of other addresses only the reader knows whether they can be opened a second time.
    std::string isNetwork;
    if (SUCCEEDED(PropsGetAny(reader.Get(), "info::network", &isNetwork)) && ParseBoolText(isNetwork))
        fresh_.kind = Kind::Stream;
    Hold slots(readers_.lock_);
    std::swap(place_.open, fresh_);
    return hr;
}

// The same film is open with a companion file that has been replaced by a damaged one: it goes on with the old one.
HRESULT FileReaders::Opening::FindLoss(IZPacker_I* reader) const {
    if (given_ && how_.files.empty()) return S_OK;    // another target
    for (int32_t index : {0, 1}) {
        const OpenReader open = readers_.At(index);
        const FilesOnDisk& files = open.files;
        const auto film = files.find(target_), now = fresh_.files.find(target_);
        if (film == files.end() || now == fresh_.files.end() || film->second != now->second) continue;
        auto fresh = CompanionsOf(reader, options_);
        for (const auto& [path, old] : CompanionsOf(open.reader.Get(), options_))
            if (const HRESULT hr = fresh[path]; old == S_OK && files.contains(path) && FAILED(hr) && hr != Z_E_TIMEOUT)
                return hr;
    }
    return S_OK;
}

// From now on, since clients may ask while it opens.
void FileReaders::Opening::SetKind(Kind kind) {
    fresh_.kind = kind;
    Hold slots(readers_.lock_);
    place_.open.kind = kind;
}

HRESULT FileReaders::Opening::Take(OpenReader* open) {
    const double preroll = ReadOption(options_, target_options::kPrerollIn);
    const uint64_t start = readers_.start_;    // it may move meanwhile
    const HRESULT hr = owner_.TakeReader(open->reader.Get(), preroll, position_, options_);
    open->start = SUCCEEDED(hr) ? start : 0;
    return hr;
}

// The decoder repeats a single picture until the out point.
void FileReaders::Opening::LimitPicture() {
    bool found = false;
    const std::string usual = GetNodeAttribute(options_, target_options::kStillDuration.path, "", &found);
    const bool hasOutPoint = GetNodeAttribute(options_, "out", 0.0) > GetNodeAttribute(options_, "in", 0.0);
    if (found && !hasOutPoint) SetNodeAttribute(options_, "out", GetNodeAttribute(options_, "duration", usual));
}

HRESULT FileReaders::Open(int32_t index, const How& how, const Target* target) {
    return ComCall([&] {
        const HRESULT hr = Opening(*this, index, how, target).Run();
        const bool failed = FAILED(hr) && hr != E_ABORT && hr != Z_E_TIMEOUT;
        retryFrom_ = failed ? std::chrono::steady_clock::now() + kRetryDelay : std::chrono::steady_clock::time_point();
        return hr;
    });
}

HRESULT FileReaders::OpenAt(const ComPtr<IZPacker_I>& reader, CAutoObj<IZPacker_I>* place) {
    place->Set(reader);
    const HRESULT hr = reader->PackerOpen_I(nullptr);
    return place->ReleaseIf(reader) ? hr : E_ABORT;
}

void FileReaders::EndOpenings() {
    for (int32_t index : {0, 1, kIncoming}) EndOpening(index);
    if (const ComPtr<IZPacker_I> reader = successor_.Detach()) reader->PackerClose_I();
}

void FileReaders::EndOpening(int32_t index) {
    if (const ComPtr<IZPacker_I> reader = TakeOpening(index)) reader->PackerClose_I();
}

ComPtr<IZPacker_I> FileReaders::TakeOpening(int32_t index) {
    Place& place = PlaceOf(index);
    ++place.request;
    return place.opening.Detach();
}

std::vector<ComPtr<IZPacker_I>> FileReaders::Playing(bool withOther) const {
    std::vector<ComPtr<IZPacker_I>> all;
    auto add = [&all](ComPtr<IZPacker_I> reader) {
        if (reader) all.push_back(std::move(reader));
    };
    std::vector<int32_t> indexes{current_, kIncoming};
    if (withOther) indexes.push_back(current_ + 1);
    for (int32_t index : indexes) add(ReaderAt(index));
    for (int32_t index : indexes) add(PlaceOf(index).opening.Get());
    add(successor_.Get());
    return all;
}

bool FileReaders::HasJustBegun() const {
    ComPtr<IZPacker_I> reader = PlaceOf(current_).opening.Get();
    if (!reader) reader = Current();
    if (!reader) return IsOpening();    // it is open, and just getting into its slot
    const auto decoder = reader.As<IZHosted_I>();
    return decoder && decoder->HasJustBegun_I();
}

bool FileReaders::IsUnread() const {
    const auto decoder = PlaceOf(current_).opening.Get().As<IZHosted_I>();
    return decoder && decoder->SignalGet_I() == StreamSignal::Lost;
}

// ---- The same target once more ----

bool FileReaders::PrepareNext(Present present) {
    LockGuard target(targetLock_, "PrepareNext", [] { return true; });
    if (!target || preparing_.exchange(true)) return false;
    if (HasJustFailed()) {    // the try before has told that by now
        preparing_ = false;
        return false;
    }
    QueueWork([this, keep = ComPtr<IUnknown>(owner_.Identity()), index = current_ + 1, present] {
        Open(index,
             {.present = present, .least = eZS_Stopped, .isAhead = true});    // a failure shows when its turn comes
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
