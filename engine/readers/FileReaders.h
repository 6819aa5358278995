// The readers of a file object: one plays, another one waits with what comes next. A third one may be on its way to
// take over, and others are kept for later. Decides which kind of reader opens a target.
#pragma once
#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "formats/FormatSlots.h"
#include "foundation/AutoObj.h"
#include "foundation/RWSynchro.h"
#include "packer/PackerInterfaces.h"
#include "platform/system/File.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// What FileReaders needs of its file object.
class FileReadersOwner {
public:
    virtual IUnknown* Identity() = 0;
    virtual PropertyTree& Tree() = 0;
    virtual CRWSynchroLiteRW& ObjectLock() = 0;
    virtual CRWSynchroLiteRW& PropsLock() = 0;
    virtual eZState GetState() = 0;                 // as ObjectStateGet reports it; no lock
    virtual std::string TargetPath() = 0;           // the current target; empty when there is none
    virtual bool MustNotWait() { return false; }    // the calling thread, for a lock: others wait for it

    // The last step of an opening: takes over what the open reader knows, positions it and starts it. A position below
    // 0 is none; `target`: the node with its target's options. Called with the target lock and the object lock held for
    // writing, so it never waits for a file.
    virtual HRESULT TakeReader(IUnknown* reader, double preroll, double position,
                               const XMLParse::XMLNodePtr& target) = 0;
    // Closes a reader that has left its slot. Called without the object lock: it waits for the reader's thread, which
    // may be inside a call of the object's listeners.
    virtual void CloseReader(IZPacker_I* reader) = 0;

    // What the file information says, for the object's other parts. Called with the property lock held for writing.
    virtual void SetInputAudio(const Z_AUD_PROPS& audio) = 0;    // for its audio tracks
    virtual void SetStartTimecode(std::string_view text, bool fromUser) = 0;
    virtual double TimecodeToSeconds(const Z_TIMECODE& timecode) = 0;

protected:
    ~FileReadersOwner() = default;
};

// A member of the file object, named `readers_` there.
//
// Target lock > object lock > property lock. A reader opens with none of them held, which may take long, and gets into
// its slot when it is open: a slot never holds one that can't play yet. Readers are released with all locks free.
class FileReaders {
public:
    FileReaders(FileReadersOwner& owner, FormatSlots& formats) : owner_(owner), formats_(formats) {}

    enum class Kind : int32_t {
        File = 0,
        Image = 1,     // also bars and colours
        Stream = 2,    // from a network or another object: can't be opened a second time
    };

    // How files lie on their disks, by path. None: it isn't there, or its disk doesn't answer.
    using FilesOnDisk = std::map<std::string, std::optional<FileStamp>>;

    // A reader with what is known of it.
    struct OpenReader {
        ComPtr<IZPacker_I> reader{};
        XMLParse::XMLNodePtr options{};    // its target's, which tell two of one path apart
        Kind kind = Kind::File;            // known before it is open
        uint64_t start = 0;                // at whose first frame it waits; 0: it doesn't
        uint64_t content = 0;              // that it has looked at
        FilesOnDisk files{};               // that it has opened
    };
    Kind GetKind() const {    // of the current reader
        Hold hold(lock_);
        return PlaceOf(current_).open.kind;
    }

    // ---- The slots. The reader of the item with number `index` is in slot `index` modulo 2 ----
    int32_t CurrentIndex() const { return current_; }
    void StartIndex() { current_ = 0; }                       // at the object's start
    void NextIndex();                                         // the other reader becomes the current one
    void ReplaceCurrent(const ComPtr<IZPacker_I>& reader);    // the caller holds the old one
    ComPtr<IZPacker_I> Current() const { return ReaderAt(current_); }
    ComPtr<IZPacker_I> TakeCurrent() { return TakeFrom(current_); }    // to be closed
    ComPtr<IZPacker_I> Other() const { return ReaderAt(current_ + 1); }
    // And hasn't played yet.
    bool OtherIsAtStart() const {
        Hold hold(lock_);
        return IsAtStart(PlaceOf(current_ + 1).open);
    }
    // With the next pass of this target; not for another thread's change of the target.
    bool OtherIsAtStart(const std::string& target) const;
    void StartHasMoved() { ++start_; }    // the target's: what is prepared stands elsewhere
    // Empties all slots, for a close. Call with the object lock held; close and release what comes out without it.
    std::vector<ComPtr<IZPacker_I>> TakeAll();

