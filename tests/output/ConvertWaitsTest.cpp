// Every wait in the converter ends, whatever clients do.
#include <future>
#include <latch>

#include "output/OutputFeeder.h"
#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

// A player whose client keeps the first frame until it is let go.
struct HeldPlayer {
    explicit HeldPlayer(double rate) {
        player->Want(Video(rate, eZI_Progressive, 128, 64));
        player->onFrame = [client = client](IUnknown*, IZFFrame_I*) {
            if (client->isFirst.exchange(false)) {
                client->holds.count_down();
                client->letGo.wait();
            }
            return S_OK;
        };
        feeding = std::async(std::launch::async, [this] {
            for (int i = 0; i < 3; ++i) player->Put(source.Next().Get());
        });
        client->holds.wait();
    }
    ~HeldPlayer() { player->Close(); }

    struct Client {
        std::latch holds{1}, letGo{1};
        std::atomic<bool> isFirst{true};
    };
    std::shared_ptr<Client> client = std::make_shared<Client>();    // may still be in its call when the test is over
    ComPtr<Player> player = MakeObject<Player>();
    Source source{Video(25)};
    std::future<void> feeding;
};

// At 50 frames per second an input also waits before its second frame.
class ConvertWaits : public testing::TestWithParam<double> {};
INSTANTIATE_TEST_SUITE_P(Rates, ConvertWaits, testing::Values(25.0, 50.0));

TEST_P(ConvertWaits, EndWithAFlush) {
    HeldPlayer held(GetParam());
    held.player->converter.Flush(1);
    held.feeding.wait();
    held.client->letGo.count_down();
    EXPECT_EQ(held.player->Put(held.source.Next().Get()), S_OK);    // dropped
    held.player->converter.Flush(0);
    held.player->Put(held.source.Next(eZFF_Break).Get());
    EXPECT_EQ(held.player->WaitFor(2)[1].Picture(), 4);
}

TEST_P(ConvertWaits, EndWithAClose) {
    HeldPlayer held(GetParam());
    held.player->Close();
    held.feeding.wait();
    held.client->letGo.count_down();
}

TEST_P(ConvertWaits, AStopLetsGoOfAClientThatNeverReturns) {
    HeldPlayer held(GetParam());
    EXPECT_TRUE(held.player->converter.StopOutputThread());
    held.feeding.wait();    // on a new pacing thread
    EXPECT_EQ(held.player->WaitFor(1)[0].Picture() > 0, true);
    held.client->letGo.count_down();
}

// What waits to be sent comes again: the picture on air if it isn't out whole, else the next one.
TEST(ConvertPause, TakesBackWhatIsNotOnAir) {
    using OnAir = CActiveAVConverter::OnAir;
    const struct {
        eZInterlace fields;
        double rate;
        int onAir;        // output frames
        size_t stands;    // input
        OnAir shown;
        std::vector<int> pictures;
    } cases[] = {
        {eZI_Progressive, 2, 2, 4, OnAir::Nothing, {0, 2, 4, 6}},
        {eZI_Progressive, 0.5, 3, 1, OnAir::FirstField, {0, 0, 1, 1, 1, 2, 2}},
        {eZI_Progressive, 0.5, 4, 2, OnAir::Nothing, {0, 0, 1, 1, 2, 2}},
        {eZI_Field1First, 0.25, 2, 0, OnAir::FirstField, {}},
        {eZI_Field1First, 0.25, 3, 0, OnAir::SecondField, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.rate << ", " << c.onAir);
        std::latch holds(1), letGo(1);
        std::atomic<int> sent{0};
        auto player = MakeObject<Player>();
        player->Want(Video(25, c.fields));
        player->rate = c.rate;
        player->onFrame = [&](IUnknown*, IZFFrame_I*) {
            if (++sent == c.onAir) {
                holds.count_down();
                letGo.wait();
            }
            return S_OK;
        };
        Source source(Video(25, c.fields));
        std::vector<ComPtr<IZFFrame_I>> inputs;
        for (int i = 0; i < 9; ++i) inputs.push_back(source.Next());
        CActiveAVConverter::TakenBack back;
        size_t next = 0;
        std::future<void> feeding = std::async(std::launch::async, [&] {
            for (; next < inputs.size() && !back.frame; ++next)
                player->converter.ConvertAndOutputFrame(u"", nullptr, inputs[next].Get(), &back);
        });
        holds.wait();
        player->pausing = true;
        player->converter.Wake();
        feeding.wait();
        EXPECT_EQ(back.frame, inputs[c.stands]);
        EXPECT_EQ(back.onAir, c.shown);
        player->pausing = false;
        letGo.count_down();
        for (next = c.stands; next < inputs.size(); ++next) player->Put(inputs[next].Get());
        const std::vector<Sent> frames = player->WaitFor(c.pictures.size());
        for (size_t i = 0; i < c.pictures.size(); ++i) EXPECT_EQ(frames[i].Picture(), c.pictures[i]) << i;
        player->Close();
    }
}

