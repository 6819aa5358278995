// Several lists in one process that hang on each other: they play each other by name or as objects, clients read their
// frames, and plug-ins, sinks and callbacks close, replace and release any of them from inside their calls. What must
// hold: no call hangs, and nothing is left behind.
#include <nolvaret/nolvaret.h>

#include <functional>
#include <memory>

#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;

namespace {

// Runs rounds in which client threads pick random actions on a few lists, while listeners, sinks
// and plug-ins do the same from inside the calls they get. All go through DoSomething, which takes
// a list from the shared Company and runs one entry of kActions on it. Each actor holds the
// Company, which holds the lists that hold the actors; End has to break this ring. A round passes
// only if the Company is gone afterwards, which the weak pointer present shows.
constexpr int kThreads = 3, kLists = 3;

Watch watch;
std::string clip;

// What all clients of a round share.
class Company {
public:
    explicit Company(uint64_t seed) : seed(seed) {
        // These lists get no listener yet, since present can't lead to a company that is still
        // being built. main replaces them once it can.
        for (int i = 0; i < kLists; ++i) Replace(i);
        CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, shared.PutVoid());
        shared->PlaylistAdd(nullptr, BStr(clip), u"out=0.3");
        shared->PlaylistAdd(nullptr, u"blue", u"duration=0.2");
    }
    // Gives a reference of its own, so that the list lives on for the caller even if another
    // thread replaces it at once. Null after End.
    ComPtr<IZPlaylist> Get(int index) {
        std::lock_guard hold(lock_);
        return lists_[index];
    }
    void Replace(int index);
    void End() {
        // Comes first: from now on actors begin nothing new, and Replace puts no new list in.
        ended = true;
        for (int i = 0; i < kLists; ++i) {
            ComPtr<IZPlaylist> list = Get(i);
            // Plug-ins and listeners hold the company, so the lists must let go of them or neither
            // side would ever be freed.
            list.As<IZPlugins>()->PluginsRemove(nullptr);
            list.As<IZObject>()->ObjectCallbackSet(nullptr);
        }
        for (int i = 0; i < kLists; ++i) Get(i).As<IZObject>()->ObjectClose();
        // The lists are moved out under the lock but released without it: a release can call back
        // into an actor, and one that called Get would wait for a lock its own thread holds.
        std::vector<ComPtr<IZPlaylist>> last;
        {
            std::lock_guard hold(lock_);
            for (auto& list : lists_) last.push_back(std::move(list));
        }
        last.clear();
        shared.As<IZObject>()->ObjectClose();
        shared.Reset();
    }

    // Fixed for the round; actors add their own number to it.
    const uint64_t seed;
    ComPtr<IZPlaylist> shared;    // played by several lists
    std::atomic<bool> ended{false};
    std::atomic<int> frames{0};

private:
    std::mutex lock_;
    ComPtr<IZPlaylist> lists_[kLists];
};

// The list is a plain pointer, kept alive by DoSomething for as long as the action runs.
struct Action {
    const char* name;
    std::function<void(Company&, int, IZPlaylist*, Chance&)> run;
};
// Declared ahead because actors call it and its actions create actors.
void DoSomething(Company& company, Chance& dice);

// Does something itself now and then, from inside the calls that it gets.
class Actor {
public:
    explicit Actor(std::shared_ptr<Company> company, uint64_t seed) : company_(std::move(company)), dice_(seed) {}
    void Act(int times) {
        // Never waits: if another thread is inside this actor, the call does nothing. Waiting
        // could hang, as that thread may itself wait for the list that calls here. On the same
        // thread the lock can be taken again, so actions can nest.
        std::unique_lock hold(lock_, std::try_to_lock);
        if (hold && !company_->ended && dice_.Once(times)) DoSomething(*company_, dice_);
    }
    // 0 also means that another thread was busy here, so callers should let 0 do nothing.
    int Below(int count) {
        std::unique_lock hold(lock_, std::try_to_lock);
        return hold ? dice_.Below(count) : 0;
    }

private:
    std::shared_ptr<Company> company_;
    std::recursive_mutex lock_;
    // Used only with the lock held, as several threads can call one actor.
    Chance dice_;
};

