// Players for tests: one that only receives, and one with a packer of its own.
#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "packer/IZPackerImpl.h"
#include "platform/com/Object.h"
#include "proptree/PropertyTree.h"
#include "tests/packer/TestFrame.h"

namespace nolvaret {

// What receivers were told, in order, as short texts: "frame 1", "eos 0", "flush 0". Copies share it, since a receiver
// may still be in its call when a test is over.
class Journal {
public:
    void Add(std::string line) {
        std::lock_guard hold(state_->lock);
        state_->lines.push_back(std::move(line));
        state_->changed.notify_all();
    }
    // Empties the list in the same locked step, so a line added meanwhile lands in this result or
    // the next.
    std::vector<std::string> Take() {
        std::lock_guard hold(state_->lock);
        return std::exchange(state_->lines, {});
    }
    // Counts the lines since the last Take and leaves them in place. There is no time limit: a
    // line that doesn't come hangs the test.
    void WaitFor(size_t lines) {
        std::unique_lock hold(state_->lock);
        state_->changed.wait(hold, [&] { return state_->lines.size() >= lines; });
    }

private:
    struct State {
        std::mutex lock;
        std::condition_variable changed;
        std::vector<std::string> lines;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

class TestReceiver final : public ComObject<TestReceiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;
    explicit TestReceiver(Journal journal, std::string name = {})
        : journal_(std::move(journal)), name_(std::move(name)) {}

    // The time is read before onFrame runs and the line is written after it, so whatever the hook
    // causes stands earlier in the journal than the frame itself.
    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown* sender, IZFFrame_I* frame) override {
        Z_TIME time;
        frame->FrameTimeGet(&time);
        if (HRESULT hr = onFrame ? onFrame(sender, frame) : S_OK; hr != S_OK) return hr;
        journal_.Add(name_ + "frame " + std::to_string(time.eFFlags));
        return S_OK;
    }
    // Writes the line even when endAnswer refuses the end, so repeated offers can be counted.
    HRESULT ReceiverPutEOS_I(const char16_t*, IUnknown*, uint32_t flags) override {
        journal_.Add(name_ + "eos " + std::to_string(flags));
        return endAnswer;
    }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t flags) override {
        if (onFlush) onFlush();
        journal_.Add(name_ + "flush " + std::to_string(flags));
        return S_OK;
    }

    std::function<HRESULT(IUnknown* sender, IZFFrame_I* frame)> onFrame;    // anything but S_OK goes back unwritten
    std::function<void()> onFlush;
    // Atomic because a test changes it while another thread may be offering the end.
    std::atomic<HRESULT> endAnswer{S_OK};

private:
    Journal journal_;
    std::string name_;
};

class TestPlayer final : public ComObject<TestPlayer, IZPackerImpl> {
public:
    using Exposes = Interfaces<IZPacker_I, IZObject_I, IZReceiver_I>;
    explicit TestPlayer(bool singleInput = false) { InitPacker(singleInput); }
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }

    PropertyTree tree;
    std::function<void()> onEnd;

private:
    // Closes the packer while tree and the overrides of this class still exist, which would be too
    // late in a base destructor. onEnd comes second and so finds the packer closed.
    void FinalRelease() override {
        PackerClose_I();
        if (onEnd) onEnd();
    }
};

}    // namespace nolvaret
