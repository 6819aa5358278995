/*
 * Runs one media source at a time for the client at the other end of a link, with two threads. The
 * listener in Run receives messages, sends the status and acts at once on what can't wait, such as
 * Interrupt and Stop; the rest it leaves in request_ and wakes the worker. The worker in Work
 * takes the request out, reads or closes the source without holding lock_, and sends the answer.
 * An Opening is made by the listener on Open and lives until the worker has handled Close.
 */
#include "family/server/MediaServer.h"

#include <malloc.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdlib>
#include <thread>
#include <utility>

#include "family/decoder/MediaMessages.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/Steps.h"
#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kStatusEvery = 100ms;
constexpr auto kTrimAfter = 1s;    // without a request: an item that is paused or prepared may wait for hours

// Damaged data may have spoilt memory without a crash, and the next file would pay for it.
std::atomic<bool> metDamage{false};
// Set by the listener on Stop and Close and cleared by the next Open, so that errors during a stop
// don't count as damage.
std::atomic<bool> isStopping{false};    // FFmpeg complains about that too

// FFmpeg may call this on its own threads, hence the atomics. Lower levels are graver, and the
// bits above the low byte can carry a colour, so they are masked off: an error (16) counts, a
// warning (24) doesn't.
void NoteComplaint(void*, int level, const char*, va_list) {
    if (level >= 0 && (level & 0xFF) <= AV_LOG_ERROR && !isStopping) metDamage = true;
}

}    // namespace

// The fields are taken in the order in which they lie in the message. The source shares the
// options object, which Take refills when an Options message comes.
MediaServer::Opening::Opening(Message& request) {
    std::string target = request.TakeText();
    const auto wanted = request.Take<WantedFormat>();
    const bool waitsForGrowth = request.TakeFlag();
    const auto known = request.Take<LiveEdge::Known>();
    options->FromList(TakeOptions(request));
    source.emplace(std::move(target), options, wanted, waitsForGrowth);
    source->BeginBehind(known);
    if (waitsForGrowth) source->EndWhereOverwritten();    // its client opens it anew there
}

// The result of ComCall is dropped: if Next doesn't get as far as returning a status, the reading
// keeps the NoMemory that it starts with.
MediaServer::Reading MediaServer::Opening::Read(const Steering& steering) {
    Reading reading;
    ComCall([&] {
        reading.status = source->Next(steering, &reading.frame);
        return S_OK;
    });
    return reading;
}

MediaServer::MediaServer(Descriptor socket) : link_(std::move(socket)), frames_(MakeFrameExporter()) {
    frames_->HoldAllPictures();
    av_log_set_callback(NoteComplaint);
}

// ---- The listening thread ----

void MediaServer::Run() {
    std::thread worker([this] { Work(); });
    link_.Send(MakeGreeting());
    for (Clock::time_point statusDue = Clock::now();;) {
        Hold hold(lock_);
        if (Clock::now() >= statusDue) {
            TellStatus(false);
            statusDue = Clock::now() + kStatusEvery;
        }
        // Rounded up, as a wait cut down to zero would make the loop spin until the status is due.
        // Without an opening there is no status to tell, and only a message needs to end the wait.
        const Link::Timeout wait = opening_ ? std::chrono::ceil<Link::Timeout>(statusDue - Clock::now()) : 1h;
        hold.unlock();
        Message message;
        const Link::Received received = link_.Receive(&message, wait);
        if (received == Link::Received::Ended) break;
        if (received == Link::Received::Message) Take(std::move(message));
    }
    {
        Hold hold(lock_);
        // Joining could wait forever for a worker that is stuck in the source. isClosing_ covers
        // the time when Close has already emptied opening_ but is still at work.
        if (opening_ || isClosing_) _exit(EXIT_SUCCESS);
        ends_ = true;
        wake_.notify_one();
    }
    worker.join();
}

void MediaServer::Take(Message message) {
    Hold hold(lock_);
    if (message.Is(MediaMessage::Open) && !opening_) {
        isStopping = false;
        // Takes its own fields off the message; the number and the descriptor stay in it for the
        // worker's Open and Answer.
        opening_ = std::make_unique<Opening>(message);
        TellStatus(true);
    }
    if (!opening_) return;    // it crossed the answer to Close
    LocalSource& source = *opening_->source;
    if (message.Is(MediaMessage::Options)) return opening_->options->FromList(TakeOptions(message));
    // Any later request clears this again, and the worker passes it on to the source before it
    // begins that request.
    isInterrupted_ = message.Is(MediaMessage::Interrupt);
    // Done here and not by the worker, which may itself be inside the reading that is to end.
    if (isInterrupted_) return source.Interrupt(true);
    if (message.Is(MediaMessage::Stop) || message.Is(MediaMessage::Close)) {
        isStopping = true;
        source.Stop();
    }
    if (message.Is(MediaMessage::Stop)) return;
    request_ = std::move(message);
    hold.unlock();
    wake_.notify_one();
}

void MediaServer::TellStatus(bool always) {
    if (!opening_ || (!always && link_.HasUnsent())) return;    // the client isn't reading
    MediaStatus status = opening_->source->Status();
    const uint64_t steps = Steps::Count();
    // Compares with what was told last, by this method or by Answer, so an unchanged state isn't
    // sent again.
    if (!always && steps == toldSteps_ && status == toldStatus_) return;
    Message message(MediaMessage::Status);
    PutStatus(toldSteps_ = steps, toldStatus_ = std::move(status), message);
    link_.Send(std::move(message));
}