    // ---- Beside them: the reader of a target that takes over as soon as it is open. What waits in the other slot
    // stays there until then ----
    static constexpr int32_t kIncoming = -1;    // an index for Open
    ComPtr<IZPacker_I> Incoming() const { return ReaderAt(kIncoming); }
    ComPtr<IZPacker_I> TakeIncoming() { return TakeFrom(kIncoming); }    // to be closed
    // It gets into the other slot, which was emptied.
    void PutIncoming();
    // Returns what is to be closed: what was there, or was being opened for it.
    std::array<ComPtr<IZPacker_I>, 2> EmptyOther();

    // ---- Behind them: what waits stays open while the other slot is needed for what comes before it. Call these with
    // the target lock held ----
    void KeepOther(const XMLParse::XMLNodePtr& options);    // if it has that target, until it is opened again
    ComPtr<IZPacker_I> Kept(const XMLParse::XMLNodePtr& options) const;
    ComPtr<IZPacker_I> Waiting(const XMLParse::XMLNodePtr& options) const;    // there, or in the other slot
    // Those that aren't needed, to be closed.
    std::vector<ComPtr<IZPacker_I>> TakeKept(const std::function<bool(const OpenReader&)>& isNeeded);

    // Its options are as they will stand in the node "file".
    struct Target {
        std::string path;
        XMLParse::XMLNodePtr options;
    };

    // The current reader plays this target from now on, which is going to wait.
    void NameCurrent(const XMLParse::XMLNodePtr& options) {
        Hold hold(lock_);
        PlaceOf(current_).open.options = options;
    }

    // What happens to a reader in the slot that has this target already.
    enum class Present {
        Rewinds,          // plays from `position`
        GoesOn,           // from where it stands
        GoesOnAtStart,    // the same if it hasn't played yet, else rewinds
        IsReplaced,
    };
    struct How {
        Present present = Present::Rewinds;
        double position = -1;         // seconds; below 0: where the item begins
        eZState least = eZS_Error;    // gives up with E_ABORT once the object is in a lower state
        bool isAhead = false;         // of its turn: nobody waits for it
        FilesOnDisk files{};          // of the target, as far as they are known
    };
    // Puts a reader for the target into the slot of `index` and starts it. No target: the object's current one. Call it
    // without a lock, since it lasts as long as the opening.
    // S_FALSE: nothing had to be opened. Z_E_TIMEOUT: that reader is playing. E_ABORT: another opening for the slot has
    // begun meanwhile, or EndOpenings was called.
    HRESULT Open(int32_t index, const How& how, const Target* target = nullptr);

    static bool HasPicture(IUnknown* reader);    // or needs no time for one
    // The companion files that its target's options name, and why the reader lacks them, if it does. E_NOTIMPL: as that
    // of colours it uses none. That of "img_stub" is none of a reader's.
    static std::map<std::string, HRESULT> CompanionsOf(IUnknown* reader, const XMLParse::XMLNodePtr& options);

    // Has the current target opened once more on another thread, in the other slot. False when such an opening or a
    // turn is under way, or when the last one has just failed.
    bool PrepareNext(Present present);
    // Whether the last opening failed, less than a second ago. Loops ask, or they would try it again with every frame.
    bool HasJustFailed() const { return std::chrono::steady_clock::now() < retryFrom_.load(); }

    // For what was asked for, and not ahead of its turn. Any thread may ask; it never waits.
    bool IsOpening() const { return openings_ > 0; }
    // What is being opened comes too late: it gives E_ABORT, at once, and gets into no slot. Any thread; takes no lock.
    void EndOpenings();
    void EndOpening(int32_t index);                   // only that one
    ComPtr<IZPacker_I> TakeOpening(int32_t index);    // the same, when the caller has closed it

