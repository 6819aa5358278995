// What comes beside picture and sound: captions, and the cues of transport streams.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <thread>

#include "family/decoder/Captions.h"
#include "family/decoder/MediaInfo.h"
#include "family/decoder/VideoReader.h"
#include "foundation/FrameRuntime.h"
#include "packer/ReaderHost.h"
#include "proptree/PropertyTree.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

extern "C" {
#include <libavutil/base64.h>
#include <libavutil/crc.h>
}

namespace nolvaret {
namespace {

using Bytes = std::vector<uint8_t>;

// Each triplet is a byte of flags and a pair of caption bytes. The side data belongs to the frame
// and is freed with it.
PicturePtr WithCaptions(const Bytes& triplets) {
    PicturePtr picture(av_frame_alloc(), [](AVFrame* frame) { av_frame_free(&frame); });
    AVFrameSideData* data = av_frame_new_side_data(picture.get(), AV_FRAME_DATA_A53_CC, triplets.size());
    std::memcpy(data->data, triplets.data(), triplets.size());
    return picture;
}

Bytes TagOf(IZFrame& frame, const char* name) {
    uint32_t tag = 0;
    std::memcpy(&tag, name, 4);
    int32_t size = 0;
    const uint8_t* data = nullptr;
    return SUCCEEDED(frame.FrameDataGet(tag, &size, &data)) ? Bytes(data, data + size) : Bytes();
}

TEST(Captions, EachFrameHasOnePairOfEachField) {
    Captions captions;
    ComPtr<IZFFrame_I> first, second;
    CreatePlainFrame(0, first.Put());
    CreatePlainFrame(0, second.Put());
    // Two pairs of the first field come with one picture of a film; 0x80 0x80 is nothing, 0xF8 doesn't count.
    const Bytes both{0xFC, 0x94, 0x20, 0xFD, 0x80, 0x80, 0xFC, 0xC8, 0xE9, 0xF8, 1, 2};
    // The first field has two pairs here, 94 20 and C8 E9. One goes out with the first frame; the
    // other waits in captions and takes the place of the nothing that the second picture brings.
    captions.TakeFrom(*WithCaptions(both));
    captions.Attach(*first);
    captions.TakeFrom(*WithCaptions({0xFC, 0x80, 0x80}));
    captions.Attach(*second);
    EXPECT_EQ(TagOf(*first, "C608"), (Bytes{0x94, 0x20, 0x80, 0x80}));
    EXPECT_EQ(TagOf(*second, "C608"), (Bytes{0xC8, 0xE9, 0x80, 0x80}));
    EXPECT_EQ(TagOf(*first, "C708"), Bytes());
    EXPECT_EQ(captions.Type(), "608");

    const Bytes digital{0xFC, 0x80, 0x80, 0xFF, 0x02, 0x21, 0xFE, 0x41, 0x42};
    captions.TakeFrom(*WithCaptions(digital));
    captions.Attach(*second);
    // The digital tag holds the triplets as they came, the empty one of the first field included.
    EXPECT_EQ(TagOf(*second, "C708"), digital);
    EXPECT_EQ(captions.Type(), "708");
}

// Pairs of 29.97 frames a second in 25: the commands, each sent twice, make room for all that is said.
TEST(Captions, KeepUpWithAFilmOfFewerPictures) {
    Captions captions;
    std::string said, shown;
    for (int i = 0; i < 250; ++i) {
        Bytes triplets;
        // Four pictures bring one pair and the fifth brings two, as picture 4 does with pairs 4
        // and 5. That is 300 pairs for 250 frames, so 50 have to go; the repeats of commands, four
        // in each ten pairs, leave room for that.
        for (int pair = i * 6 / 5; pair < (i + 1) * 6 / 5; ++pair) {
            const int place = pair % 10;    // a command, a letter, two backspaces, and so on
            const uint8_t letter = uint8_t('a' + pair / 10 % 26), command = place < 2 ? 0x20 : place < 8 ? 0x21 : 0x2F;
            const bool isText = place == 2 || place == 3;
            // A letter is sent with 2 and then with 3 behind it, so that the second isn't a repeat
            // and the first can be told apart when it comes out.
            triplets.insert(triplets.end(), {0xFC, isText ? letter : uint8_t(0x14), isText ? uint8_t(place) : command});
            if (place == 2) said += char(letter);
        }
        captions.TakeFrom(*WithCaptions(triplets));
        ComPtr<IZFFrame_I> frame;
        CreatePlainFrame(0, frame.Put());
        captions.Attach(*frame);
        const Bytes pairs = TagOf(*frame, "C608");
        if (pairs.size() == 4 && pairs[0] >= 'a' && pairs[1] == 2) shown += char(pairs[0]);
        EXPECT_LE(said.size(), shown.size() + 1) << i;
    }
    EXPECT_EQ(shown, said);
}

TEST(Captions, TwoEqualCommandsStayTwo) {
    Captions captions;
    const uint8_t backspace[] = {0xFC, 0x14, 0x21};
    // Two backspaces, each sent twice. A decoder takes a command that follows itself as the
    // repeat, so two in a row would delete one letter; at least three have to come out.
    for (int i = 0; i < 4; ++i) captions.Take(backspace, sizeof backspace);
    int times = 0;
    for (;; ++times) {
        ComPtr<IZFFrame_I> frame;
        CreatePlainFrame(0, frame.Put());
        captions.Attach(*frame);
        // Once nothing waits, Attach leaves the tag out, and that ends the loop.
        if (TagOf(*frame, "C608").empty()) break;
    }
    EXPECT_GE(times, 3);    // the second time of the first one, too
}

// A film whose pictures have their own number as captions, from the last key frame before a picture on.
class NumberedFilm final : public PacketSource {
public:
    // Reads the whole clip into memory. The packets and info_ outlive the file, which closes at
    // the end of the constructor. The checks are EXPECT because ASSERT needs a function that
    // returns void.
    explicit NumberedFilm(const std::string& path) {
        AVFormatContext* opened = nullptr;
        EXPECT_EQ(avformat_open_input(&opened, path.c_str(), nullptr, nullptr), 0);
        const MediaFilePtr file(opened);
        EXPECT_GE(avformat_find_stream_info(file.get(), nullptr), 0);
        info_ = std::make_shared<MediaInfo>(ReadMediaInfo(*file, true));
        for (PacketPtr packet(av_packet_alloc()); av_read_frame(file.get(), packet.get()) >= 0;
             packet.reset(av_packet_alloc()))
            packets_.push_back(std::move(packet));
        // Packets come in the order of decoding, so with B pictures the first one needn't have the
        // earliest time.
        first_ = packets_[0]->pts;
        for (PacketPtr& packet : packets_) first_ = std::min(first_, packet->pts);
    }

