/*
 * Opens a file or network stream and finds out which streams can be offered, and in what format,
 * before playback. FindStreams() connects the demuxer, starts the thread that runs it and goes
 * through the programs; AddProgram() has Probe() decode first pictures. Pictures go straight into
 * streams_, while sound is gathered apart and appended last, once its number is limited and its
 * format settled. The probes share options_ and the demuxer, so they must run one after another.
 */
#include "family/filters/SplitFile.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "family/decoder/FrameBuilder.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/SourceTimecode.h"
#include "family/decoder/SpanReader.h"

namespace nolvaret {
namespace {

constexpr size_t kMostSoundStreams = 16;

// The options are built on the tree, so one allocation holds both. The pointer returned leads to
// the options but shares ownership of the whole, which keeps the tree alive as long as they are in
// use.
std::shared_ptr<ReaderOptions> DefaultOptions() {
    struct WithTree {
        PropertyTree tree;
        ReaderOptions options{tree};
    };
    const auto both = std::make_shared<WithTree>();
    return {both, &both->options};
}

// Of the item's options only the limits count: the builder of the graph chooses the streams.
std::shared_ptr<ReaderOptions> OptionsFor(const LoadTerms& terms) {
    // The item's options are read into a set of their own, from which only the waits and the
    // network buffer limit are copied.
    const std::shared_ptr<ReaderOptions> given = DefaultOptions(), options = DefaultOptions();
    given->Replace(terms.options);
    for (const auto limit : {&ReaderOptions::openFileWait, &ReaderOptions::readFileWait, &ReaderOptions::readUrlWait})
        ((*options).*limit).Set(((*given).*limit).Get());
    options->netBufferMax.Set(given->netBufferMax.Get());
    const auto spent =
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - terms.began);
    // Time spent since the load began counts against the wait: of 10000 ms, 7000 are left after
    // 3000.
    options->openUrlWait.Set(given->openUrlWait.Get() - static_cast<int32_t>(spent.count()));
    return options;
}

}    // namespace

SplitFile::~SplitFile() {
    // The demuxer is told to stop first, so that Run() can return and the thread can end.
    if (demuxer_) demuxer_->Stop();
    reading_.Stop(kReadingEnds);
}

HRESULT SplitFile::Open(const std::string& path, const LoadTerms& terms) {
    if (terms.abort.stop_requested()) return E_ABORT;
    options_ = OptionsFor(terms);
    demuxer_ = std::make_shared<Demuxer>(path, options_, true);
    // Set up only once demuxer_ exists: if the stop was requested meanwhile, the callback runs
    // right here in the constructor. Otherwise it runs on the thread that requests the stop, while
    // this one may be waiting in FindStreams().
    const std::stop_callback onAbort(terms.abort, [this] { demuxer_->Stop(); });
    const HRESULT hr = FindStreams();
    // An abort hides whatever result the stopped demuxer led to.
    return terms.abort.stop_requested() ? E_ABORT : hr;
}

HRESULT SplitFile::FindStreams() {
    HRESULT hr = demuxer_->Connect();
    if (FAILED(hr)) return hr;
    demuxer_->KeepBeginning();    // the probes use up packets that a stream won't send again
    // The thread's function holds its own reference to the demuxer.
    hr = reading_.Start("splitter read", [demuxer = demuxer_](ThreadControl&) { demuxer->Run(); });
    if (FAILED(hr)) return hr;
    info_ = demuxer_->Info();

    // One program that can't be played leaves the others.
    std::vector<SplitStream> sound;
    // hr keeps the first failure, but it is returned only if no stream is found at all.
    for (int number = 0; number < std::ssize(info_->programs); ++number)
        if (HRESULT added = AddProgram(number, &sound); SUCCEEDED(hr)) hr = added;
    sound.resize(std::min(sound.size(), kMostSoundStreams));
    for (SplitStream& stream : sound) {
        // The sink takes no second rate or width.
        const AVCodecParameters& first = *sound.front().description.Stream().codec;
        const int channels = stream.description.Stream().codec->ch_layout.nb_channels;
        // Each stream keeps its own number of channels but gets the rate and sample width of the
        // first one in the list.
        stream.description.audio = {channels, first.sample_rate, SoundBitsOf(first), 0};
        streams_.push_back(stream);
    }
    if (streams_.empty()) return FAILED(hr) ? hr : MEDIA_E_NOT_PLAYABLE;
    return S_OK;
}

