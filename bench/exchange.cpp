// What it costs to hand a frame on: to the next object, to channels and to readers. The peers are the clones that a
// delivery can't do without, and the threads that it wakes.
#include <benchmark/benchmark.h>

#include <latch>

#include "tests/exchange/ExchangeTools.h"

namespace nolvaret {
namespace {

// Measures the delivery of a frame to channels, to a reader that pulls and through a packer, next
// to two bare costs: reference clones and waking threads. The receivers accept a frame and do
// nothing with it, so that the time is spent on the way and not at the goal. Channels are added
// and the packer is opened before the loops, which leaves delivery alone to be timed.
class Receiver final : public ComObject<Receiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;
    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I*) override { return S_OK; }
    HRESULT ReceiverPutEOS_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }
};

ComPtr<IZFFrame_I> HdFrame() {
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_HD1080_25p, eZFCC_HDYC, 1920, 1080, 0, eZI_Progressive, 16, 9, 25.0,
                      eZST_Default,    eZ3D_None};
    props.audProps = {2, 48000, 16, 0};
    ComPtr<IZFFrame_I> frame;
    // 1920 samples at 48 kHz are 40 ms, the length of one picture at 25 frames per second.
    FactoryCreateFrameFromMem(props, nullptr, 1920, nullptr, frame.Put());
    return frame;
}

void ReferenceClones(benchmark::State& state) {
    auto frame = HdFrame();
    std::vector<ComPtr<IZFFrame_I>> clones(state.range(0));
    for (auto _ : state)
        for (auto& clone : clones) CloneFrame(frame.Get(), clone.Put(), eZFC_Reference);
}
BENCHMARK(ReferenceClones)->Arg(1)->Arg(8);

void WakeThreads(benchmark::State& state) {
    struct Worker {
        std::atomic<int> turn{0};
        std::thread thread;
    };
    std::vector<Worker> workers(state.range(0));
    std::atomic<int> done{0};
    // The threads keep references to their elements, so the vector has its final size before the
    // first one starts.
    for (Worker& worker : workers)
        worker.thread = std::thread([&] {
            for (int turn = 0; turn >= 0;) {
                // Returns as soon as the value differs from the last turn seen, so a wake-up that
                // comes before the worker sleeps isn't lost.
                worker.turn.wait(turn);
                turn = worker.turn;
                // The negative turn is counted too before the loop ends, so the last wake also
                // gets its answers.
                ++done;
                done.notify_one();
            }
        });
    int turn = 0;
    auto wake = [&](int next) {
        // Has to come before the first worker is woken: a later reset could wipe out a quick
        // answer, and the wait below would never end.
        done = 0;
        for (Worker& worker : workers) {
            worker.turn = next;
            worker.turn.notify_one();
        }
        // Sleeps while the count is still the one just read, then checks again, until each worker
        // has answered.
        for (int count; (count = done) < static_cast<int>(workers.size());) done.wait(count);
    };
    for (auto _ : state) wake(++turn);
    wake(-1);
    for (Worker& worker : workers) worker.thread.join();
}
BENCHMARK(WakeThreads)->Arg(1)->Arg(8)->UseRealTime();

void FrameToChannels(benchmark::State& state) {
    auto sender = MakeObject<TestSender>();
    sender->tree.Set("rate_control", 0);
    auto receiver = MakeObject<Receiver>();
    for (int i = 0; i < state.range(0); ++i)
        sender->SenderChannelAdd_I(receiver.Get(), ToUtf16(std::to_string(i)).c_str(), nullptr, nullptr);
    auto frame = HdFrame();
    for (auto _ : state) sender->ChannelsPutFrame_I(sender->Identity(), frame.Get(), IZSenderImpl::Serve::All, 0);
}
// The run without channels shows the cost of the call itself.
BENCHMARK(FrameToChannels)->Arg(0)->Arg(1)->Arg(8)->UseRealTime();

void PulledFrame(benchmark::State& state) {
    auto sender = MakeObject<TestSender>();
    auto frame = HdFrame();
    int64_t reader = 0;
    // A first request without a place for a frame, made before any is put; the loop goes on with
    // what it leaves in reader.
    sender->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Normal);
    for (auto _ : state) {
        sender->SourcePutFrame(frame.Get(), false);
        ComPtr<IZFrame> taken;
        sender->SourceFrameGetEx(&reader, 0, taken.Put(), eFGT_Normal);
    }
}
BENCHMARK(PulledFrame);

void FrameThroughPacker(benchmark::State& state) {
    auto player = MakeObject<TestPlayer>();
    auto receiver = MakeObject<Receiver>();
    player->PackerOpen_I(receiver.Get());
    auto frame = HdFrame();
    for (auto _ : state) player->ReceiverPutFrame_I(u"video", nullptr, frame.Get());
}
BENCHMARK(FrameThroughPacker);

}    // namespace
}    // namespace nolvaret
