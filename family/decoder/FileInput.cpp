#include "family/decoder/FileInput.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <thread>
#include <utility>

#include "family/decoder/FilmEnd.h"
#include "foundation/Clock.h"
#include "platform/system/ComCall.h"
#include "platform/system/File.h"
#include "platform/system/LocalTime.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

constexpr int kBufferBytes = 256 * 1024;

// A recorder writes at least so often. Only then is a file that was written just now, but hasn't grown before our eyes
// yet, held for a growing one. So is one whose header tells that it is whole.
constexpr int64_t kWriterPause = 500 * kMillisecond;
// Some write only every few seconds. Whoever reads ahead of the decoder has the time to wait for that.
constexpr int64_t kLongestPause = 12 * kSecond;
// Once seen growing, it counts as growing for so long.
constexpr int64_t kGrowthMemory = 3 * kSecond;
// What is known of the file is no older. A network folder may take long to tell its size, and sends pictures meanwhile.
constexpr int64_t kLookAgain = 100 * kMillisecond;
constexpr std::chrono::milliseconds kLongestLook{200};    // on a healthy disk
constexpr size_t kEndBytes = 4096;                        // so much alike at its old end tells that a file has grown
constexpr ssize_t kLastBytes = 64 << 10;    // the same of what was read last: filler is alike in many films
constexpr int kRestFromLook = 4;            // so many times as long as the last one took there is no other
// What can't be read for so long is lost if the disk gives what lies behind it. It reads in whole sectors.
constexpr int64_t kTriesForHole = 500 * kMillisecond;
constexpr int64_t kSector = 4096, kUsualHole = 128 << 10, kLongestHole = 2 << 20;
constexpr int64_t kTimeForEnd = 100 * kMillisecond;
constexpr int kPayback = 4;    // one second of errors is made up for by so many without

int64_t WrittenAt(const struct stat& info) { return info.st_mtim.tv_sec * 1'000'000'000 + info.st_mtim.tv_nsec; }

// How long ago the file was written, as far as its date can tell: the clock that dated it may be another one.
int64_t AgeOf(const struct stat& info) {
    const std::chrono::nanoseconds dated(WrittenAt(info));
    const auto age = (WallNow().time_since_epoch() - dated) / ToDuration(1);
    return age < -kWriterPause ? kLongestPause : std::clamp<int64_t>(age, 0, kLongestPause);    // ahead: not just now
}

ssize_t CopyFrom(const std::string& text, int64_t position, uint8_t* buffer, int size) {
    const auto from = std::min(static_cast<size_t>(position), text.size());
    return static_cast<ssize_t>(text.copy(reinterpret_cast<char*>(buffer), size, from));
}

}    // namespace

// Also for a look that the disk doesn't answer until long after the end.
struct FileInput::OnDisk {
    OnDisk(int file, int64_t size) : file(file), size(size), openedSize(size), openedEnd(ReadOpenedEnd()) {}
    ~OnDisk() { close(file); }
    OnDisk(const OnDisk&) = delete;
    OnDisk& operator=(const OnDisk&) = delete;

    void Look() {
        struct stat info{};
        if (fstat(file, &info) == 0) {
            writtenAt = WrittenAt(info);
            if (const int64_t before = size.exchange(info.st_size); info.st_size != before) {
                if (info.st_size < before || ReadOpenedEnd() != openedEnd) isRewritten = true;
                changed = ProcessClock().GetTime();
                grew = true;
            }
        }
        lookedAt = ProcessClock().GetTime();
    }

    int64_t ReadToldEnd() const {
        char header[kHeaderBytes];
        return ToldEnd({header, size_t(std::max<ssize_t>(0, pread(file, header, sizeof header, 0)))});
    }

    std::string ReadOpenedEnd() const {
        std::string end(std::min<size_t>(kEndBytes, openedSize), 0);
        const ssize_t got = pread(file, end.data(), end.size(), openedSize - std::ssize(end));
        end.resize(std::max<ssize_t>(got, 0));
        return end;
    }

    const int file;
    std::atomic<int64_t> size;
    const int64_t openedSize;
    const std::string openedEnd;
    std::atomic<int64_t> writtenAt{0};    // by its date, ns
    std::atomic<int64_t> changed{0};    // on the steady clock: when we saw it grow, or when it was last written before
    std::atomic<bool> grew{false};
    std::atomic<bool> isRewritten{false};
    std::atomic<int64_t> lookedAt{0};
    std::atomic<bool> isAsked{false};
};