    // Opens a reader that is to follow the current one in its slot. The caller puts it there.
    HRESULT OpenSuccessor(const ComPtr<IZPacker_I>& reader) { return OpenAt(reader, &successor_); }
    // It waits until the current one may give way.
    void KeepSuccessor(const ComPtr<IZPacker_I>& reader) { successor_.Set(reader); }
    ComPtr<IZPacker_I> TakeSuccessor() { return successor_.Detach(); }
    // What is set now is for all of these: what plays, what is to take over, and the next pass, which has the other
    // slot unless another target waits there. Also while they open.
    std::vector<ComPtr<IZPacker_I>> Playing(bool withOther) const;
    bool HasJustBegun() const;    // the sender of the current one, which may still be opening
    bool IsUnread() const;        // its film is being opened, and the disk has been silent for too long

    // The present film has other tracks or sound files from now on. A reader looks at that as it opens, so what is just
    // being opened opens once more.
    void ContentHasChanged() { ++content_; }
    bool IsOutdated() const {
        const OpenReader current = At(current_);
        return current.kind == Kind::File && current.content != content_;
    }

    // The film that a reader plays with its companion files, as they were when that opened them. No files: it plays
    // something else.
    struct PlayedFile {
        ComPtr<IZPacker_I> reader;
        std::string path;
        FilesOnDisk files;
    };
    // Of the current reader and the other one; empty ones while a turn takes longer than a moment.
    std::array<PlayedFile, 2> PlayedFiles();
    // What lies there now can't be played: it isn't tried again, and the old one repeats.
    void KeepOldFilm(const FilesOnDisk& old, const FilesOnDisk& now);

    // Held while it changes which reader plays, and never while one opens. A thread that delivers only tries it.
    CRWSynchroLiteRW& TargetLock() { return targetLock_; }

    // Takes over what an opened reader knows of its file: formats, the node "file::info", timecodes. Call with the
    // property lock held for writing.
    HRESULT FillFileInfoProps(IUnknown* reader);

private:
    class Opening;

    struct Place {
        OpenReader open;                     // under the lock; changes with the target lock held too
        std::atomic<uint64_t> request{0};    // the last one to open something; an earlier one comes too late
        CAutoObj<IZPacker_I> opening;        // is to get there
    };
    Place& PlaceOf(int32_t index) { return places_[index == kIncoming ? 2 : index & 1]; }
    const Place& PlaceOf(int32_t index) const { return places_[index == kIncoming ? 2 : index & 1]; }
    OpenReader At(int32_t index) const {
        Hold hold(lock_);
        return PlaceOf(index).open;
    }
    ComPtr<IZPacker_I> ReaderAt(int32_t index) const {
        Hold hold(lock_);
        return PlaceOf(index).open.reader;
    }
    ComPtr<IZPacker_I> TakeFrom(int32_t index) {
        Hold hold(lock_);
        return std::exchange(PlaceOf(index).open.reader, {});
    }
    bool IsAtStart(const OpenReader& open) const { return open.reader && open.start == start_; }
    // `place`: where EndOpenings finds it meanwhile.
    static HRESULT OpenAt(const ComPtr<IZPacker_I>& reader, CAutoObj<IZPacker_I>* place);

    FileReadersOwner& owner_;
    FormatSlots& formats_;
    mutable Lock lock_;    // nothing is called or released under it
    std::array<Place, 3> places_;
    std::vector<OpenReader> kept_;    // under the target lock
    std::atomic<int32_t> current_{0};
    std::atomic<uint64_t> start_{1};      // raised when it moves
    std::atomic<uint64_t> content_{0};    // raised when it changes
    std::atomic<int> openings_{0};        // without those ahead of their turn
    std::atomic<bool> preparing_{false};
    std::atomic<std::chrono::steady_clock::time_point> retryFrom_{};
    CRWSynchroLiteRW targetLock_;
    CAutoObj<IZPacker_I> successor_;    // while it opens or waits
};

}    // namespace nolvaret
