// Lists as chance makes them, against what they must show: every picture of every item and break once, in order.
#include <cstdio>
#include <future>
#include <map>
#include <optional>
#include <random>

#include "tests/playlist/ListTools.h"
#include "tests/soak/Chance.h"
#include "tests/soak/ShortFilms.h"

using namespace nolvaret;

namespace {

using Numbers = std::vector<int>;    // of the pictures that an item shows

// A break in an item's middle begins at the play time of the picture that it follows, so play time is a picture ahead
// there. Such pictures have this added, and no position goes to them.
constexpr int kMark = 1000;

// Builds a random playlist through its interface and keeps beside it, in items_, the picture
// numbers that each top-level item must show. Each change made during play goes to both, so that
// All() can tell afterwards what should have come.
class Lists {
public:
    Lists(TestList& list, uint64_t seed) : list_(list), chance_(seed) {}

    void Fill() {
        for (int i = 1 + chance_.Below(4); i > 0; --i) Add(list_.playlist.Get(), -1, 2);
        const bool changes = chance_.Once(2);
        if (!changes) return;
        story += " changes";
        // The change runs on another thread while this call waits for it, so the picture at hand
        // stays the current one meanwhile. Positions may go back, so only the first 999 numbered
        // pictures can bring a change; otherwise a list could go on for very long.
        list_.listener->onFrame = [this](const Record::Entry& frame) {
            if (frame.number >= 0 && ++calls_ < 1000 && items_.size() < 12 && chance_.Once(15))
                std::async(std::launch::async, [this] { ChangeWhatFollows(); }).get();
        };
    }
    Numbers All() const {
        // What was shown before the last position stands first, then the rest of the item it went
        // to, then the items after that. Without a position before_ is empty and item_ and frame_
        // are 0, which gives the whole list.
        Numbers all = before_;
        for (size_t i = item_; i < items_.size(); ++i)
            all.insert(all.end(), items_[i].begin() + (i == item_ ? frame_ : 0), items_[i].end());
        // A remainder, since a mark can be there twice: a break may hold a nested list whose items
        // have breaks of their own. Both 1007 and 2007 become 7.
        for (int& number : all) number %= kMark;
        return all;
    }

    // Where the last position came, by frames shown.
    std::optional<size_t> JumpPlace() const { return before_.empty() ? std::nullopt : std::optional(before_.size()); }
    Chance& GetChance() { return chance_; }
    // What was done, in short: "1:7-12" is clip 1 from picture 7 up to but without 12, [ ] a
    // nested list, { } a break with its place, @ the item playing at a change, then + - ~ = for
    // add, remove, move and position.
    std::string story;

private:
    void Add(IZPlaylist* list, int index, int depth) {
        // The call gets a pointer to a copy, so the insertion below uses the index that was asked
        // for. A negative one appends in both places.
        int32_t place = index;
        Numbers numbers = MakeItem(list, &place, depth);
        items_.insert(index < 0 ? items_.end() : items_.begin() + index, std::move(numbers));
    }

    Numbers MakeItem(IZPlaylist* list, int32_t* index, int depth) {
        ComPtr<IZItem> item;
        auto add = [&](const std::string& path, const std::string& params) {
            list->PlaylistAdd(nullptr, BStr(path), BStr(params), index, item.Put());
            return item;
        };
        // MakePlayable calls add once for this item, so afterwards the item variable holds what
        // the breaks belong to. The numbers are never empty, which max needs.
        const Numbers numbers = MakePlayable(add, depth);
        const bool hasBreaksInside = std::ranges::max(numbers) >= kMark;
        // Only items without marks get breaks, as break times count along pictures whose play time
        // is not ahead. Breaks at the very start or end of inner items leave no marks, so a nested
        // list with just those still qualifies.
        return !hasBreaksInside && chance_.Once(3) ? AddBreaks(item.As<IZBreaks>(), numbers, depth) : numbers;
    }

