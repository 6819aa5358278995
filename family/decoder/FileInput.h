// A local file as FFmpeg reads it. A recorder may still be writing it: then its end is only a pause.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "family/decoder/FFmpeg.h"
#include "family/decoder/Steps.h"
#include "family/decoder/StreamTables.h"

namespace nolvaret {

std::string ReadText(AVIOContext& file);    // all of it

class FileInput {
public:
    // `interrupted` ends a wait for more data early. `isAwaited`: a decoder needs the data now, and doesn't only read
    // ahead. `step` is called before each read, and in each wait that has a limit of its own. S_FALSE: no regular file,
    // which FFmpeg has to open by itself.
    HRESULT Open(const std::string& path, std::function<bool()> interrupted, std::function<bool()> isAwaited,
                 std::function<void()> step = Steps::Read);
    ~FileInput();
    FileInput() = default;
    FileInput(const FileInput&) = delete;
    FileInput& operator=(const FileInput&) = delete;

    AVIOContext* Context() { return context_; }
    // Before the first read: passes over this part, so there is no way back.
    void LeaveOut(int64_t from, int64_t to);
    // Reads go no further than that, as if the file ended there. kEndOfTime: they do.
    void EndAt(int64_t byte);
    int64_t EndsAt() const { return endsAt_; }
    // Of a transport stream, whose first codecs FFmpeg keeps: from the next read on they are known, and where its
    // tables name others it seems to end.
    void WatchTables() { tables_.emplace(); }
    // A search that may pass over others.
    bool PassTables(const std::function<bool()>& search);
    bool MeetsOtherCodecs() const { return tables_ && tables_->HasOtherCodec(); }
    // From its beginning again, also where this is read in its place from now on.
    void Rewind();
    void Exchange(std::string text);
    // Beside the reads of FFmpeg. How many bytes there were, or an error.
    int ReadAt(int64_t byte, char* buffer, int size);
    int64_t Size();    // asks the disk, which may not answer

    // How long the next reads wait at the end of a growing file for more of it (100 ns); 0: it just ends there.
    // `isAhead`: longer, as long as nobody awaits it.
    void Follow(int64_t maxWait, bool isAhead = false) {
        maxWait_ = maxWait;
        isAhead_ = isAhead;
        isGivenUp_ = false;
    }
    // The same wait, for more than that.
    bool AwaitMoreThan(int64_t size);
    // How much time errors of the disk or the network folder may cost in all, however late they are; reading ahead has
    // all that it takes. What is read without any makes up for it slowly.
    void Endure(int64_t errors) { longestError_ = errors; }
    bool Fails() const { return fails_; }            // the last answer was an error
    bool IsGivenUp() const { return isGivenUp_; }    // that time was over, since the last call of Follow
    bool HasHoles() const { return !holes_.empty(); }
    // Before the first read: looks now and then whether what was read last is still there.
    void WatchContent() { watchesContent_ = true; }
    // It isn't: another program has put other content into the file.
    bool IsOverwritten() const { return isOverwritten_; }

    // ---- Any thread. As the disk has told a moment ago ----
    int64_t KnownSize();
    bool HasGrown();       // since it was opened
    bool Grows();          // it has, and did so a moment ago
    bool IsRewritten();    // the same: another program has put other content into it, and not only more
    void LookAnew();       // as long as a healthy disk takes
    bool AwaitsMore() const { return awaitsMore_; }    // a read has all that was written, and waits for the recorder

private:
    struct OnDisk;

    static int ReadBytes(void* self, uint8_t* buffer, int size);
    static int64_t SeekBytes(void* self, int64_t offset, int whence);
    int64_t PutBackOthers(const uint8_t* read, int64_t size);
    bool WaitForMore();
    void CountTime(bool fails);
    bool IsLate() const;
    bool IsInSectors() const;
    void ReadInSectors(int64_t size);
    bool GetOver(int64_t size);
    bool CanRead(int64_t byte);
    int64_t FindHoleEnd(int64_t from, int64_t askedAt);
    ssize_t ReadDisk(uint8_t* buffer, int64_t size);
    void CompareLast(const uint8_t* read, ssize_t size);
    void OpenAgain();
    std::future<void> LookAside();
    void LookAgain();

    std::function<bool()> interrupted_, isAwaited_;
    std::function<void()> step_;
    AVIOContext* context_ = nullptr;
    std::shared_ptr<OnDisk> disk_;
    std::string path_;
    std::optional<std::string> text_;    // what is read in its place
    int64_t position_ = 0;
    int64_t gapFrom_ = 0, gapTo_ = 0;
    int64_t endsAt_ = kEndOfTime;
    std::optional<StreamTables> tables_;
    std::string last_;                     // the end of what was read before the last look,
    int64_t lastTo_ = 0, lastDate_ = 0;    // up to which byte, and the date of the file when it was there (ns)
    int64_t nextLook_ = 0;                 // not before that time
    bool watchesContent_ = false, isOverwritten_ = false;
    int64_t maxWait_ = 0;
    bool isAhead_ = false;
    std::atomic<bool> awaitsMore_{false};
    std::map<int64_t, int64_t> holes_;    // parts that a healthy disk can't read: where each ends and begins
    int64_t longestError_ = kSecond;      // before Endure was called: in the opening
    int64_t errorTime_ = 0, countedTo_ = 0;
    int64_t cutAt_ = -1;                         // there the last read has ended early: just there it fails
    int64_t sectorsFrom_ = 0, sectorsTo_ = 0;    // there a read has failed
    int64_t lostFrom_ = kEndOfTime;              // from this byte on nothing could be read
    bool fails_ = false, isGivenUp_ = false;
};

}    // namespace nolvaret
