/*
 * Finds out whether the disks of films answer, with the file calls on pool threads, so that a hung
 * disk blocks a worker and not the list. AskDisks and AskDisk only put questions to the DiskLook
 * of an item; IsDiskLate, GivesNothing and PassSilentDisk judge by what has come back, so a
 * question must have gone out some time before. StampFilm and IsStillDamaged wait for a file's
 * stamp, but only briefly. GoneFilms checks a run of paths in one piece of work and fails the
 * missing ones without opening them.
 */
#include "playlist/FilmDisks.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <memory>

#include "packer/TargetOptions.h"
#include "platform/system/DiskState.h"
#include "platform/system/WorkPool.h"
#include "playlist/NestedList.h"
#include "playlist/ObjectLimit.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr std::chrono::milliseconds kLongestLook{200};    // at a file on a healthy disk
constexpr size_t kMostInOneLook = 100;                    // films that may be gone
constexpr std::chrono::seconds kStaysKnown{1};            // that a disk has answered
constexpr std::chrono::milliseconds kQuickLook{40};       // at many files on a healthy disk

// The name of one file, and not a pattern for the names of many pictures.
bool IsPlainPath(std::string_view target) { return target.starts_with('/') && target.find('%') == target.npos; }

bool WasGone(const Item& item) {
    const ItemOpening::State opening = item->Record()->opening.Get();
    return opening.EndedInVain() && opening.result == Z_E_NO_ENTRY;
}

}    // namespace

void FilmDisks::AskDisks(const Item& first) {
    // `more` is how many films may still be asked. If the first answers in time, it is used up
    // there and the second ends the walk. If the first is silent, it rises to 2, and the next two
    // are asked before the walk ends. `left` bounds the walk even if FindNext leads back to an
    // earlier item.
    int32_t left = list_.outlook.CountItems(), more = 1;
    for (Item item = first; item && left > 0; --left, item = list_.outlook.FindNext(item)) {
        if (item->IsCommand()) continue;
        if (Outlook::IsRemote(item) || item->IsPlaylistItem()) return;
        DiskLook& disk = item->Record()->disk;
        const std::string path = ToUtf8(item->Path());
        if (disk.IsSilent(path, kLongestLook)) {
            ++more;
            continue;
        }
        if (--more < 0 || disk.HasAnsweredWithin(path, kStaysKnown)) return;
        disk.Ask(path);
    }
}

void FilmDisks::AskDisk(const Item& item) {
    if (item->IsCommand() || item->IsPlaylistItem()) return;
    DiskLook& disk = item->Record()->disk;
    const std::string path = ToUtf8(item->Path());
    if (!disk.HasAnsweredWithin(path, kStaysKnown)) disk.Ask(path);
}

bool FilmDisks::IsDiskLate(const Item& item) {
    if (item->IsPlaylistItem() || Outlook::IsRemote(item)) return false;
    DiskLook& disk = item->Record()->disk;
    const std::string path = ToUtf8(item->Path());
    // Errors count like silence here, but a film whose supply is whole is never late.
    return (disk.IsSilent(path, kLongestLook) || disk.IsOut(path)) && item->Supply() != FilmSupply::Whole;
}

// It may also have opened the file. What is queued in the item may lie elsewhere.
bool FilmDisks::GivesNothing(const Item& item) const {
    if (item->IsCommand() || item->IsPlaylistItem() || Outlook::IsRemote(item)) return false;
    if (item->HasWaitingTarget() || list_.switcher.IsOnAir(item)) return false;
    // An opening whose supply is lost needs no further wait; otherwise the silence must last as
    // long as the item's own limit for reading.
    if (Outlook::IsOpening(item) && item->Supply() == FilmSupply::Lost) return true;
    const std::chrono::milliseconds limit = LimitOf(item->InnerObject().Get(), target_options::kReadFileWait);
    return IsDiskLate(item) && item->Record()->disk.IsSilent(ToUtf8(item->Path()), limit);
}

bool FilmDisks::PassSilentDisk(const Item& item) {
    if (!IsClosed(list_.outlook.ReadinessOf(item)) || !GivesNothing(item)) return false;
    if (!Outlook::IsOpening(item) && list_.outlook.IsOpen(item))
        return true;    // and can play again as soon as that disk answers
    ItemOpening& opening = item->Record()->opening;
    opening.Note(Z_E_TIMEOUT);
    opening.GiveUp();
    return true;
}

