// A target on its way into a file object.
#pragma once
#include <algorithm>
#include <string>

#include "fileobject/CCoZFile.h"
#include "fileobject/ChangeType.h"

namespace nolvaret {

struct CCoZFile::Change {
    enum class Cause {
        Client,    // gives it
        Option,    // the present film has other tracks or sound files from now on, whichever that is by then
        File,      // its file has been replaced while it waits for its turn
        Lost,      // it couldn't be opened before, and may be there by now
    };
    Cause cause = Cause::Client;
    ChangeType type;
    std::string path{}, given{};
    XMLParse::XMLNodePtr params;
    bool forceClose = false;
    FileReaders::FilesOnDisk files{};    // its own, as far as they are known
    ComPtr<IZPacker_I> waiting{};        // it takes the place of this reader, behind the present target

    WaitingTarget target{};           // empty: to be made of the above
    bool isOtherFilm = false;         // beside the present one, and not in its place
    bool plays = false;               // as it began
    bool isOnAir = false;             // the same
    double position = -1;             // where it takes over, in the present one; below 0: where it begins
    double moved = 0;                 // by which the same picture comes later in the new one
    uint64_t present = 0;             // the target that it replaces
    uint64_t departure = 0;           // the one before the turn on air that it is meant for
    ComingTargets::Room room{};       // that it has made for another one, before it had a picture
    bool stands = false;              // that one does, as while a client's callback waits for this change
    XMLParse::XMLNodePtr before{};    // and that one's options
    std::string ended{};              // news that were over, and which this has replaced

    double Moved(double place) const {
        return moved == 0 ? place : std::max(place + moved, GetNodeAttribute(target.file, "in", 0.0));
    }
    void SendTo(IZFile* reader, double place) { reader->FilePosSet(Moved(position = place), 0); }
    bool IsClients() const { return cause == Cause::Client; }
    bool IsSameFilm() const { return cause == Cause::Option || cause == Cause::File; }
    bool IsOnlyOffAir() const { return cause == Cause::File || cause == Cause::Lost; }
    bool ComesAtOnce() const { return !IsQueued(type) && IsClients(); }
    bool IsNews() const { return type == ChangeType::Break && IsClients(); }
};

}    // namespace nolvaret
