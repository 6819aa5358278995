// What is done about a reader that has lost its server, by what is known of it.
#pragma once

namespace nolvaret {

struct LostReader {
    enum class Remedy {
        LeaveToList,        // that plays something else, or comes to this one later: its disk may be there again then
        TryAgain,           // soon
        AwaitEndOfPause,    // its successor waits too: the picture that stands can't be shown again
        ShowRed,
        End,     // where its film does
        GoOn,    // with its successor
    };

    // Its successor: the same film, opened once more.
    bool isOpen = false;
    bool isLate = false;          // its disk doesn't answer,
    bool isUnreadable = false;    // or only with errors, or did until just now
    bool isStream = false;

    // Where it would go on.
    bool hasPlace = true;         // false: each one kills its server
    bool isShownAgain = false;    // with the picture that was shown last
    bool isBehindEnd = false;

    // The object.
    bool isInList = false;
    bool awaitsTurn = false;    // there
    bool canBeLeft = false;     // since something else can play
    bool stands = false;        // in a pause

    Remedy Find() const;    // the first one that applies
};

namespace lost_reader {

using Remedy = LostReader::Remedy;

inline constexpr struct {
    Remedy remedy;
    bool (*applies)(const LostReader&);
} kRemedies[] = {
    {Remedy::LeaveToList,
     [](const LostReader& r) {
         return !r.isOpen && (r.isUnreadable || (r.isLate && r.isInList) || r.awaitsTurn || r.canBeLeft);
     }},
    // The disk gives the film's beginning, and nothing from here on, or each server dies here.
    {Remedy::LeaveToList, [](const LostReader& r) { return !r.hasPlace && (r.isUnreadable || r.canBeLeft); }},
    {Remedy::TryAgain, [](const LostReader& r) { return !r.isOpen && r.stands; }},
    {Remedy::AwaitEndOfPause, [](const LostReader& r) { return r.stands && (r.isStream || !r.isShownAgain); }},
    {Remedy::ShowRed, [](const LostReader& r) { return !r.isOpen || !r.hasPlace; }},
    {Remedy::End, [](const LostReader& r) { return r.isBehindEnd; }},
    {Remedy::GoOn, [](const LostReader&) { return true; }},
};

}    // namespace lost_reader

inline LostReader::Remedy LostReader::Find() const {
    for (const auto& [remedy, applies] : lost_reader::kRemedies)
        if (applies(*this)) return remedy;
    return Remedy::GoOn;
}

}    // namespace nolvaret