HRESULT SplitFile::AddProgram(int number, std::vector<SplitStream>* sound) {
    const MediaProgram& program = info_->programs[number];
    // Past this check a program without pictures must have a track that isn't silent, with at
    // least one stream: firstSound is used below without another test.
    if (!program.HasContent()) return S_OK;
    const auto describe = [&](int streamIndex) { return SplitStream{{}, {info_, options_, streamIndex}}; };

    const auto firstSound = std::ranges::find(program.sound, false, &SoundTrack::isSilent);
    SplitStream first = describe(program.pictures.empty() ? firstSound->streams[0] : program.pictures[0]);
    // The first stream stands for the program: if its probe fails, the program adds nothing, and
    // its origin and duration are also those given to the sound.
    if (HRESULT hr = Probe(number, 0, &first); FAILED(hr)) return hr;
    for (int track = 0; track < std::ssize(program.pictures); ++track) {
        SplitStream stream = track == 0 ? first : describe(program.pictures[track]);
        // Track 0 has its result from above. A later track that fails is left out without ending
        // the program.
        const bool isProbed = track == 0 || SUCCEEDED(Probe(number, track, &stream));
        if (isProbed && stream.description.video.nWidth > 0) Add(std::move(stream), program, &streams_);
    }
    for (const SoundTrack& track : program.sound) {
        if (track.isSilent) continue;
        for (int streamIndex : track.streams)
            Add({{}, describe(streamIndex).description, first.origin, first.duration}, program, sound);
    }
    return S_OK;
}

// Pictures that can't be decoded get no format.
HRESULT SplitFile::Probe(int program, int videoTrack, SplitStream* stream) {
    // Set before the readers are made, because the SpanReader works from these same options.
    options_->program.Set(program);
    options_->videoTrack.Set(videoTrack);
    // Only the very first probe reads on from where the demuxer stands. Each later one selects its
    // stream and goes back: a network source to the beginning that was kept, a file by a seek to
    // its start.
    if (!std::exchange(isAtStart_, false)) {
        demuxer_->Select({stream->description.streamIndex});
        if (demuxer_->IsNetwork())
            demuxer_->Rewind(Demuxer::Beginning::Keep);
        else
            demuxer_->Seek(info_->start, 0);
    }
    SoundReader sound(*demuxer_);
    SpanReader spans(*demuxer_, sound, options_);
    if (HRESULT hr = spans.Open(0, false, true); FAILED(hr)) return hr;
    stream->origin = spans.Origin();
    stream->duration = spans.Duration();
    // For a stream without pictures the origin and duration are all that is wanted, and the video
    // format stays unset.
    if (!spans.HasPictures()) return S_OK;
    Span span;
    if (spans.Next(&span) != ReadStatus::Ok || !span.picture) return MEDIA_E_NOT_PLAYABLE;
    stream->description.video = FrameBuilder(eZFCC_Default).Describe(span);
    // Once a probe has yielded a timecode, later ones don't replace it.
    if (timecode_.empty()) {
        SourceTimecode timecode;
        timecode.Set(info_->timecode, spans.FirstPicture(), av_q2d(span.rate), info_->timecodeRate);
        timecode.TakeFrom(*span.picture, span.start, av_q2d(span.rate), false);
        timecode_ = timecode.Start();
    }
    return S_OK;
}

// The builder of a graph chooses the tracks of a transport stream by these names. Programs may share a stream.
void SplitFile::Add(SplitStream stream, const MediaProgram& program, std::vector<SplitStream>* list) const {
    const auto isSame = [&](const SplitStream& other) {
        return other.description.streamIndex == stream.description.streamIndex;
    };
    if (std::any_of(list->begin(), list->end(), isSame)) return;
    // With programs a name reads like "Video PID 256 (Pr 1)". Without them the number is the place
    // in its own list, so "Video 1" and "Audio 1" can stand side by side.
    stream.name = stream.description.IsPictures() ? "Video " : "Audio ";
    if (info_->hasPrograms)
        stream.name +=
            "PID " + std::to_string(stream.description.Stream().id) + " (Pr " + std::to_string(program.number) + ")";
    else
        stream.name += std::to_string(list->size() + 1);
    list->push_back(std::move(stream));
}

}    // namespace nolvaret
