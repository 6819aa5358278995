// Plays a reader as the object that owns it would: takes its frames, keeps what they were, and answers as told.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/ComPtr.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "foundation/RefTime.h"
#include "packer/PackerInterfaces.h"
#include "platform/com/Object.h"

namespace nolvaret {

struct Taken {
    int number = 0;    // in the picture
    int64_t start = 0, end = 0;
    uint32_t flags = 0;
    int samples = 0;
    ComPtr<IZFFrame_I> frame;    // only when asked for

    bool IsBreak() const { return (flags & 0x31) == eZFF_Break; }
};

class Receiver final : public ComObject<Receiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;

    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override;
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override;
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override;

    // Called for each frame with no lock held; what it returns is the answer.
    std::function<HRESULT(const Taken&)> onFrame;
    std::function<HRESULT()> onEnd;
    std::function<void()> onFlush;
    bool keepsFrames = false;
    std::vector<int16_t> sound;    // all that came, interleaved, when it has 16 bits
    bool keepsSound = false;

    std::vector<Taken> Frames();
    Taken WaitFor(size_t count);    // until so many came; gives the last of them
    void WaitForEnd(int ends = 1);
    int Ends();
    bool IsFlushing();
    int Flushes();    // begun ones
    void Forget();
    void WaitForFlush();    // the first one: a blocked put waits for it as the object's own pause does

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Taken> frames_;
    int ends_ = 0, flushes_ = 0;
    bool isFlushing_ = false;
};

struct Player {
    explicit Player(const std::string& path, const std::string& options = {}, double rate = 1.0);
    Player(ComPtr<IZPacker_I> reader, const std::string& path, const std::string& options);    // another kind
    ~Player() {
        if (packer) packer->PackerClose_I();
    }

    void Start();    // connects the receiver and plays
    // The whole file or stream from where it stands.
    std::vector<Taken> PlayToEnd();
    std::string Get(const char16_t* name);
    double Duration();

    inline static void (*beforeOpening)(IUnknown* reader) = nullptr;    // for all players of the program

    HRESULT opened = S_OK;
    ComPtr<IZPacker_I> packer;
    ComPtr<IZFile> file;
    ComPtr<IZProps> props;
    ComPtr<Receiver> receiver = MakeObject<Receiver>();
};

}    // namespace nolvaret
