/*
 * One thread opens a target and reads packets from it into queues, and the decoding threads take
 * them out, waiting where none is there yet. Orders to seek or to connect are left in fields under
 * the reading lock. Run picks them up between reads, a connection before a seek. One condition
 * wakes the reading thread for orders and free room, the other wakes those who wait for packets or
 * for the outcome of a connection. Connect comes first, then Run on the reading thread, while
 * streams are selected and then sought and read on the decoding side.
 */
#include "family/decoder/Demuxer.h"

#include <algorithm>
#include <thread>

#include "family/decoder/Feed.h"
#include "family/decoder/ListedFilms.h"
#include "family/decoder/MediaResults.h"
#include "platform/system/PlainNumbers.h"

namespace nolvaret {
namespace {

using QueuesEnd = PacketQueues::End;

constexpr std::chrono::milliseconds kLongestHeld{50};    // in a decoder, before its stream counts as silent
constexpr int64_t kLateMs = 500;                         // less than what is read ahead lasts
constexpr int64_t kLongestRecognition = 3000;            // ms: of what a feed sends

}    // namespace

// ---- The reading thread ----

HRESULT Demuxer::Connect(bool awaitsSender) {
    const Steps::WaitsForData waits;
    const ReaderOptions& options = *reading_.options;
    // The limit is set once for the whole opening, so repeated calls to a sender that refuses
    // share it and don't each get a new one.
    reading_.time.Begin(IsRemote(reading_.target) ? options.openUrlWait.Get() : options.openFileWait.Get());
    HRESULT hr = Call();
    while (FAILED(hr) && awaitsSender && !reading_.time.IsOver()) {
        std::this_thread::sleep_for(kShortRest);
        hr = Call();
    }
    reading_.edge.EndOpening();
    return hr;
}

HRESULT Demuxer::Call() {
    // Other threads get this pointer from File(), so it is withdrawn before its medium is hung up.
    // After a failed call it stays null, while the old medium stays in media_ and is what the next
    // call opens again.
    file_ = nullptr;
    if (media_) media_->HangUp();
    MediaConnection connection;
    std::shared_ptr<MediaInfo> info;
    SenderPace pace;
    // Two rounds at most. If the feed's tables changed during the first, its result is dropped,
    // even a failure, and the connection is closed and opened anew. The second round counts as it
    // is: a failure is returned, and streams that were found are used although the tables have
    // changed again.
    for (bool isFirst : {true, false}) {
        HRESULT hr = media_ ? media_->Open(&connection) : connection.Open(reading_);
        if (SUCCEEDED(hr)) hr = connection.FindStreams(reading_, &info, &pace);
        // FFmpeg keeps what it found first, while the feed sends something else by now.
        const bool hasChanged = connection.feed && connection.feed->Tables().HasChanged();
        if (FAILED(hr) && !(hasChanged && isFirst)) return hr;
        if (!hasChanged) break;
        if (isFirst) connection.Close();
    }
    std::unique_ptr<OpenMedia> media;
    if (!info->canSeek)
        media = std::make_unique<Feed>(reading_, std::move(connection), info);
    else if (IsFilmList(*connection.media) && connection.file)
        media = std::make_unique<ListedFilms>(reading_, std::move(connection), info);
    else
        media = std::make_unique<Film>(reading_, std::move(connection), info);
    // The new medium takes over from the old one while that still exists; the assignment below
    // destroys it.
    if (media_) media->GoOnBehind(*media_);
    media_ = std::move(media);
    file_ = media_->File();
    // The decoding threads look into the queues, so the new streams are put there under the lock.
    // The info is moved away here, so the medium must have got its own pointer to it before.
    Hold hold(reading_.lock);
    reading_.queues.Open(std::move(info), pace);
    return S_OK;
}

void Demuxer::Run() {
    const PlainNumbers numbers;
    PacketQueues& queues = reading_.queues;
    for (;;) {
        Hold hold(reading_.lock);
        reading_.time.Rest();
        // The thread sleeps while it has no order and nothing to read for: no main stream is
        // selected, the end is reached or the queues are full. An order wakes it in each of these
        // cases.
        while (!reading_.time.IsStopped() && !seek_ && !reconnect_ &&
               (queues.Main() < 0 || queues.GetEnd() != QueuesEnd::Ahead || IsFull()))
            reading_.wanted.wait(hold);
        if (reading_.time.IsStopped()) return;
        // The mark is lowered under the same lock under which Order raises it, so an order that
        // comes while this one is carried out raises it again.
        reading_.time.Order(false);
        const bool reconnect = reconnect_, isLost = isLost_;
        const std::optional<SeekTo> seek = reconnect ? std::nullopt : std::exchange(seek_, std::nullopt);
        const int main = queues.Main();
        // Connecting, seeking and reading may take long, and decoders must be able to take packets
        // meanwhile. So what is needed of the guarded fields was copied before.
        hold.unlock();
        if (reconnect) {
            const HRESULT hr = Connect(isLost);
            hold.lock();
            // Those who wait test reconnect_ and then read connected_, so both are set under the
            // lock before they are woken.
            connected_ = hr;
            reconnect_ = isLost_ = false;
            // A seek ordered before or during the connection is dropped too; whoever wants a
            // certain time has to seek once it is there.
            seek_.reset();
            reading_.arrived.notify_all();
            continue;
        }
        media_->SetMain(main);
        if (seek)
            media_->FindStart(*seek);
        else
            media_->ReadOn();
    }
}

// ---- What it is to do ----

void Demuxer::Order() {
    // Run tests seek_ and reconnect_ when it wakes, so callers set them first and hold the lock
    // through both steps.
    reading_.time.Order(true);
    reading_.wanted.notify_all();
}

void Demuxer::Select(const std::vector<int>& streamIndexes) {
    Hold hold(reading_.lock);
    // If the queues can serve the new choice as they are, nothing is ordered. Otherwise the order
    // below replaces a seek not yet taken up, so a wanted time is to be sought after the
    // selection.
    if (reading_.queues.Select(streamIndexes)) return;
    reading_.queues.Search(true);
    seek_ = SeekTo{kNoTime, 0};    // no jump: on to the next key frame
    Order();
}

void Demuxer::Seek(int64_t time, int64_t lead, int64_t byte) {
    Hold hold(reading_.lock);
    const bool hasSound = reading_.queues.WantsSound();
    hold.unlock();
    // With sound selected, a lead of 0 becomes 200 ms and one of 500 ms stays; without sound it is
    // taken as given. RequestSeek takes the lock itself, so it is let go before.
    RequestSeek({time + kEarly, std::max(lead, hasSound ? kSoundLead : 0), byte});
}

void Demuxer::RequestSeek(const SeekTo& to) {
    Hold hold(reading_.lock);
    seek_ = to;
    soughtTo_ = to.time;
    leftOutTo_ = kNoTime;
    reading_.queues.Clear();
    // Run reads on only while the end is Ahead, so a seek back from the end of a film has to undo
    // that end.
    reading_.queues.SetEnd(QueuesEnd::Ahead);
    // Until the start is found, TakeDue gives nothing, IsSilent doesn't call a stream silent, and
    // WaitForBuffer goes on waiting.
    reading_.queues.Search(true);
    Order();
}

HRESULT Demuxer::Reconnect(bool isLost) {
    // This waits until Run has carried out the order, so Run must be going, and the reading thread
    // itself must not call it.
    Hold hold(reading_.lock);
    reconnect_ = true;
    isLost_ = isLost;
    reading_.queues.Clear();
    Order();
    while (reconnect_ && !reading_.time.IsStopped()) reading_.arrived.wait(hold);
    return reading_.time.IsStopped() ? E_ABORT : connected_;
}

void Demuxer::BeginToConnect() {
    // Returns at once and leaves the outcome to AwaitConnection.
    Hold hold(reading_.lock);
    reconnect_ = true;
    Order();
}

HRESULT Demuxer::AwaitConnection(std::chrono::milliseconds maxWait) {
    // A fixed point in time: being woken for other reasons doesn't lengthen the wait. After
    // S_FALSE the order still stands, and the caller may ask again.
    const auto end = std::chrono::steady_clock::now() + maxWait;
    Hold hold(reading_.lock);
    while (reconnect_ && !reading_.time.IsStopped())
        if (reading_.arrived.wait_until(hold, end) == std::cv_status::timeout) return S_FALSE;
    // With no connection under way this is the result of the last one ordered, and S_OK before the
    // first order.
    return reading_.time.IsStopped() ? E_ABORT : connected_;
}

void Demuxer::MarkPlayed(const std::shared_ptr<const MediaInfo>& info) {
    Hold hold(reading_.lock);
    reading_.queues.SetPlayed(info);
    reading_.wanted.notify_all();
}

void Demuxer::Stop() {
    reading_.time.Stop();
    {
        // A thread may have tested IsStopped and not be asleep yet. Without the lock the
        // notification could fall in between, and that thread would sleep on.
        Hold hold(reading_.lock);
        reading_.arrived.notify_all();
        reading_.wanted.notify_all();
    }
    Hold hold(companionsLock_);
    for (auto& companion : companions_) companion->Stop();
}

void Demuxer::Interrupt(bool interrupt) {
    {
        Hold hold(reading_.lock);
        interrupt_ = interrupt;
        // Only those who wait for packets are woken. The reading thread doesn't test interrupt_
        // and goes on filling the queues.
        reading_.arrived.notify_all();
    }
    Hold hold(companionsLock_);
    for (auto& companion : companions_) companion->Interrupt(interrupt);
}

void Demuxer::AddCompanion(const std::shared_ptr<Demuxer>& companion) {
    Hold hold(companionsLock_);
    companions_.push_back(companion);
    // Stop sets its mark before it goes through the list. So a companion added at the same moment
    // is either found there or stopped here.
    if (reading_.time.IsStopped()) companion->Stop();
}

void Demuxer::RemoveCompanion(const std::shared_ptr<Demuxer>& companion) {
    Hold hold(companionsLock_);
    std::erase(companions_, companion);
}

// ---- Its packets ----

ReadStatus Demuxer::Read(int streamIndex, MediaPacket* packet, int64_t until) {
    Hold hold(reading_.lock);
    PacketQueues& queues = reading_.queues;
    for (;;) {
        // Asked anew after each wait, and before the queues, so an interruption wins over a packet
        // that is there.
        if (IsInterrupted()) return ReadStatus::Interrupted;
        const std::optional<ReadStatus> answer = queues.Answer(streamIndex, until);
        if (answer == ReadStatus::Ok) *packet = GiveOut(streamIndex);
        if (answer) return *answer;
        if (IsLate(until)) return ReadStatus::Nothing;
        FileInput* const file = File();
        // The main stream of a file hasn't reached the time of the seek yet. Say 60 s were sought
        // and a growing recording ends at 55 s: Nothing is answered, and clearing soughtTo_ lets
        // the next call wait for the packet as usual.
        const bool isBefore = file && streamIndex == queues.Main() && soughtTo_ > queues.ShownTo(streamIndex);
        if (isBefore && !queues.IsSearching() && file->AwaitsMore()) {
            soughtTo_ = kNoTime;
            return ReadStatus::Nothing;
        }
        // The reading thread may be asleep over full queues. It has to learn that this stream
        // waits, and then asks again whether they are full.
        queues.Await(streamIndex, until);
        reading_.wanted.notify_all();
        // That data is late, or that a recording has no more for now, need not be notified. In
        // these cases the questions above are asked again after each short rest; otherwise a
        // notification is enough.
        const Steps::WaitsForData waits;
        if (reading_.leavesOutLate || isBefore)
            reading_.arrived.wait_for(hold, kShortRest);
        else
            reading_.arrived.wait(hold);
        queues.EndWait(streamIndex);
    }
}

bool Demuxer::IsSilent(int streamIndex) {
    Hold hold(reading_.lock);
    PacketQueues& queues = reading_.queues;
    if (!queues.IsFeed() || reading_.leavesOutLate) return false;
    auto end = std::chrono::steady_clock::now();
    // Any other stream keeps the present moment as its end, so it is judged by what is queued
    // already.
    if (streamIndex == queues.Main()) end += kLongestHeld;    // one that is to join in holds up nothing
    const Steps::WaitsForData waits;
    for (;;) {
        const bool mayCome =
            queues.GetEnd() == QueuesEnd::Ahead && !queues.IsSearching() && queues.IsWanted(streamIndex);
        if (IsInterrupted() || !mayCome || queues.Next(streamIndex)) return false;
        queues.Await(streamIndex, kNoTime);
        reading_.wanted.notify_all();
        const bool isOver = reading_.arrived.wait_until(hold, end) == std::cv_status::timeout;
        queues.EndWait(streamIndex);
        // A packet may have come just as the time ran out, so the queue is looked at once more.
        if (isOver) return !queues.Next(streamIndex);
    }
}

ReadStatus Demuxer::WaitForBuffer(int64_t duration) {
    const Steps::WaitsForData waits;
    Hold hold(reading_.lock);
    PacketQueues& queues = reading_.queues;
    queues.FillTo(duration);
    reading_.wanted.notify_all();
    // A sender that says nothing for so long is as far ahead by then.
    const auto longest = queues.IsFeed() ? ToDuration(duration) : std::chrono::hours(24);
    // Full queues end the wait even if they hold less than the duration, as the reading thread
    // then rests and nothing more would come. The time limit begins again with each notification:
    // for 2 s of a feed, it takes 2 s without any.
    while (!IsInterrupted() && queues.GetEnd() == QueuesEnd::Ahead && !queues.WasFull() &&
           (queues.IsSearching() || queues.Length() < duration))
        if (reading_.arrived.wait_for(hold, longest) == std::cv_status::timeout) break;
    // The larger goal holds only for this wait and is taken back however it ended.
    queues.FillTo(0);
    return IsInterrupted() ? ReadStatus::Interrupted : ReadStatus::Ok;
}

bool Demuxer::IsLate(int64_t until) {
    // Say a packet is wanted until 10 s and the disk takes 600 ms, more than kLateMs: it is left
    // out, and leftOutTo_ becomes 10 s. Until the newest data reaches that time, further reads are
    // answered at once instead of waiting 500 ms each, and each moves the mark on to its own time.
    if (reading_.queues.Newest() >= leftOutTo_) leftOutTo_ = kNoTime;
    if (!reading_.leavesOutLate || (leftOutTo_ == kNoTime && reading_.time.Taken() <= kLateMs)) return false;
    leftOutTo_ = until;
    return true;
}

bool Demuxer::IsFull() {
    // WasFull tells the previous answer, so it is read before IsFull is asked anew. Only the
    // change to full wakes anyone.
    const bool wasFull = reading_.queues.WasFull(), isFull = reading_.queues.IsFull(NowMs() * kMillisecond);
    if (isFull && !wasFull) reading_.arrived.notify_all();    // ends WaitForBuffer
    return isFull;
}

MediaPacket Demuxer::GiveOut(int streamIndex) {
    Steps::Decoded();
    MediaPacket packet = reading_.queues.Take(streamIndex);
    // Only when this packet ends the fullness can the reading thread be asleep over it, so other
    // packets don't wake it.
    if (reading_.queues.WasFull() && !IsFull()) reading_.wanted.notify_all();
    return packet;
}

bool Demuxer::TakeDue(int streamIndex, int64_t before, MediaPacket* packet) {
    Hold hold(reading_.lock);
    const MediaPacket* const next = reading_.queues.Next(streamIndex);
    // Unlike Read this doesn't wait. A packet exactly at the given time isn't due yet and stays in
    // its queue.
    if (reading_.queues.IsSearching() || !next || next->time >= before) return false;
    *packet = GiveOut(streamIndex);
    return true;
}

int64_t Demuxer::EndOf(int streamIndex) const {
    Hold hold(reading_.lock);
    return reading_.queues.ShownTo(streamIndex);
}

int64_t Demuxer::NextTime(int streamIndex) const {
    Hold hold(reading_.lock);
    const MediaPacket* const next = reading_.queues.Next(streamIndex);
    return next ? next->time : kNoTime;
}

// ---- What is known of it ----

PacketQueues::End Demuxer::End() const {
    Hold hold(reading_.lock);
    return reading_.queues.GetEnd();
}

bool Demuxer::IsNetwork() const {
    Hold hold(reading_.lock);
    return reading_.queues.IsFeed();
}

bool Demuxer::HasJustBegun() const {
    // Zero means that no sender has answered yet. After an answer at 10000 ms this holds up to
    // 12999 ms.
    return reading_.answeredAt != 0 && NowMs() - reading_.answeredAt < kLongestRecognition;
}

// A decoder waits for data, and the disk has given none for too long, whatever it has answered.
bool Demuxer::IsDiskSilent() const {
    return !IsRemote(reading_.target) && reading_.time.Silence() > reading_.options->readFileWait.Get() &&
           !IsNetwork() && reading_.IsAwaited();
}

StreamSignal Demuxer::Signal() const {
    // Asked before the lock is taken, as IsNetwork takes it itself.
    if (IsDiskSilent()) return StreamSignal::Lost;
    Hold hold(reading_.lock);
    return SignalOf(reading_.queues);
}

// A feed comes no faster than it plays. What is sent at once would be the same at the next call.
StreamSignal Demuxer::SignalOf(const PacketQueues& queues) const {
    // The order of the End values matters: those beyond Whole stand for reading that was broken
    // off.
    const QueuesEnd end = queues.GetEnd();
    // This comes before the last result, so a lost sender that is being called again shows as
    // Connecting even if an earlier call failed.
    if (reconnect_ && isLost_) return StreamSignal::Connecting;
    if (FAILED(connected_)) return StreamSignal::Gone;
    if (!queues.IsFeed())
        return end > QueuesEnd::Whole                                 ? StreamSignal::Gone
               : end == QueuesEnd::Ahead || IsRemote(reading_.target) ? StreamSignal::Good
                                                                      : StreamSignal::Whole;
    // What a playlist names next is there already, and others have to be called anew.
    const bool goesOn = end == QueuesEnd::Changed && queues.Info()->bringsSegments;
    if (end > QueuesEnd::Whole) return goesOn ? StreamSignal::Good : StreamSignal::Lost;
    const bool isLive = queues.Pace().IsLive(NowMs() * kMillisecond);
    // A live sender isn't expected to finish, so its end counts as hanging up; for other streams
    // it means that all has come.
    if (end == QueuesEnd::Whole) return isLive ? StreamSignal::HungUp : StreamSignal::Whole;
    if (isLive || queues.Info()->isUnstoppable || queues.Info()->bringsSegments) return StreamSignal::Good;
    // A stream that isn't live counts as Ahead until its pace is settled, and as Whole from then
    // on.
    return queues.Pace().IsSettled() ? StreamSignal::Whole : StreamSignal::Ahead;
}

MediaFigures Demuxer::Figures() const {
    MediaFigures figures;
    FileInput* const file = File();
    const LiveEdge::Known newest = reading_.edge.Newest();
    // Signal takes the reading lock itself, so it is asked before the lock is held for the figures
    // of the queues.
    figures.signal = static_cast<int64_t>(Signal());
    figures.hasJustBegun = HasJustBegun();
    figures.newestSegment = newest.end;
    figures.newestSince = newest.since;
    figures.hasStopped = reading_.edge.HasStopped();
    figures.grows = reading_.isArriving || (file && file->Grows());
    figures.isRewritten = file && file->IsRewritten();

    Hold hold(reading_.lock);
    PacketQueues& queues = reading_.queues;
    const MediaInfo& media = *queues.Info();
    const MediaProgram& program = media.Program(reading_.options->program.Get());
    figures.bitRate = std::max<int64_t>(0, media.bitRate);
    // Covers count as video tracks too: one picture stream and one cover make 2.
    figures.videoTracks = std::ssize(program.pictures) + std::ssize(program.covers);
    figures.audioTracks = std::ssize(program.sound);
    figures.subtitleTracks = std::ssize(program.subtitles);
    // A medium without real programs reports 0, whatever its list holds.
    figures.programs = media.hasPrograms ? std::ssize(media.programs) : 0;
    figures.isNetwork = queues.IsFeed();
    figures.isUnstoppable = media.isUnstoppable;
    figures.bringsSegments = media.bringsSegments;
    figures.buffered = queues.Length();
    figures.bufferedVideo = queues.LengthOf(AVMEDIA_TYPE_VIDEO);
    figures.bufferedAudio = queues.LengthOf(AVMEDIA_TYPE_AUDIO);
    figures.bufferedData = queues.LengthOf(AVMEDIA_TYPE_DATA);
    figures.bufferedSubtitles = queues.LengthOf(AVMEDIA_TYPE_SUBTITLE);
    const PacketQueues::Rates rates = queues.AverageRates();
    figures.videoRate = RoundToInt64(rates.video);
    figures.audioRate = RoundToInt64(rates.audio);
    figures.dataRate = RoundToInt64(rates.data);
    return figures;
}

}    // namespace nolvaret
