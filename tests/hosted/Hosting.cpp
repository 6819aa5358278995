// Gives every Player of this program a server.
#include <gtest/gtest.h>

#include "readers/ServerLaunch.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

const struct Hosting {
    Hosting() {
        Player::beforeOpening = [](IUnknown* reader) {
            static PropertyTree owner;    // its limit is read for as long as the reader plays
            owner.Set("object::external_process", true);
            owner.Set("object::watch_dog.lock_maxtime", 120'000);
            LaunchServerProcess(reader, owner);
        };
    }
} hosting;

TEST(Hosting, ThePlayersOfThisProgramDecodeInAServer) {
    Player player("/no/such/film.mp4");
    EXPECT_EQ(player.opened, Z_E_NO_ENTRY);
    player.file->FileNameSet(BStr(MakeClip({})), nullptr);
    ASSERT_EQ(player.packer->PackerOpen_I(nullptr), S_OK);
    EXPECT_NE(GetServerProcessId(player.packer.Get()), 0);
}

}    // namespace
}    // namespace nolvaret
