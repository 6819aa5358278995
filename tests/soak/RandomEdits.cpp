// Lists that a client edits, seeks and pauses at random while they play. Each picture must be one that may come just
// then, with its own sound, so nothing is lost, doubled or out of turn, and no list stops or stands by itself.
#include <nolvaret/nolvaret.h>

#include <algorithm>
#include <climits>
#include <condition_variable>
#include <deque>
#include <fstream>
#include <functional>
#include <map>
#include <optional>
#include <set>

#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;
using namespace std::chrono_literals;

namespace {

// Plays random lists in several client threads and edits them while their pictures are checked.
// EntryMaker works out beforehand which pictures an entry shows, with its breaks and nested lists.
// EditedList::Call gives a new order to the Model before it makes the call, and tells the Model
// when the call is back. The frame callback asks the Model whether a picture may come just then,
// and compares its sound, under the same lock that the client's side takes. The first finding ends
// the run of that list, and its client goes on with another seed.
constexpr int kRate = 25, kSamples = 48000 / kRate;    // of sound to each picture

Watch watch;
std::atomic<int> pictures{0}, findings{0};

// ---- Films ----

struct Film {
    std::string path;
    int first, count;    // numbers of the pictures, which no other film has
};
// Filled before the first client starts and not changed after that, since entries keep pointers to
// its elements.
std::vector<Film> films;

// In the sound the left channel holds the number of its picture, and the right one counts the samples of that picture.
void MakeFilms() {
    static constexpr int kLengths[] = {1, 2, 3, 4, 5, 8, 10, 13, 20, 25, 30, 50};
    // The films take these in turn. The -g of the third is longer than the longest film, so a
    // place inside such a film may only be reached by decoding from its beginning.
    static const char* const kCodecs[] = {"-c:v ffv1", "-c:v mpeg2video -g 12 -bf 2 -b:v 1M",
                                          "-c:v libx264 -preset ultrafast -g 250 -bf 2 -pix_fmt yuv420p"};
    for (int length : kLengths) {
        // Steps of 100 keep the films apart, as none has more than 50 pictures: the first begins
        // at 100, and the twelfth has 1200 to 1249. These numbers also fit into 16 bit samples.
        const int number = static_cast<int>(films.size()), first = 100 * (number + 1);
        const std::string samples = std::to_string(kSamples);
        // Divided by 32768, a value comes out as itself in a 16 bit sample: sample 1921 of the
        // first film has 101 on the left and 1 on the right. The last bracket stays open here and
        // is closed where the filter is put together.
        const std::string sound = "(floor(n/" + samples + ")+" + std::to_string(first) + ")/32768|mod(n," + samples;
        films.push_back({MakeClip({.name = "edits_" + std::to_string(number) + ".mkv",
                                   .frames = length,
                                   .firstNumber = first,
                                   .rate = kRate,
                                   .width = 160,
                                   .height = 96,
                                   .video = kCodecs[number % 3],
                                   .sound = "-af \"aeval='" + sound + ")/32768'\" -c:a pcm_s16le"}),
                         first, length});
    }
}

bool HasSoundOf(int picture, IZFrame* frame) {
    int32_t bytes = 0;
    uint8_t* data = nullptr;
    frame->FrameAudioGetBytes(&bytes, &data);
    const auto* samples = reinterpret_cast<const int16_t*>(data);
    // Two channels with 1920 samples of two bytes make 7680 bytes. The samples are read only if
    // the size is just that.
    if (bytes != 2 * kSamples * static_cast<int>(sizeof *samples)) return false;
    for (int i = 0; i < kSamples; ++i)
        if (samples[2 * i] != picture || samples[2 * i + 1] != i) return false;
    return true;
}

// ---- What a list may show ----

struct Entry {
    std::string path{}, params{};
    ComPtr<IUnknown> object{};                         // in place of a path
    std::vector<std::pair<int, const Film*>> ads{};    // breaks, behind so many pictures
    // Filled in by Add, and given up again when the entry is removed from the list.
    ComPtr<IZItem> item{};

    std::string story{};
    std::vector<int> pictures{};    // all that it shows
    bool hasBreaks = false;         // which shift the times behind them
};

// picture is an index into the entry's pictures and not the number itself. Entries are told apart
// by their address, so they must stay where they are as long as a Model may refer to them.
struct Place {
    const Entry* entry;
    int picture;
    int Number() const { return entry->pictures[size_t(picture)]; }
    auto operator<=>(const Place&) const = default;
};

struct Row {
    Entry* entry;
    bool isSkipped = false;
};

struct Order {
    std::vector<Row> rows;
    bool loops = true, isPaused = false;
    std::map<const Entry*, const Entry*> behindRemoved;    // a list that was in the first goes on with the second

