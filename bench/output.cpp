// What one frame of an item costs on its way through file object and playlist, apart from its picture and its pace.
#include <benchmark/benchmark.h>

#include "tests/output/TestPlayers.h"

namespace nolvaret {
namespace {

void ItemToPlaylist(benchmark::State& state) {
    ComPtr<TestPlaylist> list = MakeObject<TestPlaylist>();
    ComPtr<TestFile> item = MakeObject<TestFile>();
    list->tree.Set("object::statistics.extended", state.range(0) ? "stat" : "");
    list->tree.Set("object::audio.r128_enable", false);
    item->tree.Set("object::statistics.extended", "");
    list->Open();
    item->Open();
    item->SetInternalReceiver(1);
    list->onAir.Set(ComPtr<IUnknown>(item->Identity()));
    item->PackerReceiverSet_I(list->Identity(), 0);
    ComPtr<IZFFrame_I> frame = StreamFrame(0, eZFF_Break);
    for (auto _ : state) {
        item->ReceiverPutFrame_I(nullptr, nullptr, frame.Get());
        if (state.iterations() % 1024 == 0) list->record.Clear(), item->record.Clear();
    }
}
BENCHMARK(ItemToPlaylist)->Arg(0)->Arg(1)->ArgName("statistics");

}    // namespace
}    // namespace nolvaret
