// A playing list that is paused, stepped, stopped, turned round and trimmed at random: its pictures must still follow
// one another as its items have them. random_control [SEED [ROUNDS [ACTIONS]]], with one letter for each action: p
// pause or step, t pause for some time, s stop, r turn round, i in and out points; n: with nested lists.
#include <chrono>
#include <cstdio>
#include <future>
#include <random>
#include <thread>

#include "tests/playlist/ListTools.h"
#include "tests/soak/Chance.h"
#include "tests/soak/ShortFilms.h"

using namespace nolvaret;

namespace {

// Builds a random list from a seed, plays it and holds the picture numbers against a model of
// where the list may be. Run starts the list, starts it again when it has stopped and watches that
// pictures keep coming. The judging is done in OnFrame, which after some pictures lets Act change
// the model and the list on another thread, and waits for that. So model_ has no lock of its own,
// while the story, which both sides write, has one. A round ends with a fault or once its actions
// are done.
constexpr int kActions = 12;

// Where the list may be, and what it may show next.
struct Item {
    ComPtr<IZItem> item;
    int first, end;
    bool isList;
    // A nested list holds two clips with the same numbers in both, so its frame kFrames + 3 is
    // number 3 again.
    int Number(int frame) const { return isList ? frame % kFrames : frame; }
};

struct Place {
    int item, frame;
    bool back;
    int late;    // pictures that may still come in the old direction
    bool operator==(const Place&) const = default;
};

// A number alone may fit several places, so places holds those that agree with the pictures so
// far, and Show moves them on with the next one.
struct Model {
    std::vector<Item> items;
    bool back = false, repeats = false;
    std::vector<Place> places;    // none: nothing was shown yet

    int Begin(int item) const { return back ? items[item].end - 1 : items[item].first; }
    Place Next(Place place, bool goesBack) const {
        place.back = goesBack;
        place.frame += goesBack ? -1 : 1;
        const Item& item = items[place.item];
        if (place.frame >= item.first && place.frame < item.end) return place;
        const int count = static_cast<int>(items.size());
        // Adding count keeps the remainder from being negative: back from item 0 of 3 is (0 - 1 +
        // 3) % 3 = 2. It goes round even if the list doesn't loop, because Run starts that one
        // again at its end.
        place.item = (place.item + (goesBack ? -1 : 1) + count) % count;
        place.frame = goesBack ? items[place.item].end - 1 : items[place.item].first;
        return place;
    }
    // False when that can't follow.
    bool Show(int number) {
        std::vector<Place> next;
        // Keeps the places that show this number, and equal ones once, so that they don't pile up
        // from picture to picture.
        auto add = [&](const Place& place) {
            if (items[place.item].Number(place.frame) == number &&
                std::find(next.begin(), next.end(), place) == next.end())
                next.push_back(place);
        };
        if (places.empty()) add({0, Begin(0), back, 0});
        for (Place place : places) {
            // Allowed from the first pause, stop or turn on, as nothing clears repeats again.
            if (repeats) add(place);
            if (place.late == 0) {
                add(Next(place, back));
                continue;
            }
            // Both directions are possible while late lasts. Turned back at 10 with late 3, the
            // pictures 11, 12 and 13 still pass, but then 12 must follow, or 13 once more.
            --place.late;
            add(Next(place, false));
            add(Next(place, true));
        }
        if (next.empty()) return false;
        places = std::move(next);
        return true;
    }
    // A picture that is on its way out when the list is stopped isn't shown.
    void MaySkip() {
        // count is taken first, since push_back makes places longer. Going forward, 10 becomes 10
        // and 11, so that 12 may come next as well as 11.
        for (size_t i = 0, count = places.size(); i < count; ++i) places.push_back(Next(places[i], back));
    }
    std::string Expected() const {
        std::string text;
        for (const Place& place : places) {
            const Place next = Next(place, back);
            text += " " + std::to_string(items[next.item].Number(next.frame));
        }
        return text;
    }
};

class Round {
public:
    Round(uint64_t seed, std::string actions) : chance_(seed), actions_(std::move(actions)) {}