    // Times are in units of 100 ns; 400000 of them are one picture at 25 a second.
    int64_t TimeOf(int number) const { return FromStreamTime(first_, TimeBase()) + number * 400000; }
    // Adding 0x21 keeps both bytes out of the range of commands. Picture 70 has 0x22 0x27, from 70
    // / 64 = 1 and 70 % 64 = 6.
    static Bytes CaptionsOf(int number) { return {0xFC, uint8_t(0x21 + number / 64), uint8_t(0x21 + number % 64)}; }
    void GoTo(int number) {
        // The last key packet that isn't behind the wanted picture wins. The next Read goes on
        // from there, also after an End.
        for (size_t i = 0; i < packets_.size(); ++i)
            if (packets_[i]->flags & AV_PKT_FLAG_KEY && NumberOf(*packets_[i]) <= number) next_ = i;
    }

    std::shared_ptr<const MediaInfo> Info() const override { return info_; }
    bool IsInterrupted() const override { return false; }
    // Gives a copy of the next packet with the captions of its own picture built in. The stored
    // packet stays as it is, since each GoTo may send it again. The stream's number isn't looked
    // at, as the clips have no sound.
    ReadStatus Read(int, MediaPacket* next, int64_t) override {
        if (next_ == packets_.size()) return ReadStatus::End;
        const AVPacket& own = *packets_[next_++];
        std::string bytes(reinterpret_cast<const char*>(own.data), size_t(own.size));
        const Bytes triplet = CaptionsOf(NumberOf(own));
        const std::string captions = "GA94\3\xC1\xFF" + std::string(triplet.begin(), triplet.end()) + "\xFF";
        // HEVC takes the captions as a SEI message in front of the picture: 0x0E is its length, 3
        // bytes here and the 11 of captions. MPEG-2 takes them as user data, which has to stand
        // before the first slice. The lengths 10 and 4 are given because the strings contain zero
        // bytes.
        if (info_->streams[0].codec->codec_id == AV_CODEC_ID_HEVC)
            bytes.insert(0, std::string("\0\0\1\x4E\1\4\x0E\xB5\0\x31", 10) + captions + "\x80");
        else
            bytes.insert(bytes.find(std::string("\0\0\1\1", 4)), std::string("\0\0\1\xB2", 4) + captions);
        next->packet.reset(av_packet_alloc());
        // av_new_packet sets the fields to their defaults, so times and flags are copied after it.
        av_new_packet(next->packet.get(), int(bytes.size()));
        std::ranges::copy(bytes, next->packet->data);
        av_packet_copy_props(next->packet.get(), &own);
        next->time = FromStreamTime(own.dts, TimeBase());
        return ReadStatus::Ok;
    }

private:
    AVRational TimeBase() const { return info_->streams[0].timeBase; }
    int NumberOf(const AVPacket& packet) const {
        // In a time base of 1/90000 a picture lasts 3600, so a pts 108000 behind the first is
        // picture 30. Rounding takes up times that aren't exact.
        return int(std::lround(double(packet.pts - first_) * av_q2d(TimeBase()) * 25));
    }