    using Adder = std::function<ComPtr<IZItem>(const std::string& path, const std::string& params)>;
    Numbers MakePlayable(const Adder& add, int depth) {
        const std::array<std::string, 3>& clips = ShortFilms();
        Numbers numbers;
        // Each level passes on a smaller depth, which ends the nesting. A nested list shows the
        // whole of its own clip first, and then the items added to it.
        if (depth > 0 && chance_.Once(5)) {
            story += " [";
            const ComPtr<IZPlaylist> nested = add(clips[0], "playlist").As<IZPlaylist>();
            for (int n = 0; n < kFrames; ++n) numbers.push_back(n);
            for (int i = chance_.Below(3); i > 0; --i) {
                const Numbers inner = MakeItem(nested.Get(), nullptr, depth - 1);
                numbers.insert(numbers.end(), inner.begin(), inner.end());
            }
            story += " ]";
            return numbers;
        }
        const int clip = chance_.Below(3);
        int first = 0, end = kFrames;
        if (chance_.Once(2)) first = chance_.Below(kFrames - 1);
        // The end lies at least one past the first picture and at most at kFrames, so the range
        // holds a picture whatever is drawn.
        if (chance_.Once(2)) end = first + 1 + chance_.Below(kFrames - first);
        char params[100];
        // A picture lasts 0.04 s, so two decimals are exact: first 7 and end 12 give in=0.28
        // out=0.48, and pictures 7 to 11 are expected. An end at kFrames is passed as 0.
        std::snprintf(params, sizeof params, "in=%.2f out=%.2f", first / 25.0, end == kFrames ? 0.0 : end / 25.0);
        add(clips[clip], params);
        story += " " + std::to_string(clip) + ":" + std::to_string(first) + "-" + std::to_string(end);
        for (int n = first; n < end; ++n) numbers.push_back(n);
        return numbers;
    }

    // Often at the edges, and often several at one time.
    Numbers AddBreaks(const ComPtr<IZBreaks>& breaks, const Numbers& own, int depth) {
        const int count = static_cast<int>(own.size());
        std::map<int, Numbers> byPicture;
        for (int i = 1 + chance_.Below(4), at = 0; i > 0; --i) {
            // Without a new draw the place stays that of the break before, which puts several at
            // one time. Their pictures are appended in the order of adding.
            if (!chance_.Once(3)) at = chance_.Once(3) ? chance_.Below(2) * count : chance_.Below(count + 1);
            story += " {" + std::to_string(at);
            auto add = [&](const std::string& path, const std::string& params) {
                ComPtr<IZItem> item;
                breaks->BreaksAdd(at / 25.0, nullptr, BStr(path), BStr(params), item.Put());
                return item;
            };
            // A command shows no pictures, so nothing is added to what is expected.
            if (chance_.Once(4))
                breaks->BreaksCommandAdd(at / 25.0, u"mute", u"false", nullptr, nullptr);
            else
                for (int number : MakePlayable(add, depth)) byPicture[at].push_back(number);
            story += "}";
        }
        // With own pictures 0 1 2 3 and a break of 5 6, place 0 gives 5 6 0 1 2 3, place 4 gives 0
        // 1 2 3 5 6, and place 2 gives 0 1 1002 1005 1006 3. Only breaks in the middle are marked.
        Numbers all = byPicture[0];
        for (int at = 0; at < count; ++at) {
            const bool hasBreak = at > 0 && !byPicture[at].empty();
            all.push_back(own[at] + hasBreak * kMark);
            if (hasBreak)
                for (int number : byPicture[at]) all.push_back(number + kMark);
        }
        all.insert(all.end(), byPicture[count].begin(), byPicture[count].end());
        return all;
    }

    // While a picture of the current item is being shown.
    void ChangeWhatFollows() {
        // Apart from positions, changes touch only items after the current one, so what was shown
        // stays valid. With 4 items and next at 2, an insertion goes to 2, 3 or 4 and a removal to
        // 2 or 3.
        const int next = list_.Index() + 1, count = static_cast<int>(items_.size());
        story += " @" + std::to_string(next - 1);
        if (chance_.Once(3)) return GoTo(chance_.Below(count));
        if (chance_.Once(2) || next >= count) {
            const int index = next + chance_.Below(count - next + 1);
            story += "+" + std::to_string(index);
            Add(list_.playlist.Get(), index, 1);
        } else if (chance_.Once(2)) {
            const int index = next + chance_.Below(count - next);
            story += "-" + std::to_string(index);
            list_.playlist->PlaylistRemoveByIndex(index, 0);
            items_.erase(items_.begin() + index);
        } else {
            const int from = next + chance_.Below(count - next), to = next + chance_.Below(count - next);
            story += "~" + std::to_string(from) + ">" + std::to_string(to);
            // The call takes a distance, while the copy below takes the place after the removal:
            // moving 1 to 3 in A B C D is a distance of 2 and gives A C D B.
            list_.playlist->PlaylistReorder(from, to - from);
            Numbers moved = std::move(items_[from]);
            items_.erase(items_.begin() + from);
            items_.insert(items_.begin() + to, std::move(moved));
        }
    }

