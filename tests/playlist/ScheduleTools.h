// A playlist whose wall clock the test sets. It begins at noon of 17 May 2024.
#pragma once
#include <chrono>
#include <ctime>
#include <mutex>
#include <string>
#include <thread>

#include "foundation/DateTime.h"
#include "platform/system/LocalTime.h"
#include "tests/playlist/ListTools.h"

namespace nolvaret {

// A time of day is one of that first day.
inline int64_t Today(const std::string& time) {
    return DateTimeToFileTime(*ParseDateTimeText(time.find('/') == time.npos ? "2024/05/17 " + time : time));
}

// What the wall shows from now on, for the whole process.
class TestClock {
public:
    TestClock() {
        Set(Today("12:00:00"));
        SetWallClock([] { return ToWallTime(Now()); });
    }
    ~TestClock() { SetWallClock(nullptr); }

    int64_t operator()() const { return Now(); }
    static void Set(int64_t time, bool runs = true) {
        std::lock_guard hold(lock_);
        shown_ = time;
        since_ = Steady();
        runs_ = runs;
    }

private:
    static int64_t Steady() { return std::chrono::steady_clock::now().time_since_epoch() / ToDuration(1); }
    static int64_t Now() {
        std::lock_guard hold(lock_);
        return shown_ + (runs_ ? Steady() - since_ : 0);
    }
    static WallTime ToWallTime(int64_t local) {
        const Z_DATETIME time = FileTimeToDateTime(local);
        std::tm fields{};
        fields.tm_year = time.nYear - 1900;
        fields.tm_mon = time.nMonth - 1;
        fields.tm_mday = time.nDay;
        fields.tm_hour = time.nHour;
        fields.tm_min = time.nMinute;
        fields.tm_sec = time.nSecond;
        fields.tm_isdst = -1;
        std::lock_guard hold(lock_);    // the thread sanitizer doesn't see the one inside mktime
        return WallTime(std::chrono::seconds(std::mktime(&fields)) + ToDuration(local % kSecond));
    }

    static inline std::mutex lock_;
    static inline int64_t shown_, since_;
    static inline bool runs_;
};

struct ScheduledList : TestList {
    void SetClock(const std::string& time) { clock.Set(Today(time)); }
    void FreezeClock(const std::string& time) { clock.Set(Today(time), false); }

    ComPtr<IZItem> Task(const std::string& when, const std::string& command, const std::string& param = {},
                        IUnknown* target = nullptr) {
        const Z_DATETIME time = *ParseDateTimeText(when);
        ComPtr<IZItem> task;
        EXPECT_EQ(scheduler->SchedulerCommandAdd(&time, BStr(command), BStr(param), target, task.Put()), S_OK);
        return task;
    }
    static HRESULT StartAt(const ComPtr<IZItem>& item, const std::string& when) {
        const Z_DATETIME time = *ParseDateTimeText(when);
        return item->ItemStartTimeSet(&time, eZST_Specified);
    }

    // A command that tells "gain -6" at its time.
    ComPtr<IZItem> AddGain(const std::string& when) {
        ComPtr<IZItem> command;
        playlist->PlaylistCommandAdd(u"gain", u"-6", nullptr, nullptr, command.Put());
        StartAt(command, when);
        return command;
    }
    // The pictures with these numbers.
    ComPtr<IZItem> AddPictures(int from, int to) {
        return Add(MakeClip({.frames = to > 50 ? 250 : 50}),
                   "in=" + std::to_string(from / 25.0) + " out=" + std::to_string(to / 25.0));
    }
    // Those that have left the list, "0-4 10"; one that is held counts once.
    std::string Pictures() {
        std::vector<std::pair<int, int>> runs;
        for (const Record::Entry& frame : record.Frames()) {
            if (frame.number < 0) continue;
            if (runs.empty() || frame.number < runs.back().second || frame.number > runs.back().second + 1)
                runs.emplace_back(frame.number, frame.number);
            runs.back().second = frame.number;
        }
        std::string text;
        for (auto& [first, last] : runs)
            text +=
                (text.empty() ? "" : " ") + std::to_string(first) + (last > first ? "-" + std::to_string(last) : "");
        return text;
    }
    void WaitForPicture(int number) {
        record.WaitUntil([&](const std::vector<Record::Entry>& entries) {
            return std::any_of(entries.begin(), entries.end(), [&](auto& entry) { return entry.number == number; });
        });
    }
    void WaitForState(eZState state) {
        while (State() != state) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        playlist->PlaylistReorder(0, 0);    // does nothing, behind the step that set the state
    }

    TestClock clock;
    ComPtr<IZScheduler> scheduler = playlist.As<IZScheduler>();
};

// Plays once, by the clock.
struct ScheduledPass : ScheduledList {
    ScheduledPass() {
        Set("loop", "false");
        Set("rate_control", "1");
    }
};

}    // namespace nolvaret
