/*
 * Compares the time of each picture with the one its number leads to, and reports a key frame that
 * is off as a joint. The numbers come from FFmpeg's parser, or for MPEG-2 from the groups'
 * timecode. Every packet has to pass through IsJointAt in order, since each one moves the state
 * on.
 */
#include "family/decoder/JointFinder.h"

#include <algorithm>
#include <cmath>

namespace nolvaret {
namespace {

// Pictures that come at no even rate say nothing about the next one, nor do groups whose timecode stands. So many have
// to follow each other until they do.
constexpr int kPicturesToBelieve = 5, kGroupsToBelieve = 2;

}    // namespace

JointFinder::JointFinder(const AVCodecParameters& codec) : codec_(codec) {
    const bool isNumbered = codec.codec_id == AV_CODEC_ID_H264 || codec.codec_id == AV_CODEC_ID_HEVC;
    if (!isNumbered && codec.codec_id != AV_CODEC_ID_MPEG2VIDEO) return;
    read_.reset(avcodec_alloc_context3(nullptr));
    if (!read_ || avcodec_parameters_to_context(read_.get(), &codec) < 0) return;
    parser_.reset(av_parser_init(codec.codec_id));
    // Each packet holds a whole picture, so the parser needn't wait for the next to find its end.
    if (parser_) parser_->flags |= PARSER_FLAG_COMPLETE_FRAMES;
    if (!isNumbered) doubt_ = kGroupsToBelieve;
}

bool JointFinder::IsJointAt(const AVPacket& packet) {
    if (!parser_) return false;
    uint8_t* data = nullptr;
    int size = 0;
    av_parser_parse2(parser_.get(), read_.get(), &data, &size, packet.data, packet.size, packet.pts, packet.dts,
                     packet.pos);
    const bool isKey = packet.flags & AV_PKT_FLAG_KEY, hasGroups = codec_.codec_id == AV_CODEC_ID_MPEG2VIDEO;
    const Place next{packet.pts, hasGroups ? groups_.Read(packet, read_->framerate) : parser_->output_picture_number};
    if (next.time == AV_NOPTS_VALUE) return false;
    if (last_.time == AV_NOPTS_VALUE || (isKey && BeginsSequence(packet, codec_))) {
        first_ = last_ = next;
        return false;
    }
    const bool follows = Follows(next) || (step_ == 0 && !isKey);    // the second picture tells the step
    const bool isJoint = isKey && !follows && doubt_ == 0;
    // After a break the step is measured anew, from the joint itself or from the picture before.
    if (!follows) first_ = isJoint ? next : last_;
    last_ = next;
    // Measured from first_ and not from the last picture, so rounded times even out.
    if (next.number != first_.number) step_ = double(next.time - first_.time) / double(next.number - first_.number);
    if (follows)
        doubt_ = std::max(0, doubt_ - (isKey || !hasGroups));
    else if (!isJoint || hasGroups)
        doubt_ = hasGroups ? kGroupsToBelieve : kPicturesToBelieve;
    return isJoint;
}

bool JointFinder::Follows(const Place& next) const {
    const double expected = double(last_.time) + step_ * double(next.number - last_.number);
    // With a step of 3600, a picture expected at 93600 follows at 92000 but not at 97200. With a
    // step of 0 none does, hence the exception for the second picture.
    return std::abs(double(next.time) - expected) < std::abs(step_) / 2;
}

}    // namespace nolvaret