// At high speed a frame waits for the rest of its time. When nothing is on air any more, it isn't left for the next
// film: the pacing thread sends it at once, and without one it is dropped.
TEST(ConvertStretch, LeavesNothingForTheNextFilm) {
    for (const int mode : {OutputFeeder::Direct, OutputFeeder::OnInput}) {
        const auto player = MakeObject<Player>();
        player->tree.Set("active_frc", mode);
        player->Want(Video(25));
        player->rate = 4;
        Source film(Video(25)), next(Video(25));
        for (int i = 0; i < 5; ++i) player->Put(film.Next().Get());    // the last one begins a frame
        const size_t sent = player->WaitFor(1).size();
        player->converter.EndStretch();
        if (mode == OutputFeeder::OnInput) {
            EXPECT_EQ(player->WaitFor(sent + 1).back().Picture(), 4);
        }
        player->rate = 1;
        next.Next();
        player->Put(next.Next(eZFF_Break).Get());
        const size_t before = mode == OutputFeeder::OnInput ? sent + 1 : sent;
        EXPECT_EQ(player->WaitFor(before + 1)[before].Picture(), 1) << mode;
        player->Close();
    }
}

TEST(ConvertCallbacks, MayStopTheConversion) {
    auto player = MakeObject<Player>();
    player->Want(Video(50));
    Source source(Video(25));
    player->onFrame = [&](IUnknown*, IZFFrame_I*) {
        player->converter.StopOutputThread();
        return S_OK;
    };
    for (int i = 0; i < 3; ++i) player->Put(source.Next().Get());
    EXPECT_GE(player->WaitFor(3).size(), 3u);    // each input began anew
    player->Close();
}

TEST(ConvertCallbacks, MayOutliveEverybodyElsesReference) {
    std::latch released(1), ended(1);
    auto player = MakeObject<Player>();
    player->Want(Video(25, eZI_Progressive, 128, 64));
    player->atEnd.call = [&] { ended.count_down(); };
    player->onFrame = [&](IUnknown*, IZFFrame_I*) {
        released.wait();
        return S_OK;
    };
    player->Put(Source(Video(25)).Next().Get());
    player.Reset();
    released.count_down();
    ended.wait();
}

// The picture that a frame without one would repeat isn't there yet.
TEST(ConvertWithoutPicture, WaitsForNobody) {
    auto player = MakeObject<Player>();
    player->Want(Video(50));
    Source source(Video(25));
    ComPtr<IZFFrame_I> soundOnly;
    ASSERT_EQ(CloneFrame(source.Next().Get(), soundOnly.Put(), eZFC_Audio), S_OK);
    EXPECT_EQ(player->Put(soundOnly.Get()), S_OK);
    player->Put(source.Next().Get());
    auto sent = player->WaitFor(2);
    EXPECT_EQ(sent[0].Picture(), 1);
    EXPECT_EQ(sent[0].Flags() & eZFF_Break, 1u);

    ASSERT_EQ(CloneFrame(source.Next().Get(), soundOnly.Put(), eZFC_Audio), S_OK);
    player->Put(soundOnly.Get());
    sent = player->WaitFor(3);
    EXPECT_EQ(sent[2].Picture(), 1);
    EXPECT_EQ(sent[2].Flags() & eZFF_Break, 1u);
}

TEST(ConvertFailure, LeavesTheConverterReady) {
    auto player = MakeObject<Player>();
    player->Want(Video(50, eZI_Progressive, 128, 64));
    Z_VID_PROPS grey = Video(25);
    grey.fccType = eZFCC_RGB8;    // can't become anything else
    Source bad(grey), good(Video(25));
    for (int i = 0; i < 3; ++i) player->Put(bad.Next().Get());
    player->Put(good.Next().Get());
    EXPECT_EQ(player->WaitFor(1)[0].Picture(), 0);
}

}    // namespace
}    // namespace nolvaret::convert
