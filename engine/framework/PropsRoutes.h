// Which property names of a player object another object answers: its reader, its preview, one of its items.
#pragma once
#include <cstdint>
#include <initializer_list>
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
};

enum class PropsCall : uint8_t { Get, Set, Remove, List, Describe };

struct PropsRoute {
    enum Match : uint8_t {
        Word,           // exactly that, in any case
        Space,          // the word, and everything below it
        SpaceNotGet,    // the same, but a Get of the word alone stays here
        Start,          // whatever begins like that
        Value,          // in just this case, and only its value: read there as it is now, set here
    };
    Match match;
    PropsPeer peer;
    size_t cut;    // how much of the name the peer doesn't see
    std::initializer_list<std::string_view> names;
};

struct PropsRouting {
    std::span<const PropsRoute> routes;
    // PropsGetByIndex asks for each value as PropsGet does, instead of reading the tree.
    bool valuesThroughGet = false;
};

// Names of the process: "runtime::" and what is below it goes to the frame factory.
bool MatchRuntimeProps(std::string* name, PropsCall call);

// True when the name goes the route; `name` then becomes what the peer calls it.
bool MatchPropsRoute(const PropsRoute& route, std::string* name, PropsCall call);
bool MatchPropsValue(const PropsRoute& route, std::string* name);

extern const PropsRouting kFileProps, kItemProps, kPlaylistProps;

}    // namespace nolvaret
