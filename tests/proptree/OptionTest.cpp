/*
 * Holds a bound handle against the tree that it reads and writes: after a change on either side
 * both must give the same value. The changes run from edits by path, through removed, renamed and
 * replaced nodes, to the end of the tree and to threads that do it all at once. A replaced global
 * operator new counts allocations, so that one test can show that writing a number needs none.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <latch>
#include <memory>
#include <new>
#include <thread>

#include "proptree/Option.h"

namespace {
// Per thread, so that allocations on other threads don't disturb a count taken here.
thread_local int allocations = 0;
}
// Inlined, one of them would look to g++ 14 as if it didn't fit the other.
[[gnu::noinline]] void* operator new(size_t size) {
    ++allocations;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace nolvaret {
namespace {

using namespace XMLParse;

// Binding writes the 5 into the tree; the -1 is what a read gives while the attribute is missing.
constexpr Option<int> kLevel{"level", 5, -1};
constexpr Undeclared<int> kCount{"count"};
constexpr Option<double> kGain{"level", 5};    // the same attribute
constexpr Option<std::string> kDevice{"device", "auto", "none"};

TEST(Bound, ShowsWhatHappensToTheTree) {
    PropertyTree tree;
    Bound<int> level(tree, kLevel, "a::b");
    struct {
        const char* what;
        std::function<void()> change;
        int wanted;
    } steps[] = {
        {"declared", [] {}, 5},
        {"a text", [&] { tree.Set("a::b::level", "10K"); }, 10000},
        {"a number", [&] { tree.Set("A::B::Level", 7.9); }, 7},
        {"removed", [&] { RemoveNodeAttribute(tree.FindPropsNode(), "a::b::level"); }, -1},
        {"added again", [&] { tree.Set("a::b::level", 8); }, 8},
        {"node removed", [&] { RemoveNode(tree.FindPropsNode(), "a"); }, -1},
        {"written without a node", [&] { level.Set(9); }, 9},
        {"a new tree", [&] { tree.ParseText("<x><a><b level='11'/><b level='12'/></a></x>"); }, 11},
        {"a text that can't be read", [&] { tree.ParseText("level=3 <"); }, 11},
        {"the first of two removed", [&] { RemoveNode(tree.FindPropsNode(), "a::b"); }, 12},
        {"renamed", [&] { tree.FindPropsNode("a")->OnAttributeSet("c"); }, -1},
        {"renamed back", [&] { tree.FindPropsNode("c")->OnAttributeSet("a"); }, 12},
        {"another root", [&] { tree.SetPropsNode(CreateNode("r")); }, -1},
        {"a node with attributes",
         [&] {
             // The attribute is there before the node joins the tree, so the handle has to notice
             // an inserted subtree and not just a written value.
             XMLNodePtr a = CreateNode("a");
             SetNodeAttribute(a, "b::level", 13, true);
             tree.FindPropsNode()->InsertChild(a);
         },
         13},
        {"emptied", [&] { tree.FindPropsNode("a::b")->RemoveAttributes(); }, -1},
    };
    // The steps depend on their order, as each changes what the one before left. Two nodes a::b
    // hold 11 and 12: the first one counts, a text that is refused leaves it at 11, and once it is
    // removed the handle moves on to 12. Renaming a to c hides the 12, and renaming it back shows
    // it again.
    for (auto& step : steps) {
        step.change();
        EXPECT_EQ(level.Get(), step.wanted) << step.what;
        EXPECT_EQ(tree.Get("a::b::level", -1), step.wanted) << step.what;
    }
}

TEST(Bound, KeepsTheTextThatAClientWrote) {
    PropertyTree tree;
    Bound<int> level(tree, kLevel);
    tree.Set("level", "10K");
    // "10K" reads as 10000 already, so this write changes nothing and the text stays; 10001
    // differs and replaces it.
    level.Set(10000);
    EXPECT_EQ(tree.Get("level", ""), "10K");
    level.Set(10001);
    EXPECT_EQ(tree.Get("level", ""), "10001");
}

TEST(Bound, WritesWithoutAllocating) {
    PropertyTree tree;
    Bound<int> level(tree, kLevel);
    // Taken after binding, which may allocate. 1000 steps from the declared 5 then end at 1005.
    int before = allocations;
    for (int i = 0; i < 1000; ++i) level.Set(level.Get() + 1);
    EXPECT_EQ(allocations, before);
    EXPECT_EQ(tree.Get("level", ""), "1005");
}

TEST(Bound, TwoHandlesShowOneAttribute) {
    PropertyTree tree;
    Bound<int> level(tree, kLevel);
    level.Set(6);
    {
        Bound<double> gain(tree, kGain);
        EXPECT_EQ(level.Get(), 6);    // what is set already is not declared again
        level.Set(7);
        EXPECT_EQ(gain.Get(), 7.0);
        gain.Set(8.5);
        // The one attribute holds 8.5 now; the int handle cuts it to 8 while the text keeps the
        // fraction.
        EXPECT_EQ(level.Get(), 8);
        EXPECT_EQ(tree.Get("level", ""), "8.5");
    }
    level.Set(9);
    EXPECT_EQ(tree.Get("level", ""), "9");
}

TEST(Bound, AnInnerObjectFollowsIntoItsOwnersTree) {
    PropertyTree owner, inner;
    Bound<int> level(owner, kLevel), same(inner, kLevel);
    level.Set(6);
    // From here both trees have the same root node, so a write through one handle shows in the
    // other.
    inner.SetPropsNode(owner.FindPropsNode());
    EXPECT_EQ(same.Get(), 6);
    same.Set(7);
    EXPECT_EQ(level.Get(), 7);
    level.Set(8);
    EXPECT_EQ(same.Get(), 8);
}

TEST(Bound, OutlivesItsTree) {
    auto tree = std::make_unique<PropertyTree>();
    Bound<int> level(*tree, kLevel), unbound;
    Bound<std::string> device(*tree, kDevice);
    // Without their tree the handles give the values for a missing attribute, -1 and "none", not
    // the declared 5 and "auto".
    tree.reset();
    EXPECT_EQ(level.Get(), -1);
    EXPECT_EQ(device.Get(), "none");
    level.Set(3);
    unbound.Set(4);
    EXPECT_EQ(unbound.Get(), 4);
}

TEST(Bound, TellsWhenATextChanged) {
    PropertyTree tree;
    Bound<std::string> device(tree, kDevice);
    // The caller keeps the mark of what it has seen. Changed compares with it and brings it up to
    // date, so a second call in a row is false.
    uint64_t seen = 0;
    EXPECT_TRUE(device.Changed(seen));
    EXPECT_FALSE(device.Changed(seen));
    EXPECT_EQ(device.Get(), "auto");
    for (auto change :
         {+[](PropertyTree& t) { t.Set("device", "hw:0"); }, +[](PropertyTree& t) { t.ParseText("<a device='x'/>"); },
          +[](PropertyTree& t) { RemoveNodeAttribute(t.FindPropsNode(), "device"); }}) {
        change(tree);
        EXPECT_TRUE(device.Changed(seen));
        EXPECT_EQ(device.Get(), tree.Get("device", "none"));
    }
    tree.Set("other", 1);
    EXPECT_FALSE(device.Changed(seen));
}

// Readers, writers, removals and replacements at once: afterwards handle and tree agree.
TEST(Bound, AgreesWithTheTreeAfterEverythingAtOnce) {
    constexpr Undeclared<int> kValue{"a::value", -1};
    for (int round = 0; round < 300; ++round) {
        PropertyTree tree;
        Bound<int> one(tree, kValue), text(tree, kCount);
        Bound<double> other;
        // One for each of the five threads, so that none starts before all are there.
        std::latch start{5};
        auto run = [&](auto step) {
            return std::jthread([&, step] {
                start.arrive_and_wait();
                for (int i = 0; i < 20; ++i) step(i);
            });
        };
        {
            // The threads are joined when this list ends with the block, so the checks below see a
            // tree at rest.
            auto threads = {run([&](int i) { one.Set(i); }), run([&](int i) { tree.Set("a::value", 100 + i); }),
                            run([&](int) { RemoveNode(tree.FindPropsNode(), "a"); }), run([&](int i) {
                                i % 4 ? (void)one.Get() : (void)tree.ParseText("<r><a value='200'/></r>");
                            }),
                            run([&](int i) {
                                if (i % 5 == 0) other.Bind(tree, Undeclared<double>{"a::value", -1});
                                other.Set(300 + i);
                            })};
            (void)threads;
        }
        // Who wrote last is open, so only agreement can be checked. The write of 5 then shows that
        // no handle was left on a node that is gone.
        EXPECT_EQ(one.Get(), tree.Get("a::value", -1));
        EXPECT_EQ(other.Get(), tree.Get("a::value", -1));
        one.Set(5);
        EXPECT_EQ(tree.Get("a::value", ""), "5");
        EXPECT_EQ(other.Get(), 5);
    }
}

}    // namespace
}    // namespace nolvaret
