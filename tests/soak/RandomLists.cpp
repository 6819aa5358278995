// Lists as chance makes them, against what they must show: every picture of every item once, in order.
#include <cstdio>
#include <future>
#include <optional>
#include <random>

#include "tests/playlist/ListTools.h"
#include "tests/soak/Chance.h"
#include "tests/soak/ShortFilms.h"

using namespace nolvaret;

namespace {

using Numbers = std::vector<int>;    // of the pictures that an item shows

class Lists {
public:
    Lists(TestList& list, uint64_t seed) : list_(list), chance_(seed) {}

    void Fill() {
        for (int i = 1 + chance_.Below(4); i > 0; --i) Add(list_.playlist.Get(), -1, 2);
        const bool changes = chance_.Once(2);
        if (!changes) return;
        story += " changes";
        list_.listener->onFrame = [this](const Record::Entry& frame) {
            if (frame.number >= 0 && ++calls_ < 1000 && items_.size() < 12 && chance_.Once(15))
                std::async(std::launch::async, [this] { ChangeWhatFollows(); }).get();
        };
    }
    Numbers All() const {
        Numbers all = before_;
        for (size_t i = item_; i < items_.size(); ++i)
            all.insert(all.end(), items_[i].begin() + (i == item_ ? frame_ : 0), items_[i].end());
        return all;
    }

    // Where the last position came, by frames shown.
    std::optional<size_t> JumpPlace() const { return before_.empty() ? std::nullopt : std::optional(before_.size()); }
    Chance& GetChance() { return chance_; }
    std::string story;

private:
    void Add(IZPlaylist* list, int index, int depth) {
        int32_t place = index;
        Numbers numbers = MakeItem(list, &place, depth);
        items_.insert(index < 0 ? items_.end() : items_.begin() + index, std::move(numbers));
    }

    Numbers MakeItem(IZPlaylist* list, int32_t* index, int depth) {
        const std::array<std::string, 3>& clips = ShortFilms();
        Numbers numbers;
        if (depth > 0 && chance_.Once(5)) {
            ComPtr<IZItem> item;
            story += " [";
            list->PlaylistAdd(nullptr, BStr(clips[0]), u"playlist", index, item.Put());
            for (int n = 0; n < kFrames; ++n) numbers.push_back(n);
            for (int i = chance_.Below(3); i > 0; --i) {
                const Numbers inner = MakeItem(item.As<IZPlaylist>().Get(), nullptr, depth - 1);
                numbers.insert(numbers.end(), inner.begin(), inner.end());
            }
            story += " ]";
            return numbers;
        }
        const int clip = chance_.Below(3);
        int first = 0, end = kFrames;
        if (chance_.Once(2)) first = chance_.Below(kFrames - 1);
        if (chance_.Once(2)) end = first + 1 + chance_.Below(kFrames - first);
        char params[100];
        std::snprintf(params, sizeof params, "in=%.2f out=%.2f", first / 25.0, end == kFrames ? 0.0 : end / 25.0);
        list->PlaylistAdd(nullptr, BStr(clips[clip]), BStr(params), index);
        story += " " + std::to_string(clip) + ":" + std::to_string(first) + "-" + std::to_string(end);
        for (int n = first; n < end; ++n) numbers.push_back(n);
        return numbers;
    }

    // While a picture of the current item is being shown.
    void ChangeWhatFollows() {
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
            list_.playlist->PlaylistReorder(from, to - from);
            Numbers moved = std::move(items_[from]);
            items_.erase(items_.begin() + from);
            items_.insert(items_.begin() + to, std::move(moved));
        }
    }

    void GoTo(int item) {
        before_.clear();
        for (auto& frame : list_.record.Frames())
            if (frame.number >= 0) before_.push_back(frame.number);
        item_ = static_cast<size_t>(item);
        frame_ = chance_.Below(static_cast<int>(items_[item_].size()));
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
        list.listener->onFrame = nullptr;
        const Numbers want = lists.All();
        std::vector<int> got;
        for (auto& frame : list.record.Frames())
            if (frame.number >= 0) got.push_back(frame.number);
        // The converter may still hold a picture of the item that was left.
        const auto jump = lists.JumpPlace();
        if (jump && *jump < got.size() && got != want && list.Get("active_frc") != "0")
            got.erase(got.begin() + static_cast<ptrdiff_t>(*jump));
        if (got == want) continue;
        ++bad;
        if (std::getenv("RUNS")) {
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
