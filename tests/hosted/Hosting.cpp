// Gives every Player of this program a server.
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <thread>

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

// As the rules of a container do, for this thread and those that it starts.
void ForbidMemfdCreate() {
    sock_filter steps[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, __NR_memfd_create, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program{std::size(steps), steps};
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

TEST(Hosting, WhereNoPictureCanBeSharedThisProcessDecodes) {
    std::thread([] {
        ForbidMemfdCreate();
        Player player(MakeClip({}));
        EXPECT_EQ(player.opened, S_OK);
        EXPECT_EQ(GetServerProcessId(player.packer.Get()), 0);
        EXPECT_EQ(player.PlayToEnd().size(), 100);
    }).join();
}

}    // namespace
}    // namespace nolvaret
