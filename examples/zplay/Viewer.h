// Gets the events and frames of a playlist, prints them, and writes the recording and the pictures.
#pragma once
#include <nolvaret/nolvaret.h>

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

#include "Options.h"
#include "Recorder.h"

// The engine calls it on its own threads.
class Viewer : public nolvaret::ClientObject<IZCallback> {
public:
    // Who calls: the value that goes with the callback.
    enum Source : int64_t { Events, EventsAndFrames };

    explicit Viewer(const Options& options);

    HRESULT OnEvent(int64_t, const char16_t* channel, const char16_t* event, const char16_t* param,
                    IUnknown* object) override;
    HRESULT OnFrame(int64_t source, const char16_t* channel, IUnknown* frame) override;

    bool IsDone();
    void WaitUntilDone();

    // Completes the recording. Throws if anything went wrong on the way.
    void Finish();
    void PrintTotal();

private:
    void Show(IZFFrame* frame);
    void Fail(const std::string& why);

    const Options& options_;
    std::mutex lock_;    // for all below, and so that lines don't mix
    std::condition_variable changed_;
    std::optional<Recorder> recorder_;
    int64_t frames_ = 0, duration_ = 0;    // 100 ns
    bool isDone_ = false;
    std::string failure_;    // the first one
};
