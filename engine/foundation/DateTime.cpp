/*
 * Converts between texts, records and file times, and corrects clock readings for changes of
 * summer time. Of the two parsers, the one for values is lenient and reads a time from its end;
 * the one for start times refuses a text that it can't read to the last character. Records become
 * file times as the first moment of their date plus the time since midnight. For summer time a
 * reading of the local clock is first taken as if it were UTC, and AheadAt finds how much to
 * subtract for the real moment.
 */
#include "foundation/DateTime.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "foundation/RefTime.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "platform/system/LocalTime.h"

namespace nolvaret {
namespace {

// Up to three numbers with that separator between them, from the start of a text. Returns how many there were.
int ReadNumbers(std::string_view& text, char separator, int (&numbers)[3]) {
    int count = 0;
    // The loop's step skips the separator, but text moves on only behind a number. So "10:20:"
    // leaves ":" and "10:20:30:12" leaves ":12" for the caller to judge.
    for (std::string_view rest = text; count < 3; rest.remove_prefix(1)) {
        size_t before = rest.size();
        numbers[count] = ReadInt(rest, 10);
        if (rest.size() == before) break;
        text = rest;
        ++count;
        if (!rest.starts_with(separator)) break;
    }
    return count;
}

// The date at the start of a text, which then begins behind it.
bool ReadDate(std::string_view& text, Z_DATETIME& date) {
    for (char separator : {'-', '/', '.'}) {
        int n[3];
        // Each separator is tried on a fresh copy, so a text that is no date stays as it was.
        std::string_view rest = text;
        if (ReadNumbers(rest, separator, n) < 3) continue;
        bool yearFirst = separator == '-';
        date.nYear = n[yearFirst ? 0 : 2];
        date.nMonth = n[1];
        date.nDay = n[yearFirst ? 2 : 0];
        text = rest;
        return true;
    }
    return false;
}

// A text that is a date alone. With points it might as well be a time, unless the year has its century.
bool IsDate(std::string_view text) {
    Z_DATETIME date{};
    bool points = text.find('.') != std::string_view::npos;
    // "10.20.30" would be the year 30, so it counts as a time. "17.05.2024" is a date, and so is
    // "17/05/24", which has no points.
    return ReadDate(text, date) && text.empty() && (date.nYear > 99 || !points);
}

// Seconds of a time of day, read from its end, because a text may leave out the hours.
double ReadTimeOfDay(std::string_view text) {
    enum Field { kLast, kSeconds, kMinutes, kHours };    // the last number may be a fraction
    constexpr int kUnits[] = {1, 1, 60, 3600};
    double total = 0, number = 0, place = 1;
    int field = kLast;
    bool unitKnown = false;
    // Digits gather from the right until a separator, a unit letter or the start of the text
    // closes the number. In "10:20:30.5" the point closes 0.5, the colons close 30 seconds and 20
    // minutes, and the start closes 10 hours: 37230.5 in all.
    for (size_t at = text.size(); at-- > 0;) {
        char c = FoldCase(text[at]);
        if (c >= '0' && c <= '9') {
            number += (c - '0') * place;
            place *= 10;
        }
        bool letter = c == 'h' || c == 'm' || c == 's';
        if (at > 0 && !letter && c != ':' && c != '.') continue;

        bool fraction = field == kLast && c == '.';
        if (fraction) {
            total += number / place;
        } else if (field <= kHours) {
            total += number * kUnits[field];
        }
        unitKnown = unitKnown || fraction || letter || field == kHours;
        // Without a fraction the last number was the seconds already, so a colon must lead on to
        // the minutes.
        if (field == kLast && !fraction) field = kSeconds;
        // A letter gives the unit of the number to its left, which is the next one in this
        // direction. In "1h30m" the m makes 30 minutes and the h one hour, 5400 seconds together.
        field = c == 'h' ? kHours : c == 'm' ? kMinutes : c == 's' ? kSeconds : field + 1;
        number = 0;
        place = 1;
    }
    // "20:30" has added up to 1230 by now, which becomes 73800 seconds.
    return unitKnown ? total : total * 60;    // "20:30" are hours and minutes, "45" minutes
}

void SetTimeOfDay(Z_DATETIME& time, int64_t milliseconds) {
    // Whole days drop out: 25 hours become 1.
    time.nHour = static_cast<int32_t>(milliseconds / 3'600'000 % 24);
    time.nMinute = static_cast<int32_t>(milliseconds / 60'000 % 60);
    time.nSecond = static_cast<int32_t>(milliseconds / 1000 % 60);
    time.nMilliseconds = static_cast<int32_t>(milliseconds % 1000);
}

std::string FormatTimeOfDay(const Z_DATETIME& time) {
    std::string text = FormatText("%02d:%02d:%02d", time.nHour, time.nMinute, time.nSecond);
    return time.nMilliseconds > 0 ? text + FormatText(".%03d", time.nMilliseconds) : text;
}

constexpr int64_t kUnixEpoch = 11'644'473'600 * kSecond;    // 1970 as a file time

int64_t SinceMidnight(const Z_DATETIME& time) {
    // The products are made in 64 bits so that large fields don't overflow. Cut to 32 bits, the
    // seconds can then be multiplied by kSecond without overflowing either.
    const auto seconds = static_cast<int32_t>(time.nHour * int64_t{3600} + time.nMinute * int64_t{60} + time.nSecond);
    return seconds * kSecond + time.nMilliseconds * kMillisecond;
}

// Its first moment. The limits keep any record inside the range of a file time.
int64_t DateToFileTime(int32_t yearNumber, int32_t monthNumber, int32_t dayNumber) {
    using namespace std::chrono;
    // Months are added to January and days to the first of the month. So month 13 is January of
    // the next year, the 31st of June is the 1st of July, and a part below 1 counts as 1.
    const year_month month = year(std::clamp(yearNumber, 1800, 9999)) / 1 + months(std::clamp(monthNumber, 1, 999) - 1);
    const sys_days day = sys_days(month / 1) + days(std::clamp(dayNumber, 1, 999) - 1);
    return kUnixEpoch + day.time_since_epoch().count() * kDay;
}

// "Z", "+02:00", "-0530": how far the clock that is meant is ahead of UTC.
std::optional<std::chrono::minutes> ReadZone(std::string_view& text) {
    // The text must not be empty; ParseDateTimeText returns earlier if nothing follows the time.
    const char sign = text[0];
    text.remove_prefix(1);
    if (FoldCase(sign) == 'z') return std::chrono::minutes(0);
    const size_t digits = text.size();
    int n[3] = {};
    const int count = ReadNumbers(text, ':', n);
    // Four digits without a colon hold hours and minutes: "-0530" reads as 530, splits into 5 and
    // 30, and ends as minus 330 minutes.
    if (count == 1 && digits == 4) {
        n[1] = n[0] % 100;
        n[0] /= 100;
    }
    const bool isZone =
        (sign == '+' || sign == '-') && (count == 1 || count == 2) && n[0] >= 0 && n[0] < 24 && n[1] >= 0 && n[1] < 60;
    if (!isZone) return std::nullopt;
    const std::chrono::minutes ahead(n[0] * 60 + n[1]);
    return sign == '+' ? ahead : -ahead;
}

std::chrono::sys_seconds AsUtc(int64_t time) {
    // The division drops fractions of a second.
    return std::chrono::sys_seconds(std::chrono::seconds((time - kUnixEpoch) / kSecond));
}

// How far that time is ahead of the UTC at which the clock here comes to it. Of an hour that comes twice it is the
// first one unless the second is asked for, and all of one that is left out comes in the moment that leaves it out.
std::chrono::seconds AheadAt(int64_t time, bool isSecond = false) {
    // A day to either side of the time, these give the differences before and after a change near
    // it.
    const std::chrono::seconds before = AheadOfUtc(AsUtc(time) - std::chrono::days(1)),
                               behind = AheadOfUtc(AsUtc(time) + std::chrono::days(1));
    // Where the clock goes back from +2 to +1 hours at 01:00 UTC, it shows 02:30 at 00:30 and at
    // 01:30 UTC. The second fits the later difference; without isSecond the check further down
    // finds the first.
    if (isSecond && AheadOfUtc(AsUtc(time) - behind) == behind) return behind;
    const std::chrono::seconds ahead = AheadOfUtc(AsUtc(time) - before);
    if (AheadOfUtc(AsUtc(time) - ahead) == ahead) return ahead;
    // Only a time that is left out gets here. Where the clock goes from +1 to +2 hours at 01:00
    // UTC, 02:30 starts with earlier at 00:30 and change at 01:30. Earlier stays on the old side
    // and change on the new one, so halving ends with change at 01:00, and the result is one and a
    // half hours.
    std::chrono::sys_seconds earlier = AsUtc(time) - ahead, change = AsUtc(time) - before;
    while (change - earlier > std::chrono::seconds(1)) {
        const std::chrono::sys_seconds middle = earlier + (change - earlier) / 2;
        (AheadOfUtc(middle) == ahead ? change : earlier) = middle;
    }
    return AsUtc(time) - change;
}

// What the clock here shows then. A time of day is one of today.
Z_DATETIME ToLocal(const Z_DATETIME& time, std::chrono::minutes zone, std::optional<bool>* isSecond) {
    const int64_t seconds = (ScheduleTimeToFileTime(time, GetLocalFileTime()) - kUnixEpoch) / kSecond;
    const std::chrono::sys_seconds moment(std::chrono::seconds(seconds) - zone);
    const int64_t shown = (moment.time_since_epoch() + AheadOfUtc(moment)).count() * kSecond + kUnixEpoch;
    // The milliseconds were lost in the division to seconds, so they are added again.
    Z_DATETIME local = FileTimeToDateTime(shown + time.nMilliseconds * kMillisecond);
    // A time of day needed a date just for the conversion and loses it again. For a full date,
    // isSecond is written only if the hour comes twice here, and is otherwise left as the caller
    // had it.
    if (IsTimeOfDay(time))
        local.nYear = local.nMonth = local.nDay = 0;
    else if (isSecond && AheadAt(shown) != AheadAt(shown, true))
        *isSecond = AheadOfUtc(moment) == AheadAt(shown, true);
    return local;
}

}    // namespace

Z_DATETIME ParseTimeValueText(std::string_view text, bool timeOnly) {
    Z_DATETIME time{};
    text = TrimText(text);
    size_t space = text.find_last_of(kWhiteSpace);
    bool dateAlone = space == std::string_view::npos && IsDate(text);
    // Without a white space, npos + 1 is 0, so the whole text is read as the time.
    if (!dateAlone) SetTimeOfDay(time, RoundToInt64(ReadTimeOfDay(text.substr(space + 1)) * 1000));
    // If this finds no date, its fields stay 0 and the record is a time of day.
    if (!timeOnly && (dateAlone || space != std::string_view::npos)) ReadDate(text, time);
    return time;
}

std::string FormatTimeValueText(const Z_DATETIME& time, bool timeOnly) {
    if (timeOnly || time.nYear == 0) return FormatTimeOfDay(time);
    return FormatText("%04d-%02d-%02d ", time.nYear, time.nMonth, time.nDay) + FormatTimeOfDay(time);
}

std::optional<Z_DATETIME> ParseDateTimeText(std::string_view text, std::optional<bool>* isSecond) {
    Z_DATETIME time{};
    text = TrimText(text);
    const std::string_view date = text.substr(0, text.find_first_of(" tT"));
    const size_t mark = date.find_first_of("/-.:");
    // A colon as the first mark means there is no date, as in "10:20:30.250", where the point
    // comes later.
    if (mark != std::string_view::npos && date[mark] != ':') {
        int n[3] = {};
        if (std::string_view rest = date; ReadNumbers(rest, date[mark], n) < 3 || !rest.empty()) return std::nullopt;
        // ReadDate takes slashes with the day first, so it can't be used here.
        const bool yearFirst = date[mark] != '.';
        time.nYear = n[yearFirst ? 0 : 2];
        time.nMonth = n[1];
        time.nDay = n[yearFirst ? 2 : 0];
        text.remove_prefix(date.size());
        if (text.empty()) return IsDateTime(time) ? std::optional(time) : std::nullopt;
        text.remove_prefix(1);
    }
    int n[3] = {};
    if (ReadNumbers(text, ':', n) == 0) return std::nullopt;
    time.nHour = n[0];
    time.nMinute = n[1];
    time.nSecond = n[2];
    if (text.starts_with(':') || text.starts_with(';')) {    // frames, as traffic systems write them
        text.remove_prefix(1);
        ReadInt(text, 10);
    } else if (text.starts_with('.')) {
        text.remove_prefix(1);
        time.nMilliseconds = ReadInt(text, 10);
        while (time.nMilliseconds > 999) time.nMilliseconds /= 10;    // of other programs: microseconds
    }
    if (text.empty()) return IsDateTime(time) ? std::optional(time) : std::nullopt;
    const std::optional<std::chrono::minutes> zone = ReadZone(text);
    // The record is checked before ToLocal sees it, because the conversion would carry fields that
    // are out of range over into a valid time.
    return zone && text.empty() && IsDateTime(time) ? std::optional(ToLocal(time, *zone, isSecond)) : std::nullopt;
}

bool IsDateTime(const Z_DATETIME& time) {
    using namespace std::chrono;
    const auto isWithin = [](int32_t value, int32_t last) { return value >= 0 && value <= last; };
    // Each part of the date may be 0, which stands for today's.
    if (!isWithin(time.nHour, 47) || !isWithin(time.nMinute, 59) || !isWithin(time.nSecond, 59) ||
        !isWithin(time.nMilliseconds, 999) || !isWithin(time.nMonth, 12) || !isWithin(time.nDay, 31) ||
        (time.nYear != 0 && (time.nYear < 1800 || time.nYear > 9999)))
        return false;
    const bool isWhole = time.nYear && time.nMonth && time.nDay;
    // Only a whole date is checked against the calendar. With the year 0, the 31st of June passes.
    return !isWhole || year_month_day(year(time.nYear), month(time.nMonth), day(time.nDay)).ok();
}

std::string FormatSystemTime(const Z_DATETIME& time) {
    if (time.nDay < 1) return FormatTimeOfDay(time);
    return FormatText("%04d/%02d/%d ", time.nYear, time.nMonth, time.nDay) + FormatTimeOfDay(time);
}

Z_DATETIME FileTimeToDateTime(int64_t fileTime) {
    using namespace std::chrono;
    sys_time<milliseconds> moment{milliseconds(fileTime / kMillisecond - kUnixEpoch / kMillisecond)};
    // Rounding down matters before 1970: cutting off would give a later day and a negative time of
    // day.
    auto day = floor<days>(moment);
    year_month_day date(day);
    Z_DATETIME time{};
    // A time of day counts from midnight, so as a file time it falls into the first days of 1601.
    if (int year = static_cast<int>(date.year()); year >= 1800) {    // else it holds a time of day
        time.nYear = year;
        time.nMonth = static_cast<int32_t>(static_cast<unsigned>(date.month()));
        time.nDay = static_cast<int32_t>(static_cast<unsigned>(date.day()));
    }
    SetTimeOfDay(time, (moment - day).count());
    return time;
}

bool IsTimeOfDay(const Z_DATETIME& time) { return time.nYear == 0 && time.nMonth == 0 && time.nDay == 0; }

int64_t ScheduleTimeToFileTime(const Z_DATETIME& time, int64_t now) {
    const Z_DATETIME today = FileTimeToDateTime(now);
    const int64_t moment =
        DateToFileTime(time.nYear ? time.nYear : today.nYear, time.nMonth ? time.nMonth : today.nMonth,
                       time.nDay ? time.nDay : today.nDay) +
        SinceMidnight(time);
    // At 22:00, 20:30 means tomorrow and 22:30 today; the present moment itself is today's. 25:00
    // is 01:00 tomorrow already and isn't moved again.
    return IsTimeOfDay(time) && SinceMidnight(time) < SinceMidnight(today) ? moment + kDay : moment;
}

int64_t DateTimeToFileTime(const Z_DATETIME& time, int64_t now) {
    return IsTimeOfDay(time) ? SinceMidnight(time) : ScheduleTimeToFileTime(time, now);
}

int64_t WithDate(int64_t time) {
    // Hours go up to 47, so anything below two days can still be a time of day.
    if (time >= 2 * kDay) return time;
    const int64_t earliest = GetLocalFileTime() - kDay / 2;
    // The result lies between 12 hours before now and 12 hours after. The remainder is negative
    // here, so a day is added to it. At 23:00 the earliest is 11:00, and 01:00 comes 14 hours
    // after that, which is tomorrow.
    return earliest + ((time - earliest) % kDay + kDay) % kDay;
}

int64_t ClockTimeAfter(int64_t time, int64_t elapsed, bool isSecond) {
    const int64_t from = WithDate(time);
    const std::chrono::seconds ahead = AheadAt(from, isSecond);
    // The sum starts from time and not from its dated form, so a time of day stays one. If the
    // clock goes from +1 to +2 hours at 01:00 UTC, an hour after 01:30 is 01:30 UTC, the
    // difference is one hour, and the clock shows 03:30.
    return time + elapsed + (AheadOfUtc(AsUtc(from + elapsed) - ahead) - ahead).count() * kSecond;
}

bool ComesAgain(int64_t time) {
    const int64_t from = WithDate(time);
    const auto now = std::chrono::floor<std::chrono::seconds>(WallNow());
    // If the hour comes once, both differences are equal and the two conditions exclude each
    // other.
    return AsUtc(from) - AheadAt(from) < now && AsUtc(from) - AheadAt(from, true) >= now;
}

int64_t OnPresentClock(int64_t time, bool isSecond) {
    const auto now = std::chrono::floor<std::chrono::seconds>(WallNow());
    // With the clock at +1 hour now, noon on a day at +2 becomes 11:00. The time needs its date,
    // because it doesn't go through WithDate.
    return time + (AheadOfUtc(now) - AheadAt(time, isSecond)).count() * kSecond;
}

std::string FormatZone(int64_t time, bool isSecond) {
    const auto minutes = static_cast<int>(AheadAt(time, isSecond).count() / 60);
    // The sign is written apart from the numbers, since both parts of -330 would be negative: it
    // becomes "-05:30".
    return FormatText("%c%02d:%02d", minutes < 0 ? '-' : '+', std::abs(minutes) / 60, std::abs(minutes) % 60);
}

int64_t GetLocalFileTime() { return kUnixEpoch + LocalNow().time_since_epoch().count() / 100; }

}    // namespace nolvaret