    std::optional<Place> Behind(const Place& place) const {
        const Entry* entry = place.entry;
        size_t index = IndexOf(entry);
        // An entry that is on air plays to its end even if it has been set to be skipped
        // meanwhile. The skip counts when Begin looks for the next one.
        if (index < rows.size())
            return place.picture + 1 < std::ssize(entry->pictures) ? Place{entry, place.picture + 1} : Begin(index + 1);
        // Follows the removed entries: if B and then C were taken out of A B C D, a place in B
        // leads through C to the start of D. This comes to an end, because a removed entry points
        // to one that was still in the list then, and removed ones aren't put back.
        for (; index == rows.size(); index = IndexOf(entry)) {
            const auto behind = behindRemoved.find(entry);
            if (behind == behindRemoved.end()) return {};    // it comes later
            entry = behind->second;
        }
        return Begin(index);
    }
    // With the first entry from there on that plays.
    std::optional<Place> Begin(size_t index) const {
        // index may be one past the last row: 3 of 3 rows means row 0 if the list loops, and
        // nothing if it doesn't. The search goes round once at most, so it also ends if every row
        // is skipped.
        for (size_t i = index; i < index + rows.size() && (loops || i < rows.size()); ++i)
            if (const Row& row = rows[i % rows.size()]; !row.isSkipped) return Place{row.entry, 0};
        return {};
    }

private:
    size_t IndexOf(const Entry* entry) const {
        return size_t(std::ranges::find(rows, entry, &Row::entry) - rows.begin());
    }
};

// Follows a list through all places where it may be. During a call, and for the frames that are on their way when it
// comes back, the order before it counts too.
class Model {
public:
    // So many new pictures may still follow an older order once the call that replaced it is back.
    static constexpr int kOnTheirWay = 2;    // frames

    // Before the call. A position or a start leads to a place.
    void Change(Order order, std::optional<Place> target = {}) {
        // The new version has no limit of frames yet. The one before it gets its limit in
        // CallIsBack, as the list may change over at any moment of the call.
        versions_.push_back({std::move(order), target, ++changes_});
    }
    void CallIsBack() {
        // The last version is left out, so one without a limit remains and Take doesn't run out of
        // versions. A limit that is already lower stays.
        for (size_t i = 0; i + 1 < versions_.size(); ++i)
            versions_[i].framesLeft = std::min(versions_[i].framesLeft, kOnTheirWay);
    }
    bool MayRepeat() const {
        return std::ranges::any_of(versions_, [](const Version& version) { return version.order.isPaused; });
    }
    // False if that picture can't come now. An output that holds a picture says so.
    bool Take(int number, bool isHeld) {
        // Tries the candidates under each order that still counts. Those that would show another
        // number drop out, and the set keeps equal ones once.
        std::set<Candidate> next;
        auto add = [&](const std::optional<Place>& place, int jump) {
            if (place && place->Number() == number) next.insert({*place, jump});
        };
        for (const Version& version : versions_) {
            for (const auto& [place, jump] : candidates_) {
                add(version.order.Behind(place), jump);
                if (isHeld || version.order.isPaused) add(place, jump);
            }
            // What it was to go to may have been removed meanwhile.
            for (const Version& jump : versions_)
                if (jump.target) add(version.order.Behind({jump.target->entry, jump.target->picture - 1}), jump.number);
        }
        candidates_ = std::move(next);
        // A held picture may come any number of times, so it doesn't use up the frames of the
        // older orders.
        if (isHeld) return !candidates_.empty();    // until the picture comes that follows
        for (Version& version : versions_) --version.framesLeft;
        while (versions_.front().framesLeft <= 0) {
            versions_.pop_front();
            Version& first = versions_.front();
            // Once the orders before a jump have run out, the jump must have been made. Its target
            // is cleared so that it can't be reached twice, and candidates that haven't jumped are
            // dropped. With framesLeft at 2, the first picture may still be from before the jump,
            // but the second may not.
            if (!std::exchange(first.target, {})) continue;
            std::erase_if(candidates_, [&](const Candidate& candidate) { return candidate.jump < first.number; });
        }
        return !candidates_.empty();
    }

private:
    struct Version {
        Order order;
        std::optional<Place> target;
        int number = 0;
        int framesLeft = INT_MAX;
    };
    struct Candidate {
        Place place;
        int jump;    // the change that has led there
        auto operator<=>(const Candidate&) const = default;
    };
    // The first version has an empty order, from which nothing can come, so the first picture must
    // be the target of the first start.
    std::deque<Version> versions_{1};
    std::set<Candidate> candidates_;
    int changes_ = 0;
};

// ---- The client ----

ComPtr<IZPlaylist> MakeList() {
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    return list;
}

// Breaks need the item that PlaylistAdd returns, so a list that plays might reach the entry before
// it has them. After a failure the remaining breaks are left out and that result is returned.
HRESULT Add(IZPlaylist* list, Entry& entry, int32_t index = -1) {
    const BStr path(entry.path), params(entry.params);
    HRESULT result =
        list->PlaylistAdd(entry.object.Get(), entry.object ? nullptr : path.Get(), params, &index, entry.item.Put());
    for (const auto& [at, film] : entry.ads)
        if (SUCCEEDED(result))
            result =
                entry.item.As<IZBreaks>()->BreaksAdd(double(at) / kRate, nullptr, BStr(film->path), nullptr, nullptr);
    return result;
}

class EntryMaker {
public:
    explicit EntryMaker(Chance& chance) : chance_(chance) {}