// Weak, so that it doesn't keep the company alive itself. Actions take a shared pointer from it
// for new actors, and main sees by it whether the round left something behind.
std::weak_ptr<Company> present;
// Counts through all rounds, and so gives each actor a seed and each list a name that no other
// has.
std::atomic<uint64_t> actors{0};

class RandomListener final : public ClientObject<IZCallback> {
public:
    RandomListener(std::shared_ptr<Company> company, uint64_t seed) : actor_(std::move(company), seed) {}
    HRESULT OnEvent(int64_t, const char16_t*, const char16_t*, const char16_t*, IUnknown*) override {
        // Frames come far more often than events, so they lead to an action less often: one in 100
        // against one in 30.
        return actor_.Act(30), S_OK;
    }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override { return actor_.Act(100), S_OK; }

private:
    Actor actor_;
};

class RandomSink final : public EventSink {
public:
    RandomSink(std::shared_ptr<Company> company, uint64_t seed) : actor_(std::move(company), seed) {}
    void OnEvent(std::string_view, std::string_view, std::string_view, IUnknown*) override { actor_.Act(30); }
    void OnFrame(std::string_view, IUnknown*) override { actor_.Act(100); }

private:
    Actor actor_;
};

// Drops, replaces or changes frames, and leaves.
class RandomPlugin final : public Plugin {
public:
    RandomPlugin(std::shared_ptr<Company> company, uint64_t seed)
        : Plugin(FramesAndEvents), actor_(std::move(company), seed) {}
    HRESULT OnMediaReceive(int64_t, IUnknown* sender, IUnknown* frame, IUnknown** newFrame) override {
        actor_.Act(100);
        // Of 40 throws one drops the frame, one takes the plug-in out of the list that is calling
        // it, and three put a clone in place of the frame. 0 and the rest let it pass.
        switch (actor_.Below(40)) {
            case 1:
                return S_FALSE;
            case 2:
                if (auto plugins = QueryFor<IZPlugins>(sender)) plugins->PluginsRemove(static_cast<IZPlugin*>(this));
                return S_OK;
            case 3:
            case 4:
            case 5: {
                ComPtr<IZFrame> clone;
                // The clone is made only if the sender takes a new frame; Detach hands its
                // reference over to the sender.
                if (auto shown = QueryFor<IZFrame>(frame); shown && newFrame)
                    if (shown->FrameClone(clone.Put(), eZFC_Full, {}) == S_OK) *newFrame = clone.Detach();
                return S_OK;
            }
        }
        return S_OK;
    }
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return actor_.Act(30), S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return actor_.Act(30), S_OK; }
    HRESULT OnEvent(std::string_view, std::string_view, std::string_view, IUnknown*) override {
        return actor_.Act(100), S_OK;
    }

private:
    Actor actor_;
};

std::string Address(IZPlaylist* list) {
    BStr name;
    QueryFor<IZObject>(list)->ObjectNameGet(name.Put());
    return "nolvaret://" + name.Utf8();
}

void Set(IZPlaylist* list, const char* name, const char* value) {
    QueryFor<IZProps>(list)->PropsSet(BStr(name), BStr(value));
}

// A value that stands twice comes twice as often: output.enabled is set to true in two of three
// throws, so that lists mostly keep playing.
const std::pair<const char*, std::vector<const char*>> kOptions[] = {
    {"loop", {"true", "false"}},
    {"active_frc", {"0", "1"}},
    {"rate_control", {"0", "0", "1", "2", "3", "4"}},
    {"object::background", {"", "red", "colorbars-pal"}},
    {"object::on_frame.sync", {"true", "false"}},
    {"object::on_event.sync", {"true", "false"}},
    {"object::external_access", {"true", "true", "false"}},
    {"output.enabled", {"true", "true", "false"}},
};

