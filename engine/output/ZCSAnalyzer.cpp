#include "output/ZCSAnalyzer.h"

#include <utility>

#include "formats/FormatCompare.h"
#include "formats/FormatText.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "output/FrameTimes.h"
#include "output/OutputOptions.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds kLongestChange = 500ms, kLongestClose = 5s;    // while the disk doesn't answer
constexpr Undeclared<bool> kReset{"cs.reset", false};
constexpr std::string_view kCounters = "cs";
constexpr std::string_view kAdded = "cs_added", kChecked = "cs_checked", kAudioFail = "cs_audio_fail",
                           kVideoFail = "cs_video_fail";

bool SuitsFileName(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '.' || c == '-';
}

// Such a frame shows something else than what belongs to its start time.
bool IsRepeat(uint32_t flags) { return IsPauseRepeat(flags) || IsDuplicate(flags); }

}    // namespace

std::string BuildCacheName(const std::string& path, const Z_AV_PROPS& format) {
    if (!path.starts_with('/')) return {};
    std::string text = VideoFormatText(&format.vidProps) + AudioPropsText(&format.audProps);
    for (char& c : text)
        if (!SuitsFileName(c)) c = '_';
    return path + "." + text + ".cs";
}

ZCSAnalyzer::ZCSAnalyzer(PropertyTree& tree) : tree_(tree) {
    wantedPath_.Bind(tree, output_options::kChecksumPath.path);
    reset_.Bind(tree, kReset, "object");
}

void ZCSAnalyzer::ChecksumStoreCheck(IZFFrame_I* frame) {
    std::string path = wantedPath_.Get();
    if (!path.empty() && !IsAbsolutePathOrUrl(path)) path.clear();
    FrameCS record{};
    Z_AV_PROPS format{};
    if (frame && !path.empty()) {
        frame->FrameTimeGet(&record.time);
        frame->FrameAVPropsGet(&format);
        if (!IsRepeat(record.time.eFFlags)) record.checksum = uint64_t(SideDataGet(frame, "__crc32a_").value);
    }

    Hold hold(lock_);
    if (isClosed_) return;
    SetPath(std::move(path));
    if (record.checksum == 0) return;
    if (!record_ || AVPropsCompare(&format, &*format_) != 1) BeginList(format);
    unchecked_.push_back(record);
    CatchUp(0ms);
}

void ZCSAnalyzer::Check(const FrameCS& frame) {
    const FrameCS* known = record_->list.InsertOrCheck(frame);
    if (!known) return Count(kAdded);
    const uint64_t differences = known->checksum ^ frame.checksum;
    if (differences == 0) Count(kChecked);
    if (differences >> 32) Count(kAudioFail);
    if (differences & UINT32_MAX) Count(kVideoFail);
}

void ZCSAnalyzer::SetPath(std::string path) {
    if (path == path_) return;
    ChecksumStoreSave(false, kLongestChange);
    path_ = std::move(path);
}

// A list that couldn't be loaded in time isn't saved: it would replace what is in the file.
void ZCSAnalyzer::ChecksumStoreSave(bool keepList, std::chrono::milliseconds maxWait) {
    if (!record_) return;
    if (std::string file = BuildCacheName(path_, *format_);
        CatchUp(maxWait) && !file.empty() && record_->list.Save(file))
        saved_.insert(std::move(file));
    if (keepList) return;
    record_.reset();
    loading_ = {};
    unchecked_.clear();
    format_.Clear();
}

void ZCSAnalyzer::BeginList(const Z_AV_PROPS& format) {
    ChecksumStoreSave(false, kLongestChange);
    format_.Edit() = format;
    record_ = std::make_shared<Record>();
    loading_ = StartWork(
        [record = record_, file = BuildCacheName(path_, format)] { record->loaded = record->list.Load(file); });
}

bool ZCSAnalyzer::CatchUp(std::chrono::milliseconds maxWait) {
    if (loading_.valid()) {
        if (loading_.wait_for(maxWait) != std::future_status::ready) return false;
        loading_ = {};
        const bool resets = reset_.Get();
        if (resets) record_->list.Reset();
        const XMLParse::XMLNodePtr counters = tree_.GetPropsNode(kCounters);
        SetNodeAttribute(counters, resets ? "cs_reset" : "cs_loaded", record_->loaded);
        counters->RemoveAttributes({kAudioFail, kVideoFail, kChecked, kAdded});
    }
    for (const FrameCS& frame : unchecked_) Check(frame);
    unchecked_.clear();
    return true;
}

void ZCSAnalyzer::Count(std::string_view outcome) {
    const XMLParse::XMLNodePtr counters = tree_.GetPropsNode(kCounters);
    SetNodeAttribute(counters, outcome, GetNodeAttribute(counters, outcome, 0) + 1);
}

void ZCSAnalyzer::Open() {
    Hold hold(lock_);
    isClosed_ = false;
}

void ZCSAnalyzer::Close(bool keepList) {
    const auto end = std::chrono::steady_clock::now() + kLongestClose;
    std::set<std::string> files;
    {
        Hold hold(lock_);
        isClosed_ = true;
        ChecksumStoreSave(keepList, kLongestClose);
        files.swap(saved_);
    }
    for (const std::string& file : files) ZCSDeque::WaitSaved(file, end);
}

}    // namespace nolvaret