    std::string Story() {
        std::lock_guard hold(storyLock_);
        return story_;
    }
    std::string fault;

    bool Run() {
        Fill();
        // A generator for this thread alone, because the frames' side draws from chance_ as soon
        // as the list plays.
        Chance pauses = chance_.Another();    // between a stop and the next start
        int starts = 0;
        list.listener->onFrame = [this](const Record::Entry& frame) { OnFrame(frame); };
        list.Start();
        auto moved = std::chrono::steady_clock::now();
        for (int seen = 0; !over_;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // acting_ keeps this thread from starting the list while Act is still at work on it,
            // for example just after its stop.
            if (list.State() == eZS_Stopped && !acting_ && !over_) {
                if (pauses.Once(2)) std::this_thread::sleep_for(std::chrono::milliseconds(pauses.Below(20)));
                if (++starts < 50) Tell(" start");
                list.Start();
            }
            const auto now = std::chrono::steady_clock::now();
            // shown_ also counts frames that aren't judged, so a list stands still only if no
            // frame at all comes for five seconds.
            if (const int all = shown_; all != seen) seen = all, moved = now;
            if (now - moved < std::chrono::seconds(5)) continue;
            fault = "stands still";
            if (std::getenv("SOAK_STAY")) {
                std::fprintf(stderr, "HANG%s\n", Story().c_str());
                pause();
            }
            break;
        }
        // fault is read after this, and the members declared behind list are destroyed before it,
        // so the callback must have ended here.
        list.Close();    // no frame comes after that
        return fault.empty();
    }
    TestList list;

private:
    void Fill() {
        const bool loops = chance_.Once(2);
        list.Set("loop", loops ? "true" : "false");
        converts_ = chance_.Once(2);
        list.Set("active_frc", converts_ ? "1" : "0");
        if (chance_.Once(2)) list.Set("object::background", "");
        Tell(std::string(loops ? " loop" : "") + (converts_ ? " frc" : ""));
        for (int i = 1 + chance_.Below(4); i > 0; --i) Add();
    }

