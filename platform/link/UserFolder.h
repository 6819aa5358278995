// The folder in which one user's programs claim names and find each other.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/link/OwnDescriptor.h"

namespace nolvaret {

// A name that no other process has, with a socket that others reach it by. It ends with the object or with its process.
class NameClaim {
public:
    NameClaim(Descriptor folder, std::string entry, Descriptor lock);
    ~NameClaim();
    NameClaim(const NameClaim&) = delete;
    NameClaim& operator=(const NameClaim&) = delete;

    const std::string& Entry() const { return entry_; }
    // The listening socket, whose accept doesn't wait; none on a failure.
    Descriptor Listen();

private:
    const Descriptor folder_;
    const std::string entry_;
    const OwnDescriptor lock_;
};

// "/tmp/nolvaret-<user id>", whatever the environment of a program; only NOLVARET_RUNNING names another one, for
// programs that keep to themselves. It has to be the user's own, closed to all others, and no link: else nothing is
// shared, and nothing is found.
class UserFolder {
public:
    enum Missing { kLeave, kMake };
    explicit UserFolder(Missing missing);

    // What the files of a name are called.
    static std::string EntryOf(std::string_view name);

    // Z_E_EXISTS: it is taken. What a dead process has left is cleared, and what one still has that was killed.
    HRESULT Claim(const std::string& entry, std::unique_ptr<NameClaim>* claim) const;

    std::vector<std::string> ListEntries() const;
    // Doesn't wait; none when no process listens, and then clears what a dead one has left. The caller checks the peer
    // (Link::PeerOfSameUser).
    Descriptor Connect(const std::string& entry) const;

private:
    bool TakeFromKilled(const std::string& entry) const;

    Descriptor folder_;
};

}    // namespace nolvaret