    // Without breaks where the entry may be on air before it has them.
    Entry Make(bool mayHaveBreaks, int depth = 0) {
        // Lists are nested two deep at most, since parts at depth 2 are plain films.
        if (depth < 2 && chance_.Once(5)) return MakeNested(depth);
        Entry entry;
        const Film& film = chance_.Any(films);
        int first = 0, end = film.count;
        if (film.count > 3 && chance_.Once(3)) {
            // At least one picture is left: of 10 pictures with first 8, end becomes 9 or 10.
            first = chance_.Below(film.count - 1);
            end = first + 1 + chance_.Below(film.count - first);
            entry.params =
                "in=" + std::to_string(double(first) / kRate) + " out=" + std::to_string(double(end) / kRate);
        }
        entry.path = film.path;
        entry.story = Show(film, first, end, entry.pictures);
        if (mayHaveBreaks && chance_.Once(4)) AddBreaks(entry);
        return entry;
    }

private:
    static std::string Show(const Film& film, int first, int end, std::vector<int>& pictures, size_t at = 0) {
        // The position moves along with the numbers, so they keep their order when they go in
        // between others.
        for (int i = first; i < end; ++i) pictures.insert(pictures.begin() + ptrdiff_t(at++), film.first + i);
        return std::to_string(film.first + first) + "-" + std::to_string(film.first + end - 1);
    }
    Entry MakeNested(int depth) {
        Entry entry;
        const ComPtr<IZPlaylist> nested = MakeList();
        // If it looped, it would not come to an end and the list around it could not go on.
        nested.As<IZProps>()->PropsSet(u"loop", u"false");
        for (int i = 1 + chance_.Below(3); i > 0; --i) {
            // Its parts may have breaks even if mayHaveBreaks was false for the whole, because the
            // nested list is complete before it is added to another.
            Entry part = Make(true, depth + 1);
            Add(nested.Get(), part);
            entry.story += (entry.story.empty() ? "[" : " ") + part.story;
            entry.pictures.insert(entry.pictures.end(), part.pictures.begin(), part.pictures.end());
            entry.hasBreaks |= part.hasBreaks;
        }
        entry.story += "]";
        entry.object = nested;
        return entry;
    }
    // The picture that begins at a break's time comes before it, except at the very start.
    void AddBreaks(Entry& entry) {
        const int count = static_cast<int>(entry.pictures.size());
        entry.hasBreaks = true;
        int at = 0;
        for (int i = 1 + chance_.Below(2); i > 0; --i) {
            // at stays, moves on or goes to the end, but not back. So the breaks are in order of
            // time, and two of them may share one place, also the very start.
            if (!chance_.Once(3)) at = chance_.Once(2) ? count : at + chance_.Below(count + 1 - at);
            entry.ads.emplace_back(at, &chance_.Any(films));
        }
        // From the last to the first, so that what is put in doesn't shift the places of the
        // breaks still to be done. Of two at one place, the first ends up in front.
        for (auto ad = entry.ads.rbegin(); ad != entry.ads.rend(); ++ad) {
            const auto& [behind, film] = *ad;
            // With 10 pictures, a break behind 0 goes to index 0, one behind 3 to index 4, and
            // those behind 9 and 10 both to index 10.
            const int place = behind ? std::min(behind + 1, count) : 0;
            entry.story +=
                "(" + std::to_string(behind) + " " + Show(*film, 0, film->count, entry.pictures, size_t(place)) + ")";
        }
    }