    std::shared_ptr<const MediaInfo> info_;
    std::vector<PacketPtr> packets_;
    int64_t first_ = 0;
    size_t next_ = 0;
};

// The pictures that are left out on the way there have theirs too.
TEST(Captions, BehindASeekEachPictureHasItsOwn) {
    for (const char* video :
         {"-c:v mpeg2video -bf 2 -g 12 -sc_threshold 1000000000",
          "-c:v libx265 -preset ultrafast -x265-params bframes=4:b-adapt=0:keyint=20:log-level=0"}) {
        SCOPED_TRACE(video);
        NumberedFilm film(MakeClip({.name = "numbered.ts", .video = video, .soundSeconds = 0}));
        PropertyTree tree;
        ReaderOptions options(tree);
        VideoReader reader(film, 0);
        ASSERT_EQ(reader.Open(options), S_OK);
        // Thirty places in a row reach each position within a group of 12 or 20 pictures. The
        // source goes back before the reader restarts, so that what is read from then on begins at
        // the key frame.
        for (int wanted = 30; wanted < 60; ++wanted) {
            film.GoTo(wanted);
            reader.Restart(film.TimeOf(wanted), false);
            DecodedPicture picture;
            for (int number = wanted; number < wanted + 6; ++number) {
                do ASSERT_EQ(reader.Next(&picture), ReadStatus::Ok);
                while (picture.time < film.TimeOf(number) - kMillisecond);
                const AVFrameSideData* data = av_frame_get_side_data(picture.picture.get(), AV_FRAME_DATA_A53_CC);
                ASSERT_TRUE(data);
                EXPECT_EQ(Bytes(data->data, data->data + data->size), NumberedFilm::CaptionsOf(number)) << wanted;
            }
        }
    }
}

TEST(Captions, MayComeFromAnotherFile) {
    const std::string file =
        MakeFile("cc.scc", "Scenarist_SCC V1.0\n\n00:00:01:00\t9420 9420 c8e9\n\n00:00:03:00\t942c\n");
    Player player(MakeClip({}), "force_cc_file='" + file + "'");
    player.receiver->keepsFrames = true;
    // At 25 frames a second 00:00:01:00 is frame 25 and 00:00:03:00 frame 75. The three pairs take
    // a frame each, and the second field is filled up with 0x80 0x80.
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    for (int frame : {25, 26})    // a command is sent twice
        EXPECT_EQ(TagOf(*frames[frame].frame, "C608"), (Bytes{0x94, 0x20, 0x80, 0x80}));
    EXPECT_EQ(TagOf(*frames[27].frame, "C608"), (Bytes{0xC8, 0xE9, 0x80, 0x80}));
    EXPECT_EQ(TagOf(*frames[28].frame, "C608"), Bytes());
    EXPECT_EQ(TagOf(*frames[75].frame, "C608"), (Bytes{0x94, 0x2C, 0x80, 0x80}));
    EXPECT_EQ(player.Get(u"info::cc_type"), "608");
}

// Television has room for a pair in 25 or 30 frames a second.
TEST(Captions, OfAnotherFileComeWithEverySecondPictureAt50) {
    const std::string file = MakeFile("cc.scc", "Scenarist_SCC V1.0\n\n00:00:00:10\t9420 9420 c8e9 c8e9\n");
    Player player(MakeClip({.name = "fast.mp4", .rate = 50}), "force_cc_file='" + file + "'");
    player.receiver->keepsFrames = true;
    std::vector<int> numbers;
    for (const Taken& taken : player.PlayToEnd())
        if (const Bytes pairs = TagOf(*taken.frame, "C608"); !pairs.empty() && pairs[0] != 0x80)
            numbers.push_back(taken.number);
    ASSERT_EQ(numbers.size(), 4);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(numbers[i], numbers[0] + 2 * i);
}

TEST(Captions, OfADiskThatDoesNotAnswerJoinInLater) {
    const std::string pipe = MakeFile("late.scc", "");
    unlink(pipe.c_str());
    // Opening a pipe to read waits until somebody opens it to write, which nobody does before
    // frame 30.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    Player player(MakeClip({}), "force_cc_file='" + pipe + "' read_file.max_wait=100");
    EXPECT_EQ(player.opened, S_OK);
    const auto reader = player.packer.As<IZHosted_I>();
    EXPECT_EQ(reader->CompanionCheck_I("force_cc_file"), Z_E_TIMEOUT);
    player.receiver->keepsFrames = true;
    player.receiver->onFrame = [&](const Taken& frame) {
        if (frame.number > 30 && reader->CompanionCheck_I("force_cc_file") != S_OK)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));    // each new frame looks for it
        if (frame.number != 30) return S_OK;
        // The reader is waiting in its open, so this one returns. The pipe is opened before its
        // name goes, and a plain file has that name before the write lets the reader go on and
        // open the path again.
        const int writer = open(pipe.c_str(), O_WRONLY | O_CLOEXEC);
        const std::string captions = "Scenarist_SCC V1.0\n\n00:00:01:00\t9420\n\n00:00:03:00\t942c\n";
        unlink(pipe.c_str());
        MakeFile("late.scc", captions);    // it is opened a second time
        EXPECT_EQ(write(writer, captions.data(), captions.size()), captions.size());
        close(writer);
        return S_OK;
    };
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    // Frame 25 had gone by when the captions came; those of frame 75 are in time.
    EXPECT_EQ(TagOf(*frames[25].frame, "C608"), Bytes());
    EXPECT_EQ(TagOf(*frames[75].frame, "C608"), (Bytes{0x94, 0x2C, 0x80, 0x80}));
}

