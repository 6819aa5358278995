/*
 * Takes events and frames from playlists and tells the waiting thread when to stop. OnEvent and
 * OnFrame change the state under one mutex and wake Wait; OnFrame passes frames to Show until
 * there are enough. Failures met in these callbacks are kept, and Finish throws the first one
 * after closing the recording.
 */
#include "Viewer.h"

#include <chrono>
#include <csignal>
#include <iostream>

#include "Check.h"
#include "FrameText.h"
#include "PictureFile.h"

using namespace nolvaret;

namespace {

constexpr int64_t kSecond = 10'000'000;    // in 100 ns

// A signal handler may write such a variable, but may not lock a mutex or notify a condition
// variable.
volatile std::sig_atomic_t isToldToEnd = 0;

// Ctrl-C and the like end it as enough frames do, so that the recording is whole.
void EndWhenTold() {
    for (int signal : {SIGINT, SIGTERM, SIGHUP, SIGPIPE})
        if (std::signal(signal, [](int) { isToldToEnd = 1; }) == SIG_IGN) std::signal(signal, SIG_IGN);    // by nohup
}

}    // namespace

// Show checks the limits only after taking a frame, so a limit of zero has to count as reached
// from the start.
Viewer::Viewer(const Options& options) : options_(options), hasEnough_(options.frames == 0 || options.seconds == 0) {
    if (!options.recording.empty()) recorder_.emplace(options.recording);
    EndWhenTold();
}

HRESULT Viewer::OnEvent(int64_t wants, const char16_t* channel, const char16_t* event, const char16_t* param,
                        IUnknown*) {
    const std::string name = ToUtf8(event), text = ToUtf8(param);
    std::lock_guard hold(lock_);
    // With --relay the first playlist calls without End, so its end doesn't stop the second one.
    if ((wants & End) && name == "EOL") hasEnded_ = true;    // end of list
    changed_.notify_all();
    if (!(wants & Events)) return S_OK;
    std::cout << "event " << name << ' ' << text << std::endl;
    if (text.starts_with("error")) Fail(name + ' ' + text);
    // The list passes over what it can't open any more.
    if (name == "openfailed")
        Fail(ToUtf8(channel) + ": " + Explain(static_cast<HRESULT>(std::stoul(text, nullptr, 16))));
    return S_OK;
}

HRESULT Viewer::OnFrame(int64_t wants, const char16_t*, IUnknown* frame) {
    if (!(wants & Frames)) return S_OK;
    std::lock_guard hold(lock_);
    // Frames that arrive after the limit are dropped, so the count and the recording stop there.
    if (hasEnough_) return S_OK;
    try {
        Show(QueryFor<IZFFrame>(frame).Get());
    } catch (const std::exception& error) {    // none may pass through the engine
        Fail(error.what());
        hasEnough_ = true;
    }
    changed_.notify_all();
    return S_OK;
}

void Viewer::Show(IZFFrame* frame) {
    Z_TIME time{};
    frame->ZFTimeGet(&time);
    // Counted before it is used, so the first frame is number 1.
    ++frames_;
    duration_ += time.rtEndTime - time.rtStartTime;

    if (options_.listsFrames) std::cout << "frame " << frames_ << ' ' << DescribeFrame(frame) << '\n';
    if (recorder_) recorder_->Write(frame);
    if (auto picture = options_.pictures.find(frames_); picture != options_.pictures.end())
        WritePicture(frame, picture->second);
    // With -t 2 the limit is 20000000; frames of 400000 reach it at the 50th.
    hasEnough_ = frames_ >= options_.frames || static_cast<double>(duration_) >= options_.seconds * kSecond;
}

// Callers hold the lock already, and std::mutex can't be locked twice by one thread.
void Viewer::Fail(const std::string& why) {
    if (failure_.empty()) failure_ = why;
}

bool Viewer::HasEnough() {
    std::lock_guard hold(lock_);
    return hasEnough_ || isToldToEnd;
}

bool Viewer::HasEnded() {
    std::lock_guard hold(lock_);
    return hasEnded_;
}

void Viewer::Wait() {
    std::unique_lock hold(lock_);
    // A signal's handler can't wake us.
    while (!hasEnough_ && !hasEnded_ && !isToldToEnd) changed_.wait_for(hold, std::chrono::milliseconds(50));
}

void Viewer::Finish() {
    std::lock_guard hold(lock_);
    // Keeps a late frame from reaching the closed recorder.
    hasEnough_ = true;
    if (recorder_) recorder_->Close();
    // Frames are counted without gaps, so testing the highest number is enough.
    if (!options_.pictures.empty() && options_.pictures.rbegin()->first > frames_)
        Fail("there was no frame " + std::to_string(options_.pictures.rbegin()->first));
    if (!failure_.empty()) throw std::runtime_error(failure_);
}

void Viewer::PrintTotal() {
    std::lock_guard hold(lock_);
    std::cout << "frames=" << frames_ << " seconds=" << static_cast<double>(duration_) / kSecond << std::endl;
}