// Each entry is equally likely. FilePlayStart stands here three times, so that lists play more
// often than they are paused or stopped.
const Action kActions[] = {
    {"add a clip",
     [](Company&, int, IZPlaylist* list, Chance& d) {
         const char* const params[] = {"", "out=0.4", "in=0.2 out=0.6", "playlist"};
         int32_t count = 0;
         list->PlaylistGetCount(&count, nullptr);
         // Keeps lists short. Other threads can add between the count and this line, so it is no
         // strict limit.
         if (count < 8) list->PlaylistAdd(nullptr, BStr(clip), BStr(d.Any(params)));
     }},
    {"add another list by name",
     [](Company& all, int index, IZPlaylist* list, Chance& d) {
         const char* const params[] = {"", "rate_control=1", "duration=0.4", "duration=0.4 rate_control=1"};
         if (index == kLists - 1) return;    // lists that own each other in a ring would never end by themselves
         // Only lists with a higher index: 0 can play 1 or 2, 1 can play 2, and 2 returned above.
         // So no ring can form.
         ComPtr<IZPlaylist> other = all.Get(index + 1 + d.Below(kLists - 1 - index));
         int32_t count = 0;
         list->PlaylistGetCount(&count, nullptr);
         if (count < 8) list->PlaylistAdd(nullptr, BStr(Address(other.Get())), BStr(d.Any(params)));
     }},
    {"add the shared list",
     [](Company& all, int, IZPlaylist* list, Chance&) {
         int32_t count = 0;
         list->PlaylistGetCount(&count, nullptr);
         // Given as an object, not by name, and the same one to every list, so several of them can
         // play it at once.
         if (count < 8) list->PlaylistAdd(all.shared.Get(), nullptr);
     }},
    {"PlaylistRemoveByIndex",
     [](Company&, int, IZPlaylist* list, Chance& d) { list->PlaylistRemoveByIndex(d.Below(6) - 1, d.Below(2)); }},
    {"PlaylistPosSet",
     [](Company&, int, IZPlaylist* list, Chance& d) { list->PlaylistPosSet(d.Below(8) - 1, d.Below(10) / 10.0, 0); }},
    {"FilePlayStart", [](Company&, int, IZPlaylist* list, Chance&) { QueryFor<IZFile>(list)->FilePlayStart(); }},
    {"FilePlayStart", [](Company&, int, IZPlaylist* list, Chance&) { QueryFor<IZFile>(list)->FilePlayStart(); }},
    {"FilePlayStart", [](Company&, int, IZPlaylist* list, Chance&) { QueryFor<IZFile>(list)->FilePlayStart(); }},
    {"FilePlayPause", [](Company&, int, IZPlaylist* list, Chance&) { QueryFor<IZFile>(list)->FilePlayPause(0); }},
    {"FilePlayStop", [](Company&, int, IZPlaylist* list, Chance&) { QueryFor<IZFile>(list)->FilePlayStop(0); }},
    {"shared FilePlayStop",
     [](Company& all, int, IZPlaylist*, Chance& d) {
         auto file = all.shared.As<IZFile>();
         // Starts it again in half the cases, or it would soon stand still for good.
         d.Once(2) ? file->FilePlayStop(0) : file->FilePlayStart();
     }},
    {"ObjectClose",
     [](Company&, int, IZPlaylist* list, Chance& d) {
         // The closed list stays in its place, so that later actions also meet closed lists.
         if (d.Once(3)) QueryFor<IZObject>(list)->ObjectClose();
     }},
    {"shared ObjectClose",
     [](Company& all, int, IZPlaylist*, Chance& d) {
         if (d.Once(5)) all.shared.As<IZObject>()->ObjectClose();
     }},
    {"the last Release",
     [](Company& all, int index, IZPlaylist*, Chance& d) {
         // The old list outlives this call, because DoSomething still holds it. If nobody else
         // does, it goes when DoSomething returns, on whichever thread that is, even inside a
         // callback.
         if (d.Once(5)) all.Replace(index);
     }},
    {"PluginsAdd",
     [](Company& all, int, IZPlaylist* list, Chance& d) {
         auto plugins = QueryFor<IZPlugins>(list);
         if (d.Once(4)) {
             plugins->PluginsRemove(nullptr);
         } else if (auto company = present.lock(); company) {
             // The plug-in needs a shared pointer, and all is only a reference. Attach takes over
             // the reference that the new object starts with.
             auto plugin = ComPtr<RandomPlugin>::Attach(new RandomPlugin(company, all.seed + ++actors));
             plugins->PluginsAdd(plugin.Get());
         }
     }},
    {"Advise",
     [](Company& all, int, IZPlaylist* list, Chance& d) {
         ComPtr<IConnectionPoint> point;
         QueryFor<IConnectionPointContainer>(list)->FindConnectionPoint(IID_IZEvents, point.Put());
         auto company = present.lock();
         if (!point || !company) return;
         uint32_t cookie = 0;
         auto sink = ComPtr<RandomSink>::Attach(new RandomSink(company, all.seed + ++actors));
         point->Advise(sink.Get(), &cookie);
         // Gives events time to reach the sink before it may be taken off.
         std::this_thread::sleep_for(std::chrono::milliseconds(d.Below(100)));
         // Half of the sinks stay. Each holds the company, so the round ends well only if their
         // list lets go of them when it is closed or released.
         if (d.Once(2)) point->Unadvise(cookie);
     }},
    {"SourceFrameGetEx",
     [](Company& all, int, IZPlaylist* list, Chance& d) {
         int64_t reader = 0;
         auto source = QueryFor<IZSource>(list);
         source->SourceFrameGetEx(&reader, 0, nullptr, d.Below(2));
         // Up to 19 frames, fewer once the round ends, so that a reader inside a callback doesn't
         // hold up End.
         for (int i = d.Below(20); i > 0 && !all.ended; --i) {
             ComPtr<IZFrame> frame;
             if (source->SourceFrameGetEx(&reader, 500'000, frame.Put(), 0) == S_OK) ++all.frames;
         }
         // One reader in four is left behind without being removed, as a careless client would do.
         if (!d.Once(4)) source->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Remove);
     }},
    {"PropsSet",
     [](Company&, int, IZPlaylist* list, Chance& d) {
         auto& [name, values] = d.Any(kOptions);
         Set(list, name, d.Any(values));
     }},
};

void DoSomething(Company& company, Chance& dice) {
    const Action& action = dice.Any(kActions);
    Watch::Scope call(watch, action.name);
    const int index = dice.Below(kLists);
    ComPtr<IZPlaylist> list = company.Get(index);
    // The place is empty once End has taken the lists out.
    if (list) action.run(company, index, list.Get(), dice);
}

void Company::Replace(int index) {
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    // A name of its own: one that is used again could lead back to a list that this one plays in.
    list.As<IZObject>()->ObjectNameSet(BStr("list " + std::to_string(++actors)));
    list->PlaylistAdd(nullptr, BStr(clip), u"out=0.5");
    // Empty while the first company is being built; such a list gets no listener.
    if (auto company = present.lock()) {
        auto listener = ComPtr<RandomListener>::Attach(new RandomListener(company, seed + ++actors));
        list.As<IZObject>()->ObjectCallbackSet(listener.Get());
    }
    std::lock_guard hold(lock_);    // the one before goes with the lock free
    // After End the new list isn't stored and goes on return. In either case what list holds is
    // released after the lock, as it was declared before hold and so is destroyed later.
    if (!ended) std::swap(list, lists_[index]);
}

}    // namespace

