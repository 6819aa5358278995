/*
 * Compares the checksums of outgoing frames with a stored list and counts the results in the
 * property tree. ChecksumStoreCheck queues a frame in the record of its format, and CatchUp passes
 * the queue to Check as soon as the pool has loaded that record's list. Lists are handed over for
 * writing when the format or the path changes and on Close, which also waits for the files. All
 * records are guarded by lock_, except that a list belongs to its loading thread until the future
 * is ready.
 */
#include "output/ZCSAnalyzer.h"

#include <algorithm>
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

// Only the format text is cleaned, not the path. Without a leading slash the name is empty, and
// ChecksumStoreSave then writes nothing.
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

// The path is applied even if there is nothing to check, so a change takes effect while the list
// is stopped. A checksum of 0 stands for no frame, no path, a repeat, or a frame whose side data
// gives 0.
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
    if (records_.empty() || AVPropsCompare(&format, &records_.back()->format) != 1) TakeRecord(format);
    records_.back()->unchecked.push_back(record);
    // The empty time lies in the past, so this only asks whether the list is loaded and never
    // waits. If it isn't, the frame stays in unchecked until a later call.
    CatchUp(*records_.back(), {});
}

void ZCSAnalyzer::Check(Record& record, const FrameCS& frame) {
    const FrameCS* known = record.list.InsertOrCheck(frame);
    // A record that is no longer the latest still takes in its frames, but the counters belong to
    // the last one.
    if (&record != records_.back().get()) return;
    if (!known) return Count(kAdded);
    // The halves are judged apart, so a frame whose sound and picture both differ raises both
    // failure counters.
    const uint64_t differences = known->checksum ^ frame.checksum;
    if (differences == 0) Count(kChecked);
    if (differences >> 32) Count(kAudioFail);
    if (differences & UINT32_MAX) Count(kVideoFail);
}

void ZCSAnalyzer::SetPath(std::string path) {
    if (path == path_) return;
    // Has to come before path_ changes, because the file names are built from it. The limit is one
    // point in time for all records together.
    SaveAll(std::chrono::steady_clock::now() + kLongestChange);
    records_.clear();
    path_ = std::move(path);
}

void ZCSAnalyzer::SaveAll(Time end) {
    for (const std::shared_ptr<Record>& record : records_) ChecksumStoreSave(*record, end);
}

// A list that couldn't be loaded in time isn't saved: it would replace what is in the file.
void ZCSAnalyzer::ChecksumStoreSave(Record& record, Time end) {
    // CatchUp comes first, so that frames still in unchecked get into the list before it is saved.
    // Only files that Save really handed over go into saved_.
    if (std::string file = BuildCacheName(path_, record.format);
        CatchUp(record, end) && !file.empty() && record.list.Save(file))
        saved_.insert(std::move(file));
}

void ZCSAnalyzer::TakeRecord(const Z_AV_PROPS& format) {
    // Doesn't wait: if the old format's list is still loading, it stays in records_ and a later
    // save gets it.
    if (!records_.empty()) ChecksumStoreSave(*records_.back(), {});
    const auto known = std::find_if(records_.begin(), records_.end(), [&](const std::shared_ptr<Record>& record) {
        return AVPropsCompare(&format, &record->format) == 1;
    });
    if (known != records_.end()) {
        // Moves the known record to the end, where the current one is expected, and leaves the
        // others in their order.
        std::rotate(known, known + 1, records_.end());
        return BeginCount();
    }
    const auto record = std::make_shared<Record>();
    record->format = format;
    // The task shares ownership of the record, so it may finish loading after records_ has been
    // cleared. The name is built here, while lock_ is held.
    record->loading =
        StartWork([record, file = BuildCacheName(path_, format)] { record->loaded = record->list.Load(file); });
    records_.push_back(record);
}

bool ZCSAnalyzer::CatchUp(Record& record, Time end) {
    if (record.loading.valid()) {
        if (record.loading.wait_until(end) != std::future_status::ready) return false;
        // An invalid future marks the list as loaded; from here on it belongs to whoever holds
        // lock_.
        record.loading = {};
        // Looked at once for each load. Without the earlier records, the frames that follow count
        // as added, and the next save replaces the file with them alone.
        if (reset_.Get()) record.list.Reset();
        if (&record == records_.back().get()) BeginCount();
    }
    for (const FrameCS& frame : record.unchecked) Check(record, frame);
    record.unchecked.clear();
    return true;
}

// What is still being loaded begins it then.
void ZCSAnalyzer::BeginCount() {
    const Record& record = *records_.back();
    if (record.loading.valid()) return;
    const XMLParse::XMLNodePtr counters = tree_.GetPropsNode(kCounters);
    SetNodeAttribute(counters, reset_.Get() ? "cs_reset" : "cs_loaded", record.loaded);
    // The counters start afresh each time another format becomes the current one.
    counters->RemoveAttributes({kAudioFail, kVideoFail, kChecked, kAdded});
}

// A missing counter reads as 0. Reading and writing are two steps, which lock_ of the callers
// keeps together.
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
        SaveAll(end);
        if (!keepList) records_.clear();
        files.swap(saved_);
    }
    // Waits without lock_, so that a frame arriving meanwhile finds isClosed_ and returns at once.
    // Saving and waiting share the same end.
    for (const std::string& file : files) ZCSDeque::WaitSaved(file, end);
}

}    // namespace nolvaret