    void Add() {
        const std::array<std::string, 3>& clips = ShortFilms();
        const int clip = chance_.Below(3);
        // Without n among the actions nothing is drawn here, so the same seed then makes another
        // list.
        Item item{nullptr, 0, kFrames, Allowed('n') && chance_.Once(4)};
        if (item.isList) {
            item.item = list.Add(clips[clip], "playlist");
            item.item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clips[chance_.Below(3)]));
            item.end = 2 * kFrames;
        } else {
            item.first = chance_.Below(kFrames - 5);
            // At least five pictures, and not beyond the clip: the largest draw is kFrames - first
            // - 5, which makes the end just kFrames.
            item.end = item.first + 5 + chance_.Below(kFrames - item.first - 4);
            char params[100];
            // A picture lasts 0.04 s, so two decimals are exact: picture 7 begins at 0.28.
            std::snprintf(params, sizeof params, "in=%.2f out=%.2f", item.first / 25.0, item.end / 25.0);
            item.item = list.Add(clips[clip], params);
        }
        Tell(" " + std::to_string(clip) + (item.isList ? "[" : ":") + std::to_string(item.first) + "-" +
             std::to_string(item.end));
        model_.items.push_back(item);
    }

    void OnFrame(const Record::Entry& frame) {
        if (over_) return;
        ++shown_;
        if (frame.number < 0) return;
        const std::string expected = model_.Expected();    // as it was before
        if (!model_.Show(frame.number)) {
            fault = std::to_string(frame.number) + " instead of" + expected;
            over_ = true;
            return;
        }
        last_ = frame.number;
        // The first action comes with the fifth judged picture, the others after 1 to 20 more. The
        // round ends when a thirteenth would be due, so the pictures behind the last action are
        // judged too.
        if (--wait_ > 0) return;
        wait_ = 1 + chance_.Below(20);
        if (++done_ > kActions) {
            over_ = true;
            return;
        }
        acting_ = true;
        std::async(std::launch::async, [this] { Act(); }).get();
        acting_ = false;
    }

    void Tell(const std::string& text) {
        std::lock_guard hold(storyLock_);
        story_ += text;
    }
    bool Allowed(char action) const { return actions_.find(action) != std::string::npos; }

    void Act() {
        // There is at least one place here, as Show has just found one.
        Tell(" @" + std::to_string(model_.places[0].item) + "," + std::to_string(last_));
        if (list.State() == eZS_Paused && chance_.Once(2)) {
            Tell(" start");
            list.Start();
            return;
        }
        switch (actions_[chance_.Below(static_cast<int>(actions_.size()))]) {
            case 'p':    // a second one steps
                Tell(" pause");
                model_.repeats = true;
                list.file->FilePlayPause(0);
                break;
            case 't':
                Tell(" pause 0.2");
                model_.repeats = true;
                list.file->FilePlayPause(0.2);
                break;
            case 's':
                Tell(" stop");
                model_.repeats = true;
                if (converts_) model_.MaySkip();
                list.file->FilePlayStop(0);
                break;
            case 'r':
                model_.back = !model_.back;
                Tell(model_.back ? " back" : " forward");
                model_.repeats = true;
                // Without the converter the next picture must already go the new way, or be a
                // repeat.
                for (Place& place : model_.places) place.late = converts_ ? 3 : 0;
                list.file->FileRateSet(model_.back ? -1 : 1);
                break;
            case 'i':
                Trim();
                break;
            // An n comes here: it only permits nested lists, so this turn passes with nothing
            // done.
            default:
                break;
        }
    }

    // Around the picture that is being shown. With the converter's thread the next one has left its item already.
    void Trim() {
        const Place& at = model_.places[0];
        Item& item = model_.items[at.item];
        // left counts the pictures that this item still has in the direction of play: at 17 going
        // forward with end 20 it is 2.
        const int ahead = converts_ ? 1 : 0, left = model_.back ? at.frame - item.first : item.end - 1 - at.frame;
        const bool endIsDecided = left <= ahead;
        if (item.isList || endIsDecided || model_.places.size() > 1) return;
        // Going back with the converter, first is at most frame - 1, and end is at least frame + 2
        // before it is cut to the clip. So the picture that comes next stays inside the new range
        // either way.
        item.first = chance_.Below(at.frame + 1 - (model_.back ? ahead : 0));
        item.end = at.frame + 2 + chance_.Below(kFrames - at.frame);
        item.end = std::min(item.end, kFrames);
        Tell(" trim " + std::to_string(item.first) + "-" + std::to_string(item.end));
        item.item->FileInOutSet(item.first / 25.0, item.end / 25.0);
    }

    std::mutex storyLock_;
    std::string story_;
    Chance chance_;
    const std::string actions_;
    Model model_;
    bool converts_ = false;
    int wait_ = 5, done_ = 0, last_ = 0;
    std::atomic<int> shown_ = 0;
    std::atomic<bool> over_ = false, acting_ = false;
};

}    // namespace

int main(int argc, char** argv) {
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const int rounds = argc > 2 ? std::atoi(argv[2]) : 100;
    const std::string actions = argc > 3 ? argv[3] : "ptsrni";
    int bad = 0;
    // Each round has its own seed, which is printed with a fault. That seed with one round and the
    // same actions makes the same random choices again.
    for (int number = 0; number < rounds; ++number, ++seed) {
        Round round(seed, actions);
        if (round.Run()) continue;
        ++bad;
        std::printf("seed %llu:%s: %s\n", static_cast<unsigned long long>(seed), round.Story().c_str(),
                    round.fault.c_str());
        std::fflush(stdout);
    }
    std::printf("%d lists, %d of them wrong\n", rounds, bad);
    return bad != 0;
}