int main(int argc, char** argv) {
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const auto end = Clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 60);
    clip = MakeClip({.frames = 50});
    int rounds = 0, frames = 0;
    for (; Clock::now() < end; ++rounds, ++seed) {
        std::printf("seed %llu\n", static_cast<unsigned long long>(seed));
        std::fflush(stdout);
        auto company = std::make_shared<Company>(seed);
        // Set before the lists are replaced, so that the new ones get listeners.
        present = company;
        for (int i = 0; i < kLists; ++i) company->Replace(i);
        std::vector<std::thread> clients;
        for (int i = 0; i < kThreads; ++i)
            clients.emplace_back([&, i] {
                // Threads get neighbouring seeds and rounds lie 31 apart, so no two clients share
                // one.
                Chance dice(seed * 31 + static_cast<uint64_t>(i));
                for (int calls = 0; calls < 150; ++calls) {
                    DoSomething(*company, dice);
                    if (dice.Once(3)) std::this_thread::sleep_for(std::chrono::milliseconds(dice.Below(20)));
                }
            });
        // All clients must be done before End; only actors can still be at work then.
        for (std::thread& client : clients) client.join();
        {
            Watch::Scope call(watch, "the end");
            company->End();
        }
        frames += company->frames;
        // Gives up the last reference of main, so that only actors that were left behind can keep
        // the company alive.
        company.reset();
        if (!EndsClean([] { return present.expired(); })) return 1;
    }
    std::printf("%d rounds, %d frames read\n", rounds, frames);
    return 0;
}
