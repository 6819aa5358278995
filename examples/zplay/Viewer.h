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
    // What to take from the playlist that calls: the value that goes with the callback.
    enum Wants : int64_t { Events = 1, Frames = 2, End = 4, All = 7 };

    explicit Viewer(const Options& options);

    HRESULT OnEvent(int64_t wants, const char16_t* channel, const char16_t* event, const char16_t* param,
                    IUnknown* object) override;
    HRESULT OnFrame(int64_t wants, const char16_t* channel, IUnknown* frame) override;

    bool HasEnough();    // as many frames as the options ask for; or one failed
    bool HasEnded();     // the list
    void Wait();         // for either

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
    bool hasEnough_ = false, hasEnded_ = false;
    std::string failure_;    // the first one
};
