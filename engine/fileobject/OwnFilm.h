// What an item asks about its film when other targets play in the same file object.
#pragma once
#include <nolvaret/Interfaces.h>

#include <functional>
#include <map>
#include <string>

Z_INTERFACE(IZOwnFilm_I, "5D0B6E13-84C7-4F29-A1E5-C96B37D2F048")
Z_INTERFACE(IZFilmPlayer_I, "E2A94C70-1B36-4D85-B7F8-06D35A9CE14F")

// Of a file object: what plays, what comes when that is over, and the film of its item.
enum class FilmTarget { Present, Next, Own };

// Of what plays.
enum class FilmSupply {
    Comes,
    Begins,    // its sender has just answered: what isn't open yet will be soon
    Lost,      // its disk gives nothing, and has had its time for that
    Whole,     // all of it has been read, or it is a still
};

// How an object stands to the film of its item, all at one moment. Who decides by more than one of these takes it once.
// It is asked for with each frame, so what takes longer to find out is a question of its own.
struct FilmState {
    bool isInterrupted = false;    // another target plays in its place; a list answers for its item on air
    double position = 0;           // seconds, at which it waits then. A list leaves this and the next four out
    bool isAwaited = false;        // what interrupted it is over, and it isn't open yet
    bool endsAgain = false;        // it had ended before it was interrupted, and now it only ends once more
    bool hasNext = false;          // something waits behind what plays, interrupted or queued
    bool isChanging = false;       // a client is just giving the object another target
    bool isTold = false;    // the object has started; the handler of that runs on this thread, or for over a second
    // How far its pictures have moved in its time so far, as where a new version has another leader. 100 ns
    int64_t shift = 0;
};

// IZFile speaks of the target that plays. An item's range, breaks and place in its list are those of its own film.
struct IZOwnFilm_I : IUnknown {
    // ---- Questions. Any thread may ask, and doesn't wait ----
    virtual FilmState FilmState_I() = 0;
    virtual FilmSupply FilmSupply_I() = 0;                   // as its reader knows it
    virtual std::string FilmName_I(FilmTarget which) = 0;    // as FileNameGet gives it while that plays
    // The paths of the companion files that what plays lacks, and why they can't be read.
    virtual std::map<std::string, HRESULT> FilmLacks_I() = 0;
    // S_OK: it was sent to that position, in seconds, and its first picture there waits for its turn. S_FALSE: that is
    // still being decoded, from the last key frame on. Else it is elsewhere, or on air.
    virtual HRESULT FilmWaitsAt_I(double position) = 0;
    // Of what interrupts the film, and gives no frames: whether its range ends before the next one. `stood`: for how
    // long the last one was on air beyond its own time, 100 ns.
    virtual bool NewsAreOver_I(int64_t stood) = 0;

    // ---- What its list does with it ----
    // Before FilmResume_I: the film opens again, if it has to, while its last interruption plays on. Returns early when
    // it isn't wanted any more.
    virtual void FilmPrepare_I(const std::function<bool()>& isWanted) = 0;
    // Closes the object until its next turn. Its client hasn't asked for that, so unlike at ObjectClose the plug-ins
    // stay, also those of what a list plays.
    virtual HRESULT FilmRest_I() = 0;
    // Interruptions are over, and the film goes on. S_FALSE: it does already, or its turn is still to come, which
    // begins with them unless that `isCalledOff`.
    virtual HRESULT FilmResume_I(int32_t isCalledOff) = 0;
    // News that aren't open yet come too late.
    virtual void NewsEnd_I() = 0;
    // The same, since its list goes on without it, and so do those who play it by name. `isOver`: it comes back at its
    // next turn, and news that it is given until then come before that.
    virtual void FilmLeft_I(int32_t isOver) = 0;
    // The list goes on behind that film's last picture after all: first with the news that it has been given since.
    virtual void FilmReturns_I() = 0;
    // The list goes on from the film's end to its next pass, which begins at that position, in seconds, or below 0 at
    // its start. News that come from now on play first. S_OK: so do those that have come since that end.
    virtual HRESULT NewsFirst_I(double position) = 0;
    // What plays has ended, and that was told; or `isLost`: it gives no more frames. S_OK: the object goes on with what
    // waits behind it, or repeats. S_FALSE: nothing follows.
    virtual HRESULT FilmNext_I(bool isLost) = 0;
    // Before that one: what waits opens, for as long as the last picture may stand. As FilmPrepare_I.
    virtual void NextPrepare_I(const std::function<bool()>& isWanted) = 0;
    // It fades out and stays with its item: until it is disconnected, or connected anew, it goes on behind its range,
    // also if that has ended already, or repeats it. S_FALSE: it doesn't, since the media is over.
    virtual HRESULT FilmFadesOut_I() = 0;
    // The list around this one fades out, beginning with the frame of this time that is on its way. On the delivering
    // thread.
    virtual HRESULT FilmLeavesHere_I(int64_t time) = 0;
    // Behind that: what has faded out, which may be an interruption, goes on from that position, in seconds, or below 0
    // from where it has left so; now or when what interrupts it by now is over. S_FALSE: it has been replaced, or can't
    // go there.
    virtual HRESULT FilmGoBack_I(double position) = 0;
    // The list that has it on air pauses: those who play it by name get its last picture again. On the delivering
    // thread.
    virtual void FilmStands_I() = 0;
};

struct IZFilmPlayer_I : IUnknown {    // what receives the frames
    // Before the first frame of another target that is now the object's own film, or of a stream that loops. `isAnew`:
    // at its start, and not where the last one was.
    virtual HRESULT FilmBegins_I(IUnknown* source, int32_t isAnew) = 0;
    // Another target plays, or the present one with other files that belong to it: it may lack some.
    virtual void FilmOpened_I(IUnknown* source) = 0;
    // The film is at its end, and another one is queued, or it `repeats`. S_OK: breaks come first. The object tells its
    // end, and the player calls FilmNext_I behind them. On the delivering thread, as the next one.
    virtual HRESULT FilmEnds_I(IUnknown* source, int32_t repeats) = 0;
    // S_OK: the same film comes again behind its end.
    virtual HRESULT FilmRepeats_I(IUnknown* source) = 0;
    // S_OK: when the film is left, something else can play.
    virtual HRESULT FilmCanBeLeft_I(IUnknown* source) = 0;
    virtual void FilmLoops_I(IUnknown* source) = 0;    // it has begun again behind its end
    // The film that was queued is now the object's own, with another range.
    virtual HRESULT FilmChanged_I(IUnknown* source) = 0;
    virtual bool FilmIsSeen_I() = 0;    // what the player receives now goes on air, and isn't dropped
    virtual bool FilmIsHeld_I() = 0;    // the player pauses, also in a break, which its state tells instead
};