TEST(Captions, OfAnotherFileCountAsTheFilmDoesAt2997) {
    for (const char* start : {"10:00:00:00", "10:00:00;00"}) {
        std::string time = start;
        // Makes it 10:00:01, one second after the start, which is 30 frames in both ways of
        // counting. In ten hours they drift 1080 frames apart, so a mix-up would move the caption
        // far out of this short film.
        time[7] = '1';
        const std::string file = MakeFile("cc.scc", "Scenarist_SCC V1.0\n\n" + time + "\t942c\n");
        Player player(MakeClip({.name = "cc.mov",
                                .frames = 40,
                                .rate = 30000,
                                .rateDivisor = 1001,
                                .more = "-timecode '" + std::string(start) + "'"}),
                      "force_cc_file='" + file + "'");
        player.receiver->keepsFrames = true;
        const std::vector<Taken> frames = player.PlayToEnd();
        size_t with = 0;
        while (with < frames.size() && TagOf(*frames[with].frame, "C608").empty()) ++with;
        EXPECT_EQ(with, 30) << start;
    }
}

// ---- A transport stream with a cue, which no tool writes ----

constexpr int kPacket = 188, kPmtPid = 0x1000, kCuePid = 0x1F0;

// Fills in the length and appends the checksum, in this order because the checksum covers the
// length. Of a section of 17 bytes 14 follow the length, and with the 4 of the checksum it says
// 18.
Bytes WithChecksum(Bytes section) {
    section[1] = static_cast<uint8_t>((section[1] & 0xF0) | (section.size() + 1) >> 8);
    section[2] = static_cast<uint8_t>(section.size() + 1);    // what follows, with the checksum
    const uint32_t crc = av_crc(av_crc_get_table(AV_CRC_32_IEEE), ~0u, section.data(), section.size());
    // av_crc gives this checksum with its first byte lowest, so it goes out from the low end.
    for (int i = 0; i < 4; ++i) section.push_back(static_cast<uint8_t>(crc >> 8 * i));
    return section;
}

