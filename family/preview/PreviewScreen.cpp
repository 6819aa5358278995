/*
 * Shows pictures in a window at the time each is due. Open starts a thread whose Painter connects,
 * creates the window and then loops; other threads only leave pictures and cursors in the Mailbox
 * and signal. The Painter takes them out, draws, and sleeps until the next due time, a signal or
 * traffic from the server. The Mailbox is shared by the screen and the thread, so a thread that
 * had to be let go still has valid memory.
 */
#include "family/preview/PreviewScreen.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>

#include <atomic>
#include <deque>
#include <optional>
#include <utility>

#include "family/preview/XWindow.h"
#include "platform/system/ComCall.h"
#include "video/Convert.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

constexpr uint32_t kOpenTimeoutMs = 5000, kCloseTimeoutMs = 1000;
constexpr size_t kMostPictures = 128;    // more than the longest sound buffer holds back

// The connection's socket under a descriptor of its own, which another thread can use at any time.
class ServerSocket final : public SystemWaitable {
public:
    explicit ServerSocket(int socket) : SystemWaitable(fcntl(socket, F_DUPFD_CLOEXEC, 0)) {}
    // Acts on the connection itself, so calls that block on the original descriptor end too.
    void Shutdown() { shutdown(descriptor_, SHUT_RDWR); }
};