std::string ReadText(AVIOContext& file) {
    std::string text(std::max<int64_t>(0, avio_size(&file)), 0);
    avio_seek(&file, 0, SEEK_SET);
    const int got = avio_read(&file, reinterpret_cast<uint8_t*>(text.data()), static_cast<int>(text.size()));
    text.resize(std::max(got, 0));
    return text;
}

HRESULT FileInput::Open(const std::string& path, std::function<bool()> interrupted, std::function<bool()> isAwaited,
                        std::function<void()> step) {
    struct stat info{};
    if (stat(path.c_str(), &info) != 0) return ResultOfErrno(errno);
    if (S_ISDIR(info.st_mode)) return E_ACCESSDENIED;
    if (!S_ISREG(info.st_mode)) return S_FALSE;
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return ResultOfErrno(errno);
    disk_ = std::make_shared<OnDisk>(file, info.st_size);
    path_ = path;

    interrupted_ = std::move(interrupted);
    isAwaited_ = std::move(isAwaited);
    step_ = std::move(step);
    disk_->writtenAt = WrittenAt(info);
    disk_->changed = ProcessClock().GetTime() - AgeOf(info);
    auto* buffer = static_cast<uint8_t*>(av_malloc(kBufferBytes));
    if (buffer) context_ = avio_alloc_context(buffer, kBufferBytes, 0, this, ReadBytes, nullptr, SeekBytes);
    if (context_) return S_OK;
    av_free(buffer);
    return E_OUTOFMEMORY;
}

FileInput::~FileInput() {
    if (context_) av_freep(&context_->buffer);    // FFmpeg may have replaced the one that we gave
    avio_context_free(&context_);
}

void FileInput::LeaveOut(int64_t from, int64_t to) {
    context_->seekable = 0;
    if (from >= to) return;
    gapFrom_ = from;
    gapTo_ = to;
}

void FileInput::EndAt(int64_t byte) {
    endsAt_ = byte;
    const int64_t at = avio_tell(context_);
    avio_flush(context_);    // else FFmpeg would find more in its buffer
    avio_seek(context_, at, SEEK_SET);
}

bool FileInput::PassTables(const std::function<bool()>& search) {
    std::optional<StreamTables> tables = std::exchange(tables_, std::nullopt);
    const bool isFound = search();
    if (!tables) return isFound;
    tables_ = std::move(tables);
    tables_->GoElsewhere();
    EndAt(endsAt_);    // what is in the buffer has passed over them
    return isFound;
}

void FileInput::Rewind() {
    avio_flush(context_);    // else FFmpeg would find the old text in its buffer
    avio_seek(context_, 0, SEEK_SET);
}

void FileInput::Exchange(std::string text) {
    text_ = std::move(text);
    Rewind();
}

int FileInput::ReadAt(int64_t byte, char* buffer, int size) {
    if (interrupted_()) return AVERROR_EXIT;
    const int64_t before = std::exchange(position_, byte);
    const int got = ReadBytes(this, reinterpret_cast<uint8_t*>(buffer), size);
    position_ = before;
    return got;
}

int64_t FileInput::Size() {
    if (text_) return std::ssize(*text_);
    disk_->Look();
    return disk_->size;
}

std::future<void> FileInput::LookAside() {
    if (text_ || disk_->isAsked.exchange(true)) return {};
    std::future<void> end;
    const HRESULT begun = ComCall([&] {
        end = StartWork([disk = disk_] {
            disk->Look();
            disk->isAsked = false;
        });
        return S_OK;
    });
    if (FAILED(begun)) disk_->isAsked = false;    // no thread for it: until the next time what is known holds
    return end;
}

void FileInput::LookAgain() {
    if (ProcessClock().GetTime() - disk_->lookedAt >= kLookAgain) LookAside();
}

int64_t FileInput::KnownSize() {
    LookAgain();
    return text_ ? std::ssize(*text_) : disk_->size.load();
}

bool FileInput::HasGrown() {
    LookAgain();
    return disk_->grew;
}

bool FileInput::Grows() { return HasGrown() && ProcessClock().GetTime() - disk_->changed < kGrowthMemory; }

bool FileInput::IsRewritten() {
    LookAgain();
    return disk_->isRewritten;
}

void FileInput::LookAnew() {
    if (const std::future<void> end = LookAside(); end.valid()) end.wait_for(kLongestLook);
}

