// A target on its way into a file object.
#pragma once
#include <algorithm>
#include <string>

#include "fileobject/CCoZFile.h"
#include "fileobject/ChangeType.h"

namespace nolvaret {

struct CCoZFile::Change {
    ChangeType type;
    std::string path{}, given{};
    XMLParse::XMLNodePtr params;
    bool forceClose = false;
    bool reopens = false;                // the present target, whichever that is by then
    bool isOnlyOffAir = false;           // no client's, see IsWanted
    bool isOwnFilm = false;              // which is back: what has stood in for it is queued again
    FileReaders::FilesOnDisk files{};    // its own, as far as they are known

    WaitingTarget target{};               // empty: to be made of the above
    bool isOtherFilm = false;             // beside the present one, and not in its place
    bool plays = false, opens = false;    // as it began
    bool isBeside = false;                // the present one stays until this one is open
    bool isOnAir = false;                 // the same
    double position = -1;                 // where it takes over, in the present one; below 0: where it begins
    double moved = 0;                     // by which the same picture comes later in the new one
    uint64_t present = 0;                 // the target that it replaces
    uint64_t departures = 0;              // before the turn on air that it is meant for
    uint64_t stretch = 0;                 // in which the present one gives way
    ComingTargets::Room room{};           // that it has made for another one, before it had a picture
    bool stands = false;                  // that one does, as while a client's callback waits for this change
    XMLParse::XMLNodePtr before{};        // and that one's options
    std::string ended{};                  // news that were over, and which this has replaced

    double Moved(double place) const {
        return moved == 0 ? place : std::max(place + moved, GetNodeAttribute(target.file, "in", 0.0));
    }
    void SendTo(IZFile* reader, double place) { reader->FilePosSet(Moved(position = place), 0); }
    bool IsClients() const { return !reopens && !isOnlyOffAir; }
    bool ComesAtOnce() const { return !IsQueued(type) && IsClients(); }
    bool IsNews() const { return type == ChangeType::Break && IsClients(); }
};

}    // namespace nolvaret