    Chance& chance_;
};

class EditedList {
public:
    explicit EditedList(uint64_t seed) : seed_(seed), chance_(seed) {
        Set(u"object::background", u"");
        Set(u"object::on_frame.sync", u"true");
        Set(u"object::on_event.sync", u"true");
        Set(u"object::speed_up", u"4");
        // The callbacks get the address of this object as a number, so it must stay in place and
        // alive as long as they may come.
        list_.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame, reinterpret_cast<int64_t>(this));
        for (int i = 2 + chance_.Below(4); i > 0; --i) {
            // A deque leaves its elements where they are when it grows at the end, so the rows can
            // point to them. Breaks are allowed, as the list doesn't play yet.
            order_.rows.push_back({&entries_.emplace_back(maker_.Make(true))});
            Add(list_.Get(), entries_.back());
        }
    }
    ~EditedList() {
        // Comes before the members are destroyed, since a callback would still use the lock, the
        // notes and the model.
        list_.As<IZObject>()->ObjectClose();
        list_.As<IZObject>()->ObjectCallbackSetFunc(nullptr, nullptr);
    }
    void Run(int edits, Clock::time_point end) {
        Begin();
        while (isWell_ && edits-- > 0 && Clock::now() < end) {
            // Often just a few pictures or none, so that an edit can come while the order before
            // the last one still counts.
            PlayOn(chance_.Below(chance_.Once(3) ? 40 : 8));
            Edit();
        }
        PlayOn(60);
    }

private:
    // ---- What the list tells ----

    static HRESULT OnEvent(int64_t self, const char16_t* channel, const char16_t* event, const char16_t* param,
                           IUnknown*) {
        reinterpret_cast<EditedList*>(self)->Tell("! " + EventText(channel, event, param));
        return S_OK;
    }
    static HRESULT OnFrame(int64_t self, const char16_t*, IUnknown* frame) {
        reinterpret_cast<EditedList*>(self)->Take(QueryFor<IZFrame>(frame).Get());
        return S_OK;
    }
    void Take(IZFrame* frame) {
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        const bool isHeld = time.eFFlags & eZFF_Pause & ~eZFF_Break;
        const int number = NumberOf(frame);
        std::lock_guard hold(lock_);
        // Pictures that follow one another share a note: 101, 102 and 103 become 101-103. The next
        // must be higher by one, or the same if it is held.
        if (!notes_.empty() && notes_.back().text.empty() && number - notes_.back().last == !isHeld)
            notes_.back().last = number;
        else
            notes_.push_back({"", number, number});
        // Asked before the model takes the picture, as that may drop the paused order. Sound is
        // compared only where no repeat is possible.
        const bool mayRepeat = isHeld || model_.MayRepeat();
        if (!model_.Take(number, isHeld)) Fail("a picture that can't come now");
        if (!mayRepeat && !HasSoundOf(number, frame)) Fail("a picture without its own sound");
        moves_ += !isHeld;
        ++pictures;
        changed_.notify_all();
    }

    struct Note {
        std::string text;
        int first = 0, last = 0;    // or these pictures
    };
    void Tell(const std::string& text) {
        std::lock_guard hold(lock_);
        notes_.push_back({text});
    }
    // With lock_ held.
    void Fail(const std::string& what) {
        // Only the first finding of a list is told. Clearing isWell_ also ends the loop in Run and
        // the waiting in Plays.
        if (!isWell_.exchange(false)) return;
        ++findings;
        std::string text = "\nFOUND " + what + " (seed " + std::to_string(seed_) + ")\n";
        for (size_t i = notes_.size() - std::min<size_t>(notes_.size(), 60); i < notes_.size(); ++i) {
            const auto& [note, first, last] = notes_[i];
            text +=
                !note.empty() ? note + "\n" : "        " + std::to_string(first) + "-" + std::to_string(last) + "\n";
        }
        text += "in";
        for (const Row& row : order_.rows) text += " " + row.entry->story + (row.isSkipped ? "skipped" : "");
        std::puts(text.c_str());
        std::fflush(stdout);
        // Stays here with lock_ held, so callbacks that come meanwhile wait as well.
        if (std::getenv("SOAK_STAY")) pause();
    }

