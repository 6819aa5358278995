// A network source that answers late.
#pragma once
#include <latch>
#include <string>

#include "tests/decoder/StreamServer.h"
#include "tests/playlist/PictureRuns.h"

namespace nolvaret {

// Whoever calls waits until it is wanted, and then gets the pictures 300 to 349.
struct LateFeed {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    std::latch isWanted{1};
    const stream_server::Server sender{"", false, [this](const std::string&) {
                                           isWanted.wait();
                                           return "HTTP/1.1 200 OK\r\n\r\n" + signal;
                                       }};
};

// A nested list, or one in it, that begins with a feed of one second whose sender says nothing.
struct SilentBlock {
    explicit SilentBlock(TestList& list, bool isDeep = true, const std::string& last = Pictures(130, 130))
        : item(list.Add("", "playlist")) {
        auto nested = item.As<IZPlaylist>();
        if (isDeep) {
            ComPtr<IZItem> inside;
            nested->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inside.Put());
            nested = inside.As<IZPlaylist>();
        }
        nested.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        nested->PlaylistAdd(nullptr, BStr(feed.sender.Url("http")),
                            u"duration=1 read_url.max_wait=3600000 open_url.max_wait=3600000");
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(100, 109)), nullptr, film.Put());
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(last));
    }
    ~SilentBlock() { feed.isWanted.count_down(); }

    LateFeed feed;
    ComPtr<IZItem> item, film;
};

}    // namespace nolvaret
