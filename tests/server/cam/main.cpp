// The other program of the tests: cam NAME FILM PARENT PACE plays the film in a list of that name until it is killed.
// PACE is its "rate_control". Without a pace of its own it waits an hour for those who set it.
#include <nolvaret/BStr.h>
#include <nolvaret/Ids.h>
#include <nolvaret/Interfaces.h>

#include <cstdlib>
#include <string_view>
#include <thread>

#include "family/decoder/ZDecoderReader.h"
#include "family/frames/FrameFactory.h"
#include "platform/com/ClassTable.h"
#include "platform/link/ChildProcess.h"
#include "playlist/CCoZPlaylist.h"

using namespace nolvaret;

int main(int count, char** arguments) {
    if (count != 5 || !DieWithParent(std::atoi(arguments[3]))) return EXIT_FAILURE;
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}, {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    const ComPtr<IZPlaylist> list = MakeObject<CCoZPlaylist>();
    list.As<IZObject>()->ObjectNameSet(BStr(arguments[1]));
    list.As<IZProps>()->PropsSet(u"rate_control", BStr(arguments[4]));
    list.As<IZProps>()->PropsSet(u"pull_mode.wait_till_get", u"3600000");    // ms
    std::thread([&] {                                                        // its servers outlive this thread
        int32_t index = -1;
        ComPtr<IZItem> item;
        list->PlaylistAdd(nullptr, BStr(arguments[2]), nullptr, &index, item.Put());
    })
        .join();
    list.As<IZFile>()->FilePlayStart();
    ComPtr<IZFrame> first;
    const bool waits = std::string_view(arguments[4]) == "2";    // for a player, before its first picture
    if (!waits && list.As<IZObject>()->ObjectFrameGet(first.Put(), u"max_wait=60000") != S_OK) return EXIT_FAILURE;
    if (write(kParentLink, "", 1) != 1) return EXIT_FAILURE;
    for (;;) pause();
}