    // Waits for so many pictures; false once the list has stopped.
    bool Plays(int pictures) {
        std::unique_lock hold(lock_);
        const int goal = moves_ + pictures;
        // After a finding this ends too and the result is true, so PlayOn doesn't report a stop on
        // top of it.
        for (auto since = Clock::now(); isWell_ && moves_ < goal;) {
            const int before = moves_;
            if (changed_.wait_for(hold, 100ms, [&] { return moves_ > before; })) {
                since = Clock::now();
                continue;
            }
            eZState state = eZS_Error;
            // The callbacks need lock_, so it isn't held while the list is asked. state begins as
            // an error, so a call that fails without setting it isn't taken for a stop.
            hold.unlock();
            list_.As<IZFile>()->FileStateGet(&state, nullptr);
            hold.lock();
            if (state == eZS_Stopped) return false;
            if (Clock::now() - since > kLongestCall) Fail("a list that stands");
        }
        return true;
    }
    void PlayOn(int pictures) {
        if (Plays(pictures)) return;
        std::lock_guard hold(lock_);
        Fail("a list that has stopped by itself");
    }

    // ---- What the client does ----

    HRESULT Set(const char16_t* name, const char16_t* value) { return list_.As<IZProps>()->PropsSet(name, value); }

    // Makes the list such. A start or a position leads to a place.
    void Call(const std::string& what, const Order& next, const std::function<HRESULT()>& call,
              std::optional<Place> target = {}) {
        {
            // The model must know the new order before the list does, because pictures of that
            // order may come while the call still runs. The lock is given back before the call, as
            // the callbacks take it.
            std::lock_guard hold(lock_);
            notes_.push_back({"> " + what});
            order_ = next;
            model_.Change(next, target);
        }
        HRESULT result;
        {
            Watch::Scope scope(watch, "an edit");
            result = call();
        }
        std::lock_guard hold(lock_);
        notes_.push_back({"<"});
        model_.CallIsBack();
        if (FAILED(result)) Fail("a call that fails");
    }
    void Begin() {
        Call("start", order_, [&] { return list_.As<IZFile>()->FilePlayStart(); }, order_.Begin(0));
    }

