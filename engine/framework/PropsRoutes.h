// Which property names of a player object another object answers: its reader, its preview, one of its items.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace nolvaret {

// The objects that answer for others. Each class has some of them.
enum class PropsPeer : uint8_t {
    Preview,
    Reader,         // of a file object: the one that plays
    Inner,          // of an item: the object that it plays
    CurrentItem,    // of a playlist
    NextItem,
    BackgroundItem,
    Process,    // the frame factory, which keeps the properties of the whole process
};

enum class PropsCall : uint8_t { Get, Set, Remove, List, Describe };

struct PropsRoute {
    enum Match : uint8_t {
        Word,           // exactly that, in any case
        Space,          // the word, and everything below it
        SpaceNotGet,    // the same, but a Get of the word alone looks here first
        Start,          // whatever begins like that
    };
    std::span<const std::string_view> names;
    Match match;
    PropsPeer peer;
    size_t cut = 0;    // how much of the name the peer doesn't see
};

// Names, in just this case, that stay here and are set here, but whose value is read from the peer as it is now.
struct LiveValues {
    std::span<const std::string_view> names;
    PropsPeer peer;
    size_t cut = 0;
};

struct PropsRouting {
    std::span<const PropsRoute> routes;
    std::span<const LiveValues> live{};
    // PropsGetByIndex asks for each value as PropsGet does, instead of reading the tree.
    bool valuesThroughGet = false;
};

extern const PropsRouting kFileProps, kItemProps, kPlaylistProps;
extern const PropsRoute kProcessProps;    // every object has it, behind its own

// The options that a player keeps for its preview.
extern const std::span<const std::string_view> kPreviewOptions;

// True when the name goes that way; `name` then becomes what the peer calls it.
bool MatchPropsRoute(const PropsRoute& route, std::string* name, PropsCall call);

}    // namespace nolvaret
