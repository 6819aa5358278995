// A list goes round without a clock, and every picture must come in its place: none lost, doubled or out of turn at a
// switch, a break, a command, or at the edges of a nested list.
#include <nolvaret/nolvaret.h>

#include <condition_variable>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;

namespace {

// A run of picture numbers with both ends included: {0, 4} is five pictures.
struct Pictures {
    int first, last;
};

// Compares the pictures with those of a pass.
class Count {
public:
    // Lays the runs out as one number for each place: {0, 4}, {10, 34} gives 30 places, and place
    // 5 holds 10. The pass must not be empty, because Take divides by its length.
    Count(std::vector<Pictures> pass, int wanted) : wanted_(wanted) {
        for (const Pictures& run : pass)
            for (int number = run.first; number <= run.last; ++number) pass_.push_back(number);
    }
    static HRESULT OnFrame(int64_t self, const char16_t*, IUnknown* frame) {
        reinterpret_cast<Count*>(self)->Take(QueryFor<IZFrame>(frame).Get());
        return S_OK;
    }
    // Returns the number of wrong pictures once enough have come. A wait ends at the last picture
    // or after 5 s, and if seen_ is the same as before it, the list stands. The 1 added there
    // makes the run fail even when no picture was wrong.
    int Wait() {
        std::unique_lock hold(lock_);
        for (int before = -1; seen_ < wanted_; changed_.wait_for(hold, std::chrono::seconds(5))) {
            if (std::exchange(before, seen_) != seen_) continue;
            std::printf("STANDS after %d pictures, process %d\n", seen_, getpid());
            std::fflush(stdout);
            if (std::getenv("SOAK_STAY")) pause();
            return wrong_ + 1;
        }
        return wrong_;
    }

private:
    // The place follows from the count alone, so one lost or doubled picture puts the following
    // ones out of place too. That is why the 21st wrong one ends the count.
    void Take(IZFrame* frame) {
        const int number = NumberOf(frame);
        std::lock_guard hold(lock_);
        const int place = seen_++ % static_cast<int>(pass_.size());
        if (number != pass_[place]) {
            std::printf("WRONG picture %d in place of %d, after %d\n", number, pass_[place], seen_ - 1);
            if (++wrong_ > 20) seen_ = wanted_;
        }
        if (seen_ % 10000 == 0) std::printf("%d\n", seen_), std::fflush(stdout);
        // Pictures go on coming until the list is closed, so the count may pass wanted_.
        if (seen_ >= wanted_) changed_.notify_all();
    }

    std::vector<int> pass_;
    const int wanted_;
    int seen_ = 0, wrong_ = 0;
    std::mutex lock_;
    std::condition_variable changed_;
};

// The end is exclusive, hence the 1 added: {10, 34} becomes 0.4 to 1.4 s at 25 pictures a second.
std::string Range(Pictures run) {
    return "in=" + std::to_string(run.first / 25.0) + " out=" + std::to_string((run.last + 1) / 25.0);
}

}    // namespace

int main(int argc, char** argv) {
    const int wanted = argc > 1 ? std::atoi(argv[1]) : 200'000;
    const std::string film = MakeClip({.name = "every_picture.mp4", .frames = 125, .width = 160, .height = 96});
    const std::string other = MakeClip({.name = "every_picture.mov",
                                        .frames = 125,
                                        .width = 160,
                                        .height = 96,
                                        .video = "-c:v mpeg2video -g 12 -bf 2 -b:v 1M",
                                        .sound = "-c:a pcm_s16le"});
    ComPtr<IZPlaylist> list, nested;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, nested.PutVoid());
    // A picture put in to keep time or to fill a gap has no place in the pass and would count as
    // wrong.
    for (auto [name, value] : {std::pair(u"object::background", u""),
                               {u"active_frc", u"0"},
                               {u"rate_control", u"0"},
                               {u"object::on_frame.sync", u"true"}})
        list.As<IZProps>()->PropsSet(name, value);

    auto add = [](IZPlaylist* to, const std::string& path, Pictures run) {
        ComPtr<IZItem> item;
        to->PlaylistAdd(nullptr, BStr(path), BStr(Range(run)), nullptr, item.Put());
        return item;
    };
    add(list.Get(), film, {0, 4});
    add(list.Get(), other, {10, 34});
    add(nested.Get(), other, {40, 49});
    add(nested.Get(), film, {60, 61});
    list->PlaylistAdd(nested.Get(), nullptr);
    const ComPtr<IZItem> interrupted = add(list.Get(), film, {70, 94});
    // The picture at 0.2 s is 70 + 5 = 75. The pass below expects it before the break, and 76
    // after it.
    interrupted.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(other), BStr(Range({100, 104})), nullptr);
    list->PlaylistCommandAdd(u"mark");
    add(list.Get(), film, {110, 124});

    // 87 pictures make a pass, so picture 87 must be number 0 again. No number occurs in two runs,
    // so a wrong one tells where it belongs. The mark has no picture and no place here.
    Count count({{0, 4}, {10, 34}, {40, 49}, {60, 61}, {70, 75}, {100, 104}, {76, 94}, {110, 124}}, wanted);
    list.As<IZObject>()->ObjectCallbackSetFunc(nullptr, Count::OnFrame, reinterpret_cast<int64_t>(&count));
    if (FAILED(list.As<IZFile>()->FilePlayStart())) return std::puts("no start"), 1;
    const int wrong = count.Wait();
    // The callback holds the address of count, which goes before the list does. So the list is
    // closed and the callback taken away while count still lives.
    list.As<IZObject>()->ObjectClose();
    list.As<IZObject>()->ObjectCallbackSetFunc(nullptr, nullptr);
    std::printf("%d pictures, %d wrong\n", wanted, wrong);
    return wrong ? 1 : 0;
}