bool FileInput::WaitForMore() {
    while (maxWait_ > 0 && !interrupted_()) {
        step_();
        if (Size() > position_) return true;
        const int64_t end = disk_->ReadToldEnd();
        const bool isWhole = end > 0 && position_ >= end;
        const int64_t shortest = disk_->grew && !isWhole ? maxWait_ : std::min(maxWait_, kWriterPause);
        const int64_t longest = isAhead_ && !isAwaited_() ? std::max(shortest, kLongestPause) : shortest;
        if (ProcessClock().GetTime() - disk_->changed >= longest) return false;
        awaitsMore_ = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        awaitsMore_ = false;
    }
    return false;
}

bool FileInput::AwaitMoreThan(int64_t size) {
    const int64_t before = std::exchange(position_, size);
    const bool isThere = WaitForMore();
    position_ = before;
    return isThere;
}

// Each error may take a second. A film has only so much time for all of them, whatever could be read in between.
void FileInput::CountTime(bool fails) {
    const int64_t now = ProcessClock().GetTime(), passed = now - std::exchange(countedTo_, now);
    errorTime_ = std::clamp<int64_t>(errorTime_ + (fails ? passed : -passed / kPayback), 0, longestError_);
}

bool FileInput::IsLate() const { return errorTime_ >= longestError_ && isAwaited_(); }

bool FileInput::IsInSectors() const { return position_ >= sectorsFrom_ && position_ < sectorsTo_; }

// All of a read may fail for its end, and so may what the system reads ahead.
void FileInput::ReadInSectors(int64_t size) {
    sectorsFrom_ = position_;
    sectorsTo_ = size > 0 ? position_ + size : 0;
    posix_fadvise(disk_->file, 0, 0, size > 0 ? POSIX_FADV_RANDOM : POSIX_FADV_NORMAL);
}

// True: reading goes on, here or behind a part that is lost.
bool FileInput::GetOver(int64_t size) {
    const int64_t askedAt = countedTo_;
    CountTime(true);
    fails_ = true;
    if (!IsInSectors() && position_ != cutAt_ && !IsLate()) {
        ReadInSectors(size);
        return !interrupted_();
    }
    if (position_ < lostFrom_ && errorTime_ >= kTriesForHole && !IsLate()) {
        const int64_t from = position_ / kSector * kSector, to = FindHoleEnd(from, askedAt);
        if (to > from) holes_[to] = from;
        if (to >= 0) return !interrupted_();
        if (CanRead(0)) lostFrom_ = position_;
    }
    if (IsLate() || (position_ >= lostFrom_ && isAwaited_())) {
        lostFrom_ = std::min(lostFrom_, position_);
        isGivenUp_ = true;
    }
    if (isGivenUp_ || interrupted_()) return false;
    OpenAgain();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    CountTime(true);
    return true;
}

bool FileInput::CanRead(int64_t byte) {
    posix_fadvise(disk_->file, byte, kSector, POSIX_FADV_DONTNEED);    // else the system may still have it
    char first = 0;
    const bool can = pread(disk_->file, &first, 1, byte) == 1;
    CountTime(true);
    return can;
}

// Up to where the disk gives nothing from there on; -1: it gives nothing behind it either. What can be read comes at
// once: so this looks behind the hole first, and for its exact end only where errors are quick. That is `from` if the
// disk is well again.
int64_t FileInput::FindHoleEnd(int64_t from, int64_t askedAt) {
    const int64_t size = disk_->size;
    const auto isBehind = [&](int64_t byte) { return CanRead(byte < size ? byte : from - kSector); };
    int64_t length = kUsualHole;
    for (; !isBehind(from + length); length *= 4)
        if (length >= kLongestHole || interrupted_() || IsLate()) return -1;
    int64_t lost = from - kSector, found = from + length;
    while (found - lost > kSector && countedTo_ - askedAt < kTimeForEnd) {
        const int64_t middle = lost + (found - lost) / kSector / 2 * kSector;
        (isBehind(middle) ? found : lost) = middle;
    }
    return std::min(found, size);
}

