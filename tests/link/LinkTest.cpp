/*
 * Checks the layer that joins two processes: messages over a socket pair, the descriptors and
 * shared memory they carry, and the child process at the other end. Both ends of a link live in
 * the test's own process, so a test can leave one unread, close it or write raw bytes into it.
 * Some tests change the state of the whole process, namely its descriptor limit or its SIGCHLD
 * handling, and put it back before they end.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <csignal>
#include <string>
#include <thread>

#include "platform/link/ChildProcess.h"
#include "platform/link/Link.h"
#include "platform/link/SharedMemory.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

// Two joined links. They are optional so that a test can drop one end and see what the other makes
// of it.
struct Pair {
    Pair() {
        Descriptor one, other;
        EXPECT_TRUE(Link::MakePair(&one, &other));
        here.emplace(std::move(one));
        there.emplace(std::move(other));
    }
    std::optional<Link> here, there;
};

TEST(Link, NeverWaitsForAPeerThatDoesNotReadAndLosesNothing) {
    Pair pair;
    Descriptor memory;
    // The mapping goes away at the end of this statement, but the memory lives on through its
    // descriptor.
    SharedMemory::Make(4096, &memory)->Data()[7] = 42;
    const std::string large(5 << 20, 'x');
    for (uint32_t i = 0; i < 1000; ++i) {
        Message message(1, i);
        message.PutText(i == 500 ? large : std::to_string(i));
        if (i == 500) message.descriptor = std::move(memory);
        pair.here->Send(std::move(message));
    }
    // Five megabytes are more than the socket takes while nobody reads, so the flush must run out
    // of time; the sends before it have all returned.
    EXPECT_FALSE(pair.here->Flush(1ms));

    // Flushing needs a reader to make room, so it runs beside the receiving loop; one after the
    // other they would block.
    std::thread sender([&] { EXPECT_TRUE(pair.here->Flush(60s)); });
    for (uint32_t i = 0; i < 1000; ++i) {
        Message message;
        ASSERT_EQ(pair.there->Receive(&message, 60s), Link::Received::Message);
        EXPECT_EQ(message.number, i);
        // EXPECT_TRUE doesn't print the texts, one of which has five megabytes.
        EXPECT_TRUE(message.TakeText() == (i == 500 ? large : std::to_string(i))) << i;
        EXPECT_TRUE(message.IsTakenWhole());
        // The descriptor must arrive with message 500, the one it was sent with, and with no
        // other.
        ASSERT_EQ(bool(message.descriptor), i == 500);
        if (i != 500) continue;
        EXPECT_EQ(SharedMemory::Map(message.descriptor, 4096)->Data()[7], 42);
    }
    sender.join();
}

TEST(Link, WaitsForTheRestOfAMessageAndEndsAtNonsenseOrAClose) {
    Message message;
    Pair pair;
    const uint32_t words[] = {4, 9, 1, 77, 0xFFFFFFF0, 0, 0};
    // The first 14 bytes end in the middle of the 77, which takes up bytes 12 to 15, so there is
    // no whole message yet.
    send(pair.here->Socket(), words, 14, 0);
    EXPECT_EQ(pair.there->Receive(&message, 1ms), Link::Received::Nothing);
    send(pair.here->Socket(), reinterpret_cast<const char*>(words) + 14, sizeof words - 14, 0);
    ASSERT_EQ(pair.there->Receive(&message, 60s), Link::Received::Message);
    EXPECT_EQ(message.Take<uint32_t>(), 77);
    // The second send also brought the start of another message, whose first word, 0xFFFFFFF0, is
    // no possible size. The link ends instead of waiting for that much.
    EXPECT_EQ(pair.there->Receive(&message, 60s), Link::Received::Ended);

    Pair closed;
    closed.there.reset();
    closed.here->Send(Message(1));    // no SIGPIPE
    EXPECT_EQ(closed.here->Receive(&message, 60s), Link::Received::Ended);
}

TEST(Link, ADescriptorWaitsUntilTheProcessHasRoomForIt) {
    Pair pair;
    Message message(1);
    SharedMemory::Make(4096, &message.descriptor);
    pair.here->Send(Message(2));    // without one it comes all the same

    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
    const rlimit full{0, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &full), 0);
    Message got;
    // The results are kept and checked only after the limit is back, since a failed ASSERT would
    // leave the process without descriptors.
    const Link::Received other = pair.there->Receive(&got, 5ms);
    pair.here->Send(std::move(message));
    const Link::Received early = pair.there->Receive(&got, 5ms);
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
    EXPECT_EQ(other, Link::Received::Message);
    EXPECT_EQ(early, Link::Received::Nothing);
    // The kernel drops a descriptor that finds no room on receipt, so the message must have stayed
    // unread until now.
    ASSERT_EQ(pair.there->Receive(&got, 60s), Link::Received::Message);
    EXPECT_TRUE(SharedMemory::Map(got.descriptor, 4096));
}

TEST(Message, GivesNothingBeyondItsEnd) {
    Message message;
    message.Put(uint32_t{5});    // a text of five bytes, of which four follow
    message.Put(uint32_t{1});
    EXPECT_EQ(message.TakeText(), "");
    // The four bytes left hold a 1, but after the text ran over the end nothing more is given out.
    EXPECT_EQ(message.Take<uint32_t>(), 0);
    EXPECT_FALSE(message.IsIntact());
}

TEST(SharedMemory, MapsOnlyWhatThePeerCannotShrink) {
    Descriptor sealed;
    const auto memory = SharedMemory::Make(8192, &sealed);
    EXPECT_NE(ftruncate(sealed.Get(), 0), 0);
    EXPECT_TRUE(SharedMemory::Map(sealed, 8192));
    // The size must match exactly: half of the 8192 bytes is refused too.
    EXPECT_FALSE(SharedMemory::Map(sealed, 4096));

    const Descriptor unsealed(memfd_create("test", MFD_ALLOW_SEALING));
    ASSERT_EQ(ftruncate(unsealed.Get(), 4096), 0);
    // Without a seal the peer could cut the memory short, and touching a page beyond the new end
    // raises SIGBUS.
    EXPECT_FALSE(SharedMemory::Map(unsealed, 4096));
    EXPECT_FALSE(SharedMemory::Map(Descriptor(open("/dev/zero", O_RDWR)), 4096));
}

TEST(ChildProcess, InheritsOnlyItsLinkAndIsReapedAlsoWhenSigchldIsIgnored) {
    // With SIGCHLD ignored the kernel clears children away itself and waitpid finds none, which
    // Reap must also take as an end.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    const Descriptor secret(fcntl(STDERR_FILENO, F_DUPFD, 50));    // would survive an exec
    Descriptor ours, theirs;
    ASSERT_TRUE(Link::MakePair(&ours, &theirs));
    ChildProcess child;
    EXPECT_EQ(child.Start("/no/such/program", {}, theirs), Z_E_NO_ENTRY);
    // The shell prints 0 to its link, descriptor 3, if descriptor 50 is missing, ADDED has arrived
    // and the NOLVARET_SETTINGS given to Start has not.
    const std::string script =
        "test ! -e /proc/$$/fd/50 -a $ADDED = yes -a $NOLVARET_SETTINGS != other; printf $? >&3; exec sleep 100";
    ASSERT_EQ(child.Start("/bin/sh", {"-c", script}, theirs, {"ADDED=yes", "NOLVARET_SETTINGS=other"}), S_OK);
    char result = 0;
    EXPECT_EQ(read(ours.Get(), &result, 1), 1);
    EXPECT_EQ(result, '0');
    EXPECT_EQ(getpgid(child.Id()), child.Id());
    EXPECT_FALSE(child.HasEnded());
    EXPECT_FALSE(child.Reap());
    child.Kill();
    while (!child.Reap()) std::this_thread::sleep_for(1ms);
    EXPECT_TRUE(child.HasEnded());
    std::signal(SIGCHLD, before);
}

}    // namespace
}    // namespace nolvaret