// Writing to a server that has gone would end the host program.
void BlockBrokenPipeSignal() {
    // The mask belongs to this thread alone, and the host's other threads keep theirs.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}    // namespace

// What the drawing thread and the others tell each other.
class PreviewScreen::Mailbox {
public:
    struct Work {
        std::optional<ScreenPicture> picture;
        std::optional<eZCursorType> cursor;
        // Filled in only when the first picture isn't due yet. It stays kForever when the queue is
        // empty, and also when a picture is handed out.
        uint32_t nextInMs = kForever;
    };

    void Put(ScreenPicture picture) {
        Hold hold(lock_);
        pictures_.push_back(std::move(picture));
        DropLate(Clock::now());
    }
    void SetCursor(eZCursorType cursor) {
        Hold hold(lock_);
        cursor_ = cursor;
    }
    Work Take() {
        const Clock::time_point now = Clock::now();
        Hold hold(lock_);
        Work work;
        work.cursor = std::exchange(cursor_, std::nullopt);
        DropLate(now);
        if (pictures_.empty()) return work;
        if (pictures_.front().due > now) {
            // Rounded up: a picture due in 0.4 ms gives a wait of 1 ms. Rounding down would give
            // 0, and the thread would spin until the due time.
            work.nextInMs = std::chrono::ceil<std::chrono::milliseconds>(pictures_.front().due - now).count();
            return work;
        }
        work.picture = std::move(pictures_.front());
        pictures_.pop_front();
        return work;
    }

    ServerSocket& SetSocket(int socket) {
        Hold hold(lock_);
        // The reference stays valid for the thread, since socket_ is set once and never cleared,
        // and the thread holds the mailbox.
        return socket_.emplace(socket);
    }
    // Ends any X call of the thread, and takes the window away. False while the thread is still connecting.
    bool Disconnect() {
        Hold hold(lock_);
        if (socket_) socket_->Shutdown();
        return socket_.has_value();
    }

    // The starting value is what Open returns if the thread hasn't answered in time.
    std::atomic<HRESULT> openResult{PREVIEW_E_NO_DISPLAY};
    Event opened{Event::Manual};    // or failed to
    std::atomic<bool> isOn{false};
    std::atomic<int64_t> shown{0}, dropped{0};

private:
    void DropLate(Clock::time_point now) REQUIRES(lock_) {
        // With pictures due at 0, 40 and 80 ms and the time at 85, the first two go and the third
        // stays. The newest is kept however late it is. Beyond kMostPictures the oldest goes even
        // if it isn't due.
        while (pictures_.size() > kMostPictures || (pictures_.size() > 1 && pictures_[1].due <= now)) {
            pictures_.pop_front();
            ++dropped;
        }
    }

    Lock lock_;
    std::deque<ScreenPicture> pictures_ GUARDED_BY(lock_);
    std::optional<eZCursorType> cursor_ GUARDED_BY(lock_);
    std::optional<ServerSocket> socket_ GUARDED_BY(lock_);
};

// The drawing thread's own.
class PreviewScreen::Painter {
public:
    explicit Painter(Mailbox& mailbox) : mailbox_(mailbox) {}

    HRESULT Run(const WindowPlace& place, const std::string& title, ThreadControl& thread) {
        if (HRESULT hr = window_.Connect(); FAILED(hr)) return hr;
        ServerSocket& socket = mailbox_.SetSocket(window_.Socket());
        if (!thread.Runs()) return E_ABORT;    // the opener has given up on us
        if (HRESULT hr = window_.Create(place, title); FAILED(hr)) return hr;
        // Before opened is set, or a Put right after Open could find the screen off and discard
        // its picture.
        mailbox_.isOn = true;
        mailbox_.openResult = S_OK;
        mailbox_.opened.Set();

        Waitable* const wakers[] = {&thread.WakeEvent(), &socket};
        // A round that set a cursor or drew something starts over without waiting, because its
        // Work may not say when the next picture is due.
        while (thread.Runs()) {
            const XWindow::Change change = window_.TakeEvents();
            if (change == XWindow::Change::Gone) break;
            Mailbox::Work work = mailbox_.Take();
            if (work.cursor) window_.SetCursor(*work.cursor);
            if (work.picture) {
                current_ = std::move(*work.picture);
                // Counts new pictures only; drawing the current one again below changes neither
                // number.
                ++(Draw() ? mailbox_.shown : mailbox_.dropped);
            } else if (change == XWindow::Change::NeedsDrawing && current_.frame) {
                Draw();
            } else if (!work.cursor) {
                WaitAny(wakers, work.nextInMs);
            }
        }
        return S_OK;
    }

private:
    // False for a picture that can't be converted: the one before stays.
    bool Draw() {
        FrameContent content;
        if (FAILED(content.Read(current_.frame.Get()))) return false;
        Z_VID_PROPS source = content.props.vidProps;
        source.eScaleType = current_.scaleType;
        if (!current_.firstFieldOnly) source.eInterlace = eZI_Progressive;
        if (FAILED(Fit(source, content.video, window_.Canvas()))) return false;
        window_.ShowCanvas();
        return true;
    }

    static HRESULT Fit(const Z_VID_PROPS& source, const uint8_t* pixels, XImage& canvas) {
        Z_VID_PROPS target{};
        target.fccType = eZFCC_RGB32;
        // The size doubles as the aspect ratio, which makes the pixels square: a canvas of 640 by
        // 360 gets 640:360.
        target.nWidth = target.nAspectX = static_cast<int16_t>(canvas.Width());
        target.nAspectY = static_cast<int16_t>(canvas.Height());
        target.nHeight = -canvas.Height();
        target.eInterlace = eZI_Progressive;
        return FitPicture(source, pixels, target, canvas.Pixels());
    }

    Mailbox& mailbox_;
    XWindow window_;
    ScreenPicture current_;
};

PreviewScreen::PreviewScreen() : mailbox_(std::make_shared<Mailbox>()) {}

HRESULT PreviewScreen::Open(const WindowPlace& place, const std::string& title,
                            std::shared_ptr<PreviewScreen>* screen) {
    std::shared_ptr<PreviewScreen> made(new PreviewScreen);
    const std::shared_ptr<Mailbox> mailbox = made->mailbox_;
    // Captures copies and the mailbox but not the screen, which is destroyed if Open gives up
    // while the thread is still connecting.
    const HRESULT started = made->thread_.Start("preview", [mailbox, place, title](ThreadControl& thread) {
        BlockBrokenPipeSignal();
        const HRESULT hr = ComCall([&] { return Painter(*mailbox).Run(place, title, thread); });
        // If the window never came up, Run's result is the answer for Open. If it did, S_OK stays,
        // even when the window has closed again before Open reads it.
        if (!mailbox->isOn.exchange(false)) mailbox->openResult = hr;
        // Needed for failures, which would otherwise keep Open waiting for the whole timeout.
        mailbox->opened.Set();
    });
    if (FAILED(started)) return started;
    mailbox->opened.Wait(kOpenTimeoutMs);
    const HRESULT hr = mailbox->openResult;
    if (SUCCEEDED(hr)) *screen = std::move(made);
    return hr;
}

// Nothing can end a connect that hangs: that thread is let go.
PreviewScreen::~PreviewScreen() {
    // A thread that failed to connect has no socket to shut down, but it has set opened, so it too
    // is sure to end.
    const bool willEnd = mailbox_->Disconnect() || mailbox_->opened.Wait(0);
    thread_.Stop(willEnd ? kCloseTimeoutMs : 0);
}

bool PreviewScreen::IsOn() const { return mailbox_->isOn; }

void PreviewScreen::Put(ScreenPicture picture) {
    if (!IsOn()) return;
    mailbox_->Put(std::move(picture));
    // After the picture is in the mailbox, or the thread could wake, find nothing and go back to
    // sleep.
    thread_.Signal();
}

void PreviewScreen::SetCursor(eZCursorType cursor) {
    mailbox_->SetCursor(cursor);
    thread_.Signal();
}

bool PreviewScreen::IsCursor(eZCursorType cursor) { return XWindow::IsCursor(cursor); }

PreviewScreen::Counts PreviewScreen::GetCounts() const { return {mailbox_->shown, mailbox_->dropped}; }

}    // namespace nolvaret