    void GoTo(int item) {
        const int frame = chance_.Below(static_cast<int>(items_[item].size()));
        if (items_[item][frame] >= kMark) return;
        // The record goes back to the start of play, so earlier positions are in it already and
        // before_ is built anew. This comes before the position is set, so that no picture from
        // the new place gets in.
        before_.clear();
        for (auto& shown : list_.record.Frames())
            if (shown.number >= 0) before_.push_back(shown.number);
        item_ = static_cast<size_t>(item);
        frame_ = frame;
        story += "=" + std::to_string(item) + "," + std::to_string(frame_);
        const HRESULT hr = list_.playlist->PlaylistPosSet(item, frame_ / 25.0, 0);
        if (FAILED(hr)) story += "!";
    }

    TestList& list_;
    Chance chance_;
    std::vector<Numbers> items_;
    // Shown before the last position, and where that is.
    Numbers before_;
    size_t item_ = 0;
    int frame_ = 0;
    int calls_ = 0;
};

}    // namespace

int main(int argc, char** argv) {
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const int rounds = argc > 2 ? std::atoi(argv[2]) : 100;
    int bad = 0;
    for (int round = 0; round < rounds; ++round, ++seed) {
        TestList list;
        Lists lists(list, seed);
        // Settings and list draw from the same chance, so a seed fixes both; one more draw
        // anywhere changes what follows for each seed.
        Chance& chance = lists.GetChance();
        std::string& story = lists.story;
        list.Set("loop", "false");
        list.Set("active_frc", chance.Once(2) ? "1" : "0");
        if (chance.Once(2)) list.Set("object::background", "");
        if (chance.Once(2)) {
            Z_VID_PROPS format{};
            format.eVideoFormat = eZVF_HD1080_25p;
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
            story = " convert";
        }
        lists.Fill();
        list.Start();
        list.record.WaitForEvent("EOL");
        // The listener points to lists, which is destroyed before list is.
        list.listener->onFrame = nullptr;
        const Numbers want = lists.All();
        std::vector<int> got;
        for (auto& frame : list.record.Frames())
            if (frame.number >= 0) got.push_back(frame.number);
        // The converter may still hold a picture of the item that was left.
        const auto jump = lists.JumpPlace();
        // One picture at most is forgiven, and only right after the last position: with 30 shown
        // before it, that is got[30]. The comparison below still judges the rest.
        if (jump && *jump < got.size() && got != want && list.Get("active_frc") != "0")
            got.erase(got.begin() + static_cast<ptrdiff_t>(*jump));
        if (got == want) continue;
        ++bad;
        if (std::getenv("RUNS")) {
            // Prints both rows as runs of rising numbers, what came above what was expected.
            // as_const gives both pointers the same type, which the braces need.
            for (const Numbers* row : {&std::as_const(got), &want}) {
                for (size_t i = 0, first = 0; i < row->size(); ++i)
                    if (i + 1 == row->size() || (*row)[i + 1] != (*row)[i] + 1) {
                        std::printf(" %d-%d", (*row)[first], (*row)[i]);
                        first = i + 1;
                    }
                std::puts("");
            }
        }
        if (std::getenv("STORY"))
            for (const std::string& entry : list.Story()) std::printf(" %s", entry.c_str());
        // Both ends are given because the lengths may differ. If one row is the beginning of the
        // other, the place is the length of the shorter one.
        const auto at = std::mismatch(got.begin(), got.end(), want.begin(), want.end());
        const auto place = at.first - got.begin();
        std::printf("seed %llu frc=%s:%s: %zu instead of %zu frames, other at %td\n",
                    static_cast<unsigned long long>(seed), list.Get("active_frc").c_str(), story.c_str(), got.size(),
                    want.size(), place);
        for (const std::vector<int>* row : {&std::as_const(got), &want}) {
            for (ptrdiff_t i = std::max<ptrdiff_t>(place - 4, 0); i < place + 8 && i < std::ssize(*row); ++i)
                std::printf(" %d", (*row)[i]);
            std::puts("");
        }
    }
    std::printf("%d lists, %d of them wrong\n", rounds, bad);
    return bad != 0;
}
