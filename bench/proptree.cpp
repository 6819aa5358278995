// Options and statistics of a frame: bound handles beside a plain std::map look-up, and reads by path.
#include <benchmark/benchmark.h>

#include <array>
#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <thread>

#include "proptree/Option.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

// Also the highest thread index plus one: BoundRead and BoundWrite use that index to pick an
// option, so this must not exceed the 60 options of an Object.
constexpr int kThreads = 8;

// An object with 60 bound options, whose tree is replaced every millisecond.
struct Object {
    Object() {
        for (size_t i = 0; i < options.size(); ++i) {
            names[i] = "packer.option_" + std::to_string(i);
            options[i].Bind(tree, Option<int>{names[i], static_cast<int>(i)});
        }
        // The text is taken once all options are bound and before the thread starts. The thread
        // reads it without a lock, so nothing may change it afterwards.
        xml = XMLParse::SaveToString(tree.FindPropsNode());
        replacer = std::jthread([this](std::stop_token stop) {
            while (!stop.stop_requested()) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                tree.ParseText(xml);
            }
        });
    }

    PropertyTree tree;
    std::array<std::string, 60> names;
    std::array<Bound<int>, 60> options;
    std::string xml;
    // Declared last so that it is destroyed first: its destructor requests the stop and joins
    // while the tree and the text still exist.
    std::jthread replacer;
};

void MapLookUp(benchmark::State& state) {
    std::map<std::string, int> options;
    for (int i = 0; i < 60; ++i) options["packer.option_" + std::to_string(i)] = i;
    const std::string name = "packer.option_31";
    for (auto _ : state) benchmark::DoNotOptimize(options.find(name)->second);
}
BENCHMARK(MapLookUp);

// Shared by the threads of a run. Setup makes it before they start, with its replacer already at
// work, and Teardown destroys it after they have finished.
std::unique_ptr<Object> object;
void MakeObject(const benchmark::State&) { object = std::make_unique<Object>(); }
void EndObject(const benchmark::State&) { object.reset(); }

void BoundRead(benchmark::State& state) {
    Bound<int>& option = object->options[state.thread_index()];
    for (auto _ : state) benchmark::DoNotOptimize(option.Get());
}
BENCHMARK(BoundRead)->Setup(MakeObject)->Teardown(EndObject)->Threads(1)->Threads(kThreads);

void BoundWrite(benchmark::State& state) {
    // With 8 threads these are options 0 to 7, so the threads contend for the tree but not for one
    // handle.
    Bound<int>& option = object->options[state.thread_index()];
    int value = 0;
    for (auto _ : state) option.Set(++value);
}
BENCHMARK(BoundWrite)->Setup(MakeObject)->Teardown(EndObject)->Threads(1)->Threads(kThreads);

// Each thread reads an object of its own.
void PathRead(benchmark::State& state) {
    PropertyTree tree;
    for (int i = 0; i < 60; ++i) tree.Set("file::info::value_" + std::to_string(i), i);
    for (auto _ : state) benchmark::DoNotOptimize(tree.Get("file::info::value_31", 0));
}
BENCHMARK(PathRead)->Threads(1)->Threads(kThreads);

void ReplaceTree(benchmark::State& state) {
    PropertyTree tree;
    std::array<std::string, 60> names;
    std::array<Bound<int>, 60> options;
    for (size_t i = 0; i < options.size(); ++i) {
        names[i] = "packer.option_" + std::to_string(i);
        options[i].Bind(tree, Option<int>{names[i], 0});
    }
    // Two property nodes take turns. After the swap "other" is the one just taken out of the tree,
    // so the next pass puts in a different node again. The options have the default 0 and the
    // second node holds 1 for the same names.
    XMLParse::XMLNodePtr one = tree.FindPropsNode(), other = XMLParse::CreateNode("other");
    for (auto& name : names) SetNodeAttribute(other, name, 1);
    for (auto _ : state) {
        tree.SetPropsNode(other);
        std::swap(one, other);
    }
}
BENCHMARK(ReplaceTree);

}    // namespace
}    // namespace nolvaret
