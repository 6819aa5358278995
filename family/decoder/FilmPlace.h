// Where a film stands, from what was shown of it: there it goes on when it turns round, when a pause asks for the exact
// picture, and when a frame comes back.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "family/decoder/FrameReader.h"
#include "packer/ReceiverAnswer.h"

namespace nolvaret {

// A plain value. Times are media times. What returns a target begins another stretch: the frames that were read ahead
// are dropped, and reading goes on there.
class FilmPlace {
public:
    explicit FilmPlace(std::shared_ptr<ReaderOptions> options) : options_(std::move(options)) {}
    void Open(const Z_VID_PROPS& format);

    // ---- How it plays ----
    bool SetRate(double rate);    // false: what was read ahead fits that too
    double Rate() const { return rate_; }
    bool IsReverse() const { return rate_ < 0; }
    bool ReadsKeysOnly() const { return keysOnly_; }
    // What was read ahead is of no use: other streams were chosen, or a disk is well again.
    void RequestTurn() { mustTurn_ = true; }
    bool MustTurn() const { return mustTurn_; }
    SeekTarget Turn();    // behind the last picture that was shown, as it plays now

    // ---- Positions ----
    // Negative: the beginning, or backwards the end.
    SeekTarget TargetAt(double seconds, double lead) const;
    SeekTarget GoTo(const SeekTarget& target);
    bool MaySkip(const SeekTarget& target) const;    // to a frame that was read ahead
    void SkipTo(const SeekTarget& target);
    uint64_t Stretch() const { return stretch_; }    // raised by each jump
    bool IsShown() const { return last_.isShown; }
    double NextPosition() const;

    // ---- The frame that is being put ----
    void Put(const ReadyFrame& frame);
    // A pause may hold it for long: what comes behind it in the new direction is read meanwhile.
    std::optional<SeekTarget> TurnAhead();
    // A pause holds it, or one that began so much earlier; a step leaves it; it was shown.
    std::optional<SeekTarget> Hold();
    void HoldBefore(int64_t distance, int64_t length);
    std::optional<SeekTarget> Step(bool isSought);    // to the next picture, whatever the rate
    void Show();
    bool Follows(uint64_t stretch);    // behind the earlier one; false: the film doesn't go on with it
    // For a pause while only key frames come: they may stand for long, and an operator looks for a place in the film.
    std::optional<SeekTarget> FindExact();
    bool AwaitsExact() const { return put_ && IsOnWay(Way::Exact); }

    enum class Outcome {
        Counts,         // as the answer says
        IsStale,        // the film was sent elsewhere meanwhile
        HasBeenSeen,    // and the film has turned round behind it
        ComesAgain      // first, since it was only to look different when the film turned round
    };
    struct Back {
        Outcome outcome;
        std::optional<SeekTarget> target{};
    };
    // `stretch`: in which it was taken.
    Back TakeBack(const ReadyFrame& frame, uint64_t stretch, ReceiverAnswer answer);

private:
    struct Place {
        SeekTarget from;         // where the stretch began
        bool isShown = false;    // a frame of it was taken; the last one had these times:
        int64_t start = 0, end = 0;
        int direction = 0;    // 1 or -1: it has played so; 0: in a pause, or only for other frames
    };
    enum class Way { None, Turned, Exact };    // why another stretch has begun since
    struct Out {
        int64_t start, end;
        int direction;                      // as in Place
        bool isExact = true;                // its picture is that of its time, or has been asked for
        Way way = Way::None;                // which is over once there is another stretch than
        uint64_t wayTo = 0;                 // this one
        std::optional<Place> turnedAt{};    // there the film stood before
        bool isInPause = false;             // which shows it, or steps over it
        bool isShown = false;               // though it is refused, since it is to look different
        std::optional<Place> held{};        // a pause shows this earlier frame, and that one hasn't been shown
    };

    bool IsHighSpeed() const;
    bool IsOnWay(Way way) const { return put_->way == way && put_->wayTo == stretch_; }
    SeekTarget Begin(const SeekTarget& target, Way way);

    const std::shared_ptr<ReaderOptions> options_;
    bool hasFields_ = false;
    double rate_ = 1;
    bool keysOnly_ = false, mustTurn_ = false;
    uint64_t stretch_ = 0;
    Place last_;
    std::optional<Out> put_;
};

}    // namespace nolvaret