// ---- The working thread ----

// An exception ends the process, and the client deals with that like any other crash.
void MediaServer::Work() {
    BeginThread("media decode");
    for (;;) {
        Hold hold(lock_);
        AwaitRequest(hold);
        if (ends_) return;
        // Moving out of the optional alone would leave it engaged, and AwaitRequest would find the
        // same request again.
        Message request = *std::exchange(request_, std::nullopt);
        // Stays valid without the lock, since only Close, on this same thread, takes the opening
        // away.
        Opening& opening = *opening_;
        opening.source->Interrupt(isInterrupted_);    // only now: until here it may have ended a reading ahead
        hold.unlock();

        if (request.Is(MediaMessage::Open)) {
            Open(opening, request);
        } else if (request.Is(MediaMessage::Next)) {
            Next(opening, request);
        } else if (request.Is(MediaMessage::Buffer)) {
            opening.source->WaitForBuffer(request.Take<int64_t>());
            Answer(request, [](Message&) {});
        } else {
            // Options, Interrupt and Stop have already ended in Take and don't get here.
            Close(request);
        }
    }
}

// Waits up to kTrimAfter first, then gives free heap memory back to the system once and waits
// without a limit. While requests keep coming sooner than that, nothing is trimmed.
void MediaServer::AwaitRequest(Hold& hold) {
    const Clock::time_point trimDue = Clock::now() + kTrimAfter;
    while (!request_ && !ends_ && Clock::now() < trimDue) wake_.wait_until(hold, trimDue);
    if (request_ || ends_) return;
    // Trimming can take a while and mustn't hold up the listener. A request may come meanwhile
    // with nobody waiting for the signal, so the loop below checks before it waits.
    hold.unlock();
    malloc_trim(0);
    hold.lock();
    while (!request_ && !ends_) wake_.wait(hold);
}

// Puts the current status first, then what fill adds. The fill runs with lock_ held, so it may
// change guarded members but mustn't lock again.
template <class Fill>
void MediaServer::Answer(const Message& request, Fill fill) {
    Message answer(MediaMessage::Answer, request.number);
    {
        Hold hold(lock_);
        toldStatus_ = opening_ ? opening_->source->Status() : MediaStatus();
        PutStatus(toldSteps_ = Steps::Count(), toldStatus_, answer);
        fill(answer);
        link_.Send(std::move(answer));
    }
    link_.Flush(kStatusEvery);    // much sound takes several turns; after this time the listener goes on with it
}

void MediaServer::Open(Opening& opening, const Message& request) {
    // A descriptor that came along becomes the working directory, from which relative names are
    // then resolved. If that fails, the source isn't opened.
    HRESULT hr = !request.descriptor || fchdir(request.descriptor.Get()) == 0 ? S_OK : E_ACCESSDENIED;
    if (SUCCEEDED(hr)) hr = ComCall([&] { return opening.source->Open(); });
    if (hr == MEDIA_E_NOT_PLAYABLE && !isStopping) metDamage = true;
    Answer(request, [&](Message& answer) { answer.Put(hr); });
}

void MediaServer::Next(Opening& opening, Message& request) {
    frames_->TakeReturns(request);
    const Steering steering = TakeSteering(request);
    std::optional<Reading> reading = std::exchange(opening.ahead, std::nullopt);
    // The frame read ahead fits only if the client goes straight on; after any other steering it
    // is dropped and the source is read anew.
    if (!reading || !steering.GoesOn()) reading = opening.Read(steering);
    const bool hasFrame = reading->status == ReadStatus::Ok;
    Answer(request, [&](Message& answer) {
        answer.Put(reading->status);
        if (!hasFrame) return;
        if (FAILED(frames_->PutFrame(reading->frame.frame.Get(), answer))) _exit(EXIT_FAILURE);
        answer.PutFlag(reading->frame.isFiller);
        answer.PutFlag(reading->frame.isOld);
    });
    // The decoder doesn't stand still while answer and request cross. A stream couldn't go back to a dropped frame.
    if (steering.wantsMore && hasFrame && !reading->frame.isLast && !opening.source->IsNetwork()) {
        // Lets go of the frame just sent before the next one is decoded.
        reading.reset();
        opening.ahead = opening.Read({});
    }
}

void MediaServer::Close(Message& request) {
    frames_->TakeReturns(request);
    std::unique_ptr<Opening> opening;
    {
        Hold hold(lock_);
        // From here on the listener finds no opening and leaves the source alone, so it can be
        // closed without the lock.
        opening.swap(opening_);
        isClosing_ = true;
    }
    if (!opening->source->Close()) _exit(EXIT_FAILURE);    // its reading thread hangs
    opening.reset();
    // The directory is changed first, so that it happens after damage too. metDamage is never
    // cleared: once set, every later Close reports this process as unfit.
    const bool isFit = chdir("/") == 0 && !metDamage;    // an idle server keeps no disk busy
    Answer(request, [&](Message& answer) REQUIRES(lock_) {
        isClosing_ = false;
        answer.PutFlag(isFit);
        frames_->PutGiveUp(answer);
    });
}

}    // namespace nolvaret