// A disk that was mounted anew refuses what was open before, though the same file is there.
void FileInput::OpenAgain() {
    struct stat info{};
    if (stat(path_.c_str(), &info) != 0 || !S_ISREG(info.st_mode)) return;
    if (info.st_size != disk_->size || WrittenAt(info) != disk_->writtenAt) return;
    const int file = open(path_.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return;
    dup3(file, disk_->file, O_CLOEXEC);    // other threads may be asking for the old one's size
    close(file);
}

// What is lost for good comes as zeros.
ssize_t FileInput::ReadDisk(uint8_t* buffer, int64_t size) {
    if (const auto hole = holes_.upper_bound(position_); hole != holes_.end()) {
        const auto [to, from] = *hole;
        size = std::min(size, (from > position_ ? from : to) - position_);
        if (from <= position_) return std::fill_n(buffer, size, 0) - buffer;
    }
    if (IsInSectors()) size = std::min(size, kSector - position_ % kSector);
    const ssize_t got = pread(disk_->file, buffer, size, position_);
    if (got >= 0) cutAt_ = got < size ? position_ + got : -1;
    return got;
}

// A disk may be quick to read, and slow to tell the date of the file. What was read without a look may be new already,
// so it proves nothing later.
void FileInput::CompareLast(const uint8_t* read, ssize_t size) {
    const int64_t askedAt = ProcessClock().GetTime();
    if (size > 0 && askedAt < nextLook_) return;
    disk_->Look();
    const int64_t answeredAt = ProcessClock().GetTime();
    nextLook_ = answeredAt + kRestFromLook * (answeredAt - askedAt);
    if (const int64_t date = disk_->writtenAt; date != lastDate_) {
        std::string now(last_.size(), 0);
        if (pread(disk_->file, now.data(), now.size(), lastTo_ - std::ssize(now)) >= 0 && now != last_)
            isOverwritten_ = disk_->isRewritten = true;
        lastDate_ = date;
    }
    if (size == 0) return;
    const ssize_t kept = std::min(size, kLastBytes);
    last_.assign(read + size - kept, read + size);
    lastTo_ = position_ + size;
}

int FileInput::ReadBytes(void* self, uint8_t* buffer, int size) {
    auto& input = *static_cast<FileInput*>(self);
    if (input.isGivenUp_ && input.position_ >= input.lostFrom_) return AVERROR(EIO);
    for (;;) {
        input.CountTime(false);
        input.step_();
        if (input.position_ == input.gapFrom_) input.position_ = input.gapTo_;
        if (input.position_ >= input.endsAt_ || input.MeetsOtherCodecs()) return AVERROR_EOF;
        size = static_cast<int>(std::min<int64_t>(size, input.endsAt_ - input.position_));
        const int64_t beforeGap = input.gapFrom_ - input.position_;
        if (beforeGap > 0) size = static_cast<int>(std::min<int64_t>(size, beforeGap));
        const ssize_t got =
            input.text_ ? CopyFrom(*input.text_, input.position_, buffer, size) : input.ReadDisk(buffer, size);
        const int error = got < 0 ? errno : 0;
        if (got >= 0 && input.watchesContent_) input.CompareLast(buffer, got);
        if (got > 0) {
            if (input.position_ >= input.lostFrom_) input.lostFrom_ = kEndOfTime;
            if (input.sectorsTo_ > 0 && !input.IsInSectors()) input.ReadInSectors(0);
            input.position_ += got;
            input.fails_ = false;
            return static_cast<int>(got - input.PutBackOthers(buffer, got));
        }
        if (error && error != EINTR && !input.GetOver(size)) return AVERROR(error);
        if (got == 0 && !input.WaitForMore()) return AVERROR_EOF;
    }
}

// What belongs to other codecs, of the bytes that were read last.
int64_t FileInput::PutBackOthers(const uint8_t* read, int64_t size) {
    constexpr int64_t kPacket = 188;
    for (int64_t at = 0; tables_ && at < size; at += kPacket) {
        tables_->Read(read + at, std::min(kPacket, size - at));
        if (!tables_->HasOtherCodec()) continue;
        const int64_t others = std::min(size, size - std::min(at + kPacket, size) + tables_->SinceList());
        position_ -= others;
        return others;
    }
    return 0;
}

int64_t FileInput::SeekBytes(void* self, int64_t offset, int whence) {
    auto& input = *static_cast<FileInput*>(self);
    if (whence & AVSEEK_SIZE) return std::min(input.Size(), input.endsAt_);
    whence &= ~AVSEEK_FORCE;
    const int64_t from = whence == SEEK_CUR   ? input.position_
                         : whence == SEEK_END ? std::min(input.Size(), input.endsAt_)
                                              : 0;
    if (from + offset < 0) return AVERROR(EINVAL);
    if (input.tables_ && from + offset != input.position_) input.tables_->GoElsewhere();
    return input.position_ = from + offset;
}

}    // namespace nolvaret
