// The deck behind an item.
#include "tests/playlist/ListTools.h"

using namespace nolvaret;

namespace {

// It can jog and go to a timecode; the base answers the rest with E_NOTIMPL.
class Deck final : public ComObject<Deck, IZDeckControlRedir> {
public:
    using Exposes = Interfaces<IZDeckControl>;
    // The odd result and error are there to be recognised: if the item made up its own answer, the
    // test would not see S_FALSE and kError.
    HRESULT DeckJog(double rate, eZDeckError* error) override {
        jogged = rate;
        *error = kError;
        return S_FALSE;
    }
    HRESULT DeckGoToTimecode(Z_TIMECODE position, eZDeckError*) override {
        wanted = position;
        return E_ABORT;
    }

    static constexpr auto kError = static_cast<eZDeckError>(1);
    double jogged = 0;
    Z_TIMECODE wanted{};

private:
    // The chain ends here, with no further object to hand calls to.
    ComPtr<IUnknown> InnerObject() override { return nullptr; }
};

}    // namespace

TEST(ItemDeck, IsThatOfTheObjectInside) {
    const ComPtr<Deck> deck = MakeObject<Deck>();
    // The temporary pointer to the item is gone after this line, and the reference in control is
    // what keeps the item alive.
    const auto control = ComPtr<IZItem>(MakeObject<CCoZItem>(deck.Get(), nullptr)).As<IZDeckControl>();
    eZDeckError error{};
    EXPECT_EQ(control->DeckJog(-0.25, &error), S_FALSE);
    EXPECT_EQ(deck->jogged, -0.25);
    EXPECT_EQ(error, Deck::kError);
    Z_TIMECODE position{};
    position.nFrames = 24;
    EXPECT_EQ(control->DeckGoToTimecode(position, &error), E_ABORT);
    EXPECT_EQ(deck->wanted.nFrames, 24);

    TestList list;
    ComPtr<IZItem> command;
    list.playlist->PlaylistCommandAdd(u"stop", nullptr, nullptr, nullptr, command.Put());
    // The two refusals differ. A command answers E_NOTIMPL, while an item that does have an
    // object, but one without a deck, answers E_NOINTERFACE.
    EXPECT_EQ(command.As<IZDeckControl>()->DeckPlay(&error), E_NOTIMPL);
    EXPECT_EQ(list.Add("red").As<IZDeckControl>()->DeckPlay(&error), E_NOINTERFACE);
}