    void Edit() {
        // Changes are made to a copy, since the callbacks' side may read order_ at any time. Call
        // puts the copy in its place under the lock.
        Order next = order_;
        std::vector<Row>& rows = next.rows;
        const int count = static_cast<int>(rows.size()), index = chance_.Below(count), other = chance_.Below(count);
        const Row row = rows[size_t(index)];
        Entry& entry = *row.entry;
        const std::string which = std::to_string(index) + " " + entry.story;
        // The last row that isn't skipped must neither be removed nor skipped, or the list would
        // have nothing left to play.
        const bool isNeeded = !row.isSkipped && std::ranges::count(rows, false, &Row::isSkipped) == 1;
        auto insert = [&](const std::string& what, Entry added) {
            // Stored first, so that the row points to an address that stays. other is below count,
            // so the new row always comes before an existing one.
            Entry& kept = entries_.emplace_back(std::move(added));
            rows.insert(rows.begin() + other, {&kept});
            Call(what + " " + kept.story + " at " + std::to_string(other), next,
                 [&] { return Add(list_.Get(), kept, other); });
        };
        switch (chance_.Below(8)) {
            case 0:
                if (count < 8) insert("add", maker_.Make(false));
                break;
            case 1:    // breaks belong to the item, and not to its object
                if (count < 8 && entry.ads.empty())
                    insert("share", {.object = entry.item,
                                     .story = entry.story,
                                     .pictures = entry.pictures,
                                     .hasBreaks = entry.hasBreaks});
                break;
            case 2:
                if (count < 3 || isNeeded) break;
                // The follower is looked up while the row is still there, and behind the last row
                // it is the first. If it is skipped, Begin passes over it.
                next.behindRemoved[&entry] = rows[size_t((index + 1) % count)].entry;
                rows.erase(rows.begin() + index);
                Call("remove " + which, next, [&] { return list_->PlaylistRemove(entry.item.Get()); });
                // Only the item is given up. The entry stays in entries_, because places in the
                // model may still point to it.
                entry.item.Reset();
                break;
            case 3:
                rows.erase(rows.begin() + index);
                // After the erase, other may be equal to the size, which puts the row at the end.
                // From 1 to 3, A B C D becomes A C D B, and the call gets the offset 2.
                rows.insert(rows.begin() + other, row);
                Call("move " + which + " to " + std::to_string(other), next,
                     [&] { return list_->PlaylistReorder(index, other - index); });
                break;
            case 4:
                if (isNeeded) break;
                rows[size_t(index)].isSkipped = !row.isSkipped;
                Call((row.isSkipped ? "don't skip " : "skip ") + which, next,
                     [&] { return entry.item.As<IZProps>()->PropsSet(u"skip", row.isSkipped ? u"false" : u"true"); });
                break;
            case 5: {
                // With breaks inside, a time can't simply be worked out from a picture's index, so
                // only the beginning is aimed at.
                const int picture = entry.hasBreaks ? 0 : chance_.Below(static_cast<int>(entry.pictures.size()));
                if (row.isSkipped) break;
                // The time lies a quarter of a picture after its beginning, so that rounding
                // doesn't lead to the one before: picture 7 is asked for at 0.29, between 0.28 and
                // 0.32.
                Call(
                    "go to picture " + std::to_string(picture) + " of " + which, next,
                    [&] { return list_->PlaylistPosSet(index, (picture + 0.25) / kRate, 0); }, Place{&entry, picture});
                break;
            }
            case 6: {
                const auto time = chance_.Below(60) * 1ms;
                next.isPaused = true;
                Call("pause", next, [&] { return list_.As<IZFile>()->FilePlayPause(0); });
                std::this_thread::sleep_for(time);
                next.isPaused = false;
                // No target is given, as the list has to go on from where it was paused.
                Call("start", next, [&] { return list_.As<IZFile>()->FilePlayStart(); });
                break;
            }
            case 7: {
                const int pictures = chance_.Below(60);
                next.loops = false;
                Call("loop off", next, [&] { return Set(u"loop", u"false"); });
                // The result isn't used, because without the loop the list may rightly come to its
                // end here.
                Plays(pictures);
                next.loops = true;
                Call("loop on", next, [&] { return Set(u"loop", u"true"); });
                // Three pictures are one more than may still be on their way, so they show that
                // the list really goes on.
                if (!Plays(Model::kOnTheirWay + 1)) Begin();    // it has come to its end
            }
        }
    }

    const uint64_t seed_;
    Chance chance_;
    // Keeps a reference to chance_, which must therefore be declared before it. Entries and edits
    // draw from one sequence.
    EntryMaker maker_{chance_};
    const ComPtr<IZPlaylist> list_ = MakeList();
    std::deque<Entry> entries_;    // the removed ones too
    Order order_;                  // as the client has left it

    // Guards model_, notes_ and moves_, which both the callbacks and the client use, and order_,
    // which Fail reads. Only the client writes order_, so it may read it without the lock.
    std::mutex lock_;
    std::condition_variable changed_;
    Model model_;
    std::vector<Note> notes_;
    int moves_ = 0;    // pictures that were no repeats
    std::atomic<bool> isWell_{true};
};

}    // namespace

// Takes a seed, the seconds to run and the number of lists that play at once. Without them the
// seed is random, and four lists at a time play for 60 seconds.
int main(int argc, char** argv) {
    const uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const auto end = Clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 60);
    const int atOnce = argc > 3 ? std::atoi(argv[3]) : 4;
    // A break whose disk doesn't answer for that long is left out. Here it is only busy.
    std::ofstream(std::getenv("NOLVARET_SETTINGS"), std::ios::app) << "read_file.max_wait = 120000\n";
    MakeFilms();
    // Shared by the clients, so no two lists get the same seed. How many seeds were taken is also
    // the number of lists at the end.
    std::atomic<uint64_t> next{seed};
    std::vector<std::thread> clients;
    for (int i = 0; i < atOnce; ++i)
        clients.emplace_back([&] {
            while (Clock::now() < end) EditedList(next++).Run(60, end);
        });
    for (std::thread& client : clients) client.join();
    std::printf("%d lists from seed %llu on, %d pictures, %d findings\n", int(next - seed),
                static_cast<unsigned long long>(seed), pictures.load(), findings.load());
    return findings ? 1 : 0;
}