// Puts a section into one packet of its own: 5 bytes of header, the section, and 0xFF up to the
// end. There is room for 183 bytes.
std::string SectionPacket(int pid, int counter, const Bytes& section) {
    std::string packet(kPacket, char(0xFF));
    const uint8_t header[] = {0x47, uint8_t(0x40 | pid >> 8), uint8_t(pid), uint8_t(0x10 | (counter & 15)), 0};
    std::memcpy(packet.data(), header, sizeof header);
    std::memcpy(packet.data() + sizeof header, section.data(), section.size());
    return packet;
}

// The table of the program's streams, with one more.
std::string AnnounceCues(const std::string& packet) {
    // Counts on a packet that holds nothing but payload and a section right behind its pointer
    // byte, hence 5.
    const auto* table = reinterpret_cast<const uint8_t*>(packet.data()) + 5;
    const int length = (table[1] & 15) << 8 | table[2], infoLength = (table[10] & 15) << 8 | table[11];
    Bytes section(table, table + 10);
    const uint8_t info[] = {0xF0, 6, 5, 4, 'C', 'U', 'E', 'I'};
    section.insert(section.end(), info, info + sizeof info);
    // The streams lie between the program's old descriptors, which the new one replaces, and the
    // old checksum of 4 bytes, which WithChecksum makes anew.
    section.insert(section.end(), table + 12 + infoLength, table + 3 + length - 4);
    const uint8_t stream[] = {0x86, uint8_t(0xE0 | kCuePid >> 8), uint8_t(kCuePid), 0xF0, 0};
    section.insert(section.end(), stream, stream + sizeof stream);
    // The new table keeps the counter of the packet it replaces, so the stream shows no gap;
    // SectionPacket masks off the other bits.
    return SectionPacket(kPmtPid, packet[3], WithChecksum(section));
}

TEST(Cues, ArriveAsTextOnTheFrameOfTheirTime) {
    const std::string film = ReadWholeFile(
        MakeClip({.name = "cues.ts", .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 1M", .more = "-muxrate 2M"}));
    // A splice command that does nothing.
    const Bytes cue = WithChecksum({0xFC, 0x30, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xF0, 0, 0, 0, 0});
    std::string marked;
    for (size_t at = 0; at < film.size(); at += kPacket) {
        const std::string packet = film.substr(at, kPacket);
        const int pid = (packet[1] & 31) << 8 | uint8_t(packet[2]);
        marked += pid == kPmtPid ? AnnounceCues(packet) : packet;
        // The cue has a pid of its own, so one packet more doesn't disturb the counters of the
        // other streams.
        if (at / kPacket == film.size() / kPacket / 2) marked += SectionPacket(kCuePid, 0, cue);
    }
    Player player(MakeFile("cues.ts", marked));
    player.receiver->keepsFrames = true;
    std::vector<int> found;
    char expected[64];
    av_base64_encode(expected, sizeof expected, cue.data(), static_cast<int>(cue.size()));
    for (const Taken& frame : player.PlayToEnd()) {
        BStr text;
        frame.frame.As<IZFSideData>()->ZFStrGet(u"SCTE-35", text.Put());
        if (text.View().empty()) continue;
        found.push_back(frame.number);
        EXPECT_EQ(text.Utf8(), expected);
    }
    ASSERT_EQ(found.size(), 1);
    // At a constant rate the middle of the bytes is at about 2 s, frame 50; 0.7 s less is 17 or 18
    // frames, which gives 33.
    EXPECT_NEAR(found[0], 33, 8);    // in the middle of the bytes, which come 0.7 s before they are shown
}

}    // namespace
}    // namespace nolvaret