void FilmDisks::StampFilm(const Item& item) {
    if (Outlook::IsRemote(item) || item->IsPlaylistItem() || ListLocks::IsInAnyStep()) return;
    DiskLook& disk = item->Record()->disk;
    disk.Ask(ToUtf8(item->Path()));
    // The limit runs from the question, not from this call. If one for the same path has been
    // pending for 150 ms, Ask keeps it and only 50 ms are left to wait. Without an answer the film
    // is set to none.
    item->Record()->opening.SetFilm(disk.Await(kLongestLook));
}

// Its film couldn't be played, and is still the same.
bool FilmDisks::IsStillDamaged(const Item& item) {
    const std::optional<FileStamp> damaged = item->Record()->opening.Get().damaged;
    if (!damaged) return false;
    // Shared with the worker, which may still write to it after this call has given up waiting.
    const auto now = std::make_shared<std::optional<FileStamp>>();
    const std::future<void> look = StartWork([now, path = ToUtf8(item->Path())] { *now = StampFile(path); });
    auto isOver = [&] { return look.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
    const auto latest = ItemOpening::Clock::now() + kLongestLook;
    list_.standBy.StandWhile([&] { return !isOver() && ItemOpening::Clock::now() < latest; });
    // The stamp may be read only once the work is over. No answer within the limit counts as not
    // the same film, and so does a file that gives no stamp.
    return isOver() && *now == damaged;
}

void FilmDisks::AddFailedFolders(const Item& item, std::set<std::string>* folders) {
    if (const NestedList nested(item); nested) {
        ListHold hold(nested->locks, LockMode::Read, "AddFailedFolders");
        const std::vector<Item> entries = hold ? nested->items.Items() : std::vector<Item>();
        for (const Item& entry : entries) AddFailedFolders(entry, folders);
        return;
    }
    const std::string path = item->IsCommand() ? std::string() : ToUtf8(item->Path());
    const ItemOpening::State opening = item->Record()->opening.Get();
    if (IsPlainPath(path) && opening.EndedInVain() && !opening.HasTimedOut())
        folders->insert(std::filesystem::path(path).parent_path());
}

bool GoneFilms::Pass(const Item& item) {
    // Call this for each item of the walk in order: a look starts only if this film or the one
    // before it was found gone. If a look finds three missing in a row, the second and third fail
    // from its result without another look.
    const Item before = std::exchange(before_, item);
    if (!WasGone(item) && !(before && WasGone(before))) return false;
    auto isGone = [&] { return std::ranges::find(gone_, item) != gone_.end(); };
    if (!isGone()) Look(item);
    if (!isGone()) return false;
    ItemOpening& opening = item->Record()->opening;
    opening.Note(Z_E_NO_ENTRY);
    opening.GiveUp(Z_E_NO_ENTRY);
    return true;
}

// From this film on, up to one that is there.
void GoneFilms::Look(const Item& first) {
    struct Files {
        std::vector<std::string> paths;
        std::atomic<size_t> gone{0};
    };
    const auto files = std::make_shared<Files>();
    gone_.clear();
    // While an earlier look hangs, no other starts, so that a dead disk holds one thread at most.
    // The list of gone films is then empty and nothing is failed.
    if (look_.valid() && look_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    {
        ListHold hold(list_.locks, LockMode::Read, "GoneFilms");
        for (Item item = first; hold && item && gone_.size() < kMostInOneLook;
             item = list_.items.FindNextPlayable(item, false)) {
            if (item->IsCommand()) continue;
            const std::string path = ToUtf8(item->Path());
            // Ends the run instead of skipping the item, as nobody can tell from a path whether
            // this one is there.
            if (!IsPlainPath(path) || item->IsPlaylistItem() || item->HasWaitingTarget()) break;
            gone_.push_back(item);
            files->paths.push_back(path);
        }
    }
    look_ = StartWork([files] {
        std::error_code error;
        for (const std::string& path : files->paths) {
            // Anything but a clear "not found" ends the count, also an error, so a disk in trouble
            // doesn't make its films count as gone.
            if (std::filesystem::status(path, error).type() != std::filesystem::file_type::not_found) return;
            ++files->gone;
        }
    });
    look_.wait_for(kQuickLook);
    // The work may still be running. Its count only ever covers paths from the front that are
    // proven missing, so with 30 of 100 checked after the wait, the first 30 are kept and the rest
    // are left undecided.
    gone_.resize(files->gone);
}

}    // namespace nolvaret
