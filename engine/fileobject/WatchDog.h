// Looks after a file object whose readers decode in server processes: replaces a reader whose server has died or hung.
#pragma once
#include <chrono>
#include <optional>
#include <string>

#include "fileobject/CCoZFile.h"
#include "fileobject/LostReader.h"
#include "fileobject/ReopenPlaces.h"
#include "foundation/SimpleThread.h"
#include "packer/ReaderHost.h"

namespace nolvaret {

// Its thread waits for no lock of the object, and holds a reference to it only while it acts. Start and Stop are called
// with the target lock held.
//
// The successor is opened beside the broken reader and takes its slot, so whatever waits in the other slot stays.
class CCoZFile::WatchDog {
public:
    explicit WatchDog(CCoZFile& file) : file_(file) {}

    // Unless it runs, or "external_process" or "watch_dog.check_time" forbid it. True: a thread was made.
    bool StartWatchDogThread();
    void Stop() { thread_.Stop(); }

    static bool IsBroken(const ComPtr<IZPacker_I>& reader);    // its server has died or hung. Never waits.
    // A stream that has lost its signal. One that its sender has ended still ends on air as it should; off air it can
    // be called again. Never waits.
    static bool IsLost(const ComPtr<IZPacker_I>& reader, bool isOnAir);
    static bool IsSending(const ComPtr<IZPacker_I>& reader);    // a stream whose sender goes on
    static bool IsWhole(IUnknown* reader);                      // one that was sent at once
    // Fires what has become of a stream's signal since it was asked last. Also before an end of stream, which a client
    // would else hear of first: one that comes while the reader connects anew says that this has failed.
    void TellSignal(const ComPtr<IZPacker_I>& reader, bool hasEnded = false);

private:
    using Clock = std::chrono::steady_clock;
    struct Successor {
        ComPtr<IZPacker_I> reader{};    // null: the file doesn't open any more
        bool isSecondTry = false;
        bool isLate = false;          // its disk doesn't answer
        bool isUnreadable = false;    // or only with errors
    };

    void WatchDogThreadProc(ThreadControl& thread, int32_t checkTime);
    bool IsLockStuck(int32_t checkTime);
    void FreeStuckLock();

    void NotePlaying(const ComPtr<IZPacker_I>& reader);
    void OnBroken(const ComPtr<IZPacker_I>& reader);
    bool PlaysOut(const ComPtr<IZPacker_I>& reader);
    void Reopen(const ComPtr<IZPacker_I>& broken, bool* hasFailed);
    LostReader Describe(const Successor& next);
    Successor OpenSuccessor(IZHosted_I& broken);
    bool StandsIn(const ComPtr<IZPacker_I>& reader);
    void TryFilmAgain(const ComPtr<IZPacker_I>& red);
    std::optional<double> PendingPosition(IZHosted_I& reader);
    static bool EndsBefore(const ComPtr<IZPacker_I>& successor, double place);
    bool IsBeyondEnd(double place, double direction);
    ComPtr<IZPacker_I> OpenRed();
    void ChangeOver(IZHosted_I& broken, const ComPtr<IZPacker_I>& successor, double jump);
    bool IsOnAir();
    bool IsUnseen();
    void Fire(std::string_view what, bool sync = false);

    CCoZFile& file_;
    std::atomic<StreamSignal> signal_{StreamSignal::Good};

    // The thread's. Readers are remembered by their links, which keep nothing alive.
    int64_t lockWait_ = 0;    // ms
    struct Broken {           // the last one that was found so
        ComPtr<IZLink_I> reader{};
        bool isUpdated = false;    // clients know that it is being replaced
        bool endsOnAir = false;    // it ends its item as soon as that plays
    };
    Broken broken_;
    ComPtr<IZLink_I> standIn_;    // see StandsIn
    Clock::time_point nextTry_{}, nextFilmTry_{};
    std::string target_;
    ReopenPlaces places_;    // in that target

    CSimpleThread<WatchDog> thread_;
};

}    // namespace nolvaret
