// Frames in messages, with both ends in one process.
#include <list>

#include "family/frames/FrameMessages.h"
#include "platform/link/Message.h"
#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

TEST(FrameTransfer, AReaderThatKeepsManyFramesKeepsCopies) {
    const auto sender = CreateExporter();
    const auto reader = CreateImporter();
    const Z_AV_PROPS format = Props(eZFCC_ARGB32, 4096, 2048);    // 32 MB
    std::list<FramePtr> kept;
    for (int i = 0; i < 16; ++i) {
        Message returns, message;
        // The reader's returns go to the sender ahead of the next frame, so what has been given
        // back need not count as lent any more.
        reader->PutReturns(returns);
        sender->TakeReturns(returns);
        const FramePtr frame = MakeFrame(format);
        ViewOf(frame).planes[0].data[0] = static_cast<uint8_t>(i);
        ASSERT_EQ(sender->PutFrame(frame.Get(), message), S_OK);
        ASSERT_EQ(reader->TakeFrame(message, kept.emplace_back().Put()), S_OK);
        // The sixteen frames come to 512 MB. If each kept one stayed on loan, the thirteenth would
        // break this limit, as 13 * 32 is 416.
        EXPECT_LT(sender->LentBytes(), 400 << 20);
    }
    int number = 0;
    // The kept frames must not have been overwritten by later ones.
    for (const FramePtr& frame : kept) EXPECT_EQ(ViewOf(frame).planes[0].data[0], number++);
}

}    // namespace
}    // namespace nolvaret::test
