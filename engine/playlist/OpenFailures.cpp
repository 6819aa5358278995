#include "playlist/OpenFailures.h"

#include <nolvaret/Text.h>

#include "foundation/TextTools.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr std::chrono::seconds kLongestReport{1};    // a handler may wait for this thread

thread_local int reportsHere = 0;    // which may lead to the list's end

}    // namespace

void OpenFailures::ReportOpenFailure(const Item& item, HRESULT why, std::string companion) {
    if (item->IsCommand() || item->IsEmptyPlaylistItem()) return;
    if (list_.owner.Output().IsStopping()) return;    // it is being closed with the list
    ++pending_;
    list_.locks.WhenFree([this, item, why, companion = std::move(companion)] {
        const struct Reporting {
            explicit Reporting(std::atomic<int>& pending) : pending(pending) { ++reportsHere; }
            ~Reporting() {
                --reportsHere;
                --pending;
            }
            std::atomic<int>& pending;
        } reporting(pending_);
        if (companion.empty()) list_.lengths.CountAsMissing(item);
        const std::string code = FormatText("0x%08X", static_cast<unsigned>(why));
        const std::string path = companion.empty() ? ToUtf8(item->Path()) : companion;
        list_.owner.FireListEvent(path, "openfailed", code, item->Identity());
    });
}

// It plays without these files. What is open before the list's start is told there.
void OpenFailures::ReportLack(const Item& item, bool isAnew) {
    const std::map<std::string, HRESULT> lacking = item->Lacks();
    if (lacking.empty() || list_.owner.Output().IsStopping()) return;
    if (!item->Record()->opening.MarkLackReported() && !isAnew) return;
    for (const auto& [companion, why] : lacking) ReportOpenFailure(item, why, companion);
}

void OpenFailures::WaitForFailureEvents() const {
    const auto latest = ItemOpening::Clock::now() + kLongestReport;
    while (HasPendingFailureEvents() && reportsHere == 0 && ItemOpening::Clock::now() < latest) SleepMillisecond();
}

}    // namespace nolvaret
