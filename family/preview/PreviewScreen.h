// A window and the thread that draws into it. That thread makes all X calls, so a server that hangs holds up neither
// the frames nor a close.
#pragma once
#include <nolvaret/ComPtr.h>

#include <chrono>
#include <cstdint>
#include <memory>

#include "family/preview/WindowPlace.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

struct ScreenPicture {
    ComPtr<IZFFrame_I> frame;
    std::chrono::steady_clock::time_point due;
    eZScaleType scaleType = eZST_LetterBox;
    bool firstFieldOnly = true;
};

// Any thread may call.
class PreviewScreen {
public:
    // Returns when the window is there. PREVIEW_E_NO_DISPLAY, also for a server that doesn't answer; E_INVALIDARG: no
    // such parent.
    static HRESULT Open(const WindowPlace& place, const std::string& title, std::shared_ptr<PreviewScreen>* screen);
    ~PreviewScreen();

    // False for good once the window was closed or the server is lost.
    bool IsOn() const;
    // Never waits. A picture is dropped when the next one is due before it was drawn.
    void Put(ScreenPicture picture);
    void SetCursor(eZCursorType cursor);
    static bool IsCursor(eZCursorType cursor);

    struct Counts {
        int64_t shown = 0, dropped = 0;
    };
    Counts GetCounts() const;

private:
    class Mailbox;
    class Painter;

    PreviewScreen();

    const std::shared_ptr<Mailbox> mailbox_;    // the thread holds it too, and nothing else of ours
    CSimpleThread<PreviewScreen> thread_;
};

}    // namespace nolvaret
