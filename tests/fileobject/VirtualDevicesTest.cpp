/*
 * Registers virtual audio and video devices for file objects and checks the entries this leaves in
 * the user's settings. Creating a device writes a key under its category, named after the object
 * or the given name and numbered if that is taken; withdrawing it or closing the object removes
 * it. The two objects of the fixture share these settings and the name A, so their devices compete
 * for the same keys.
 */
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "graph/VirtualDevices.h"
#include "platform/filters/DeviceList.h"
#include "platform/system/Settings.h"
#include "tests/fileobject/FileTools.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Gives the class table something to create for the virtual source. The tests look at entries, so
// IUnknown is enough.
class Source final : public ComObject<Source, IUnknown> {
public:
    using Exposes = Interfaces<IUnknown>;
};

const std::string kAudio = VirtualDevicesKey(CLSID_AudioInputDeviceCategory);
const std::string kVideo = VirtualDevicesKey(CLSID_VideoInputDeviceCategory);

struct VirtualDevicesTest : testing::Test {
    VirtualDevicesTest() {
        RegisterClasses({{CLSID_ZVirtualSource, CreateObject<Source>}});
        // The settings outlast a test, and an entry left behind would change the numbers in the
        // names expected by the next one.
        for (const std::string& key : {kAudio, kVideo}) settings.Remove(key);
        for (TestFile* file : {&first, &second}) file->object->ObjectNameSet(u"A");
    }

    Settings& settings = Settings::OfUser();
    TestFile first, second;
};

TEST_F(VirtualDevicesTest, NeedASourceClass) {
    // A null factory takes the registration back. Creating must then fail before it writes an
    // entry, while withdrawing a device that doesn't exist still succeeds.
    RegisterClasses({{CLSID_ZVirtualSource, nullptr}});
    EXPECT_EQ(first.object->ObjectVirtualSourceCreate(1, nullptr, nullptr), REGDB_E_CLASSNOTREG);
    EXPECT_THAT(settings.ListKeys(kVideo), IsEmpty());
    EXPECT_EQ(first.object->ObjectVirtualSourceCreate(0, u"any", nullptr), S_OK);
}

TEST_F(VirtualDevicesTest, AreNumberedAndGoWithTheirObject) {
    for (TestFile* file : {&first, &first, &second})    // an object has one pair
        EXPECT_EQ(file->object->ObjectVirtualSourceCreate(1, nullptr, u"rate_control=1 BC_PID=none"), S_OK);
    EXPECT_THAT(settings.ListKeys(kAudio), ElementsAre("Brimlecore A Audio", "Brimlecore A Audio (2)"));
    EXPECT_EQ(second.Get("virtual_video"), "Brimlecore A Video (2)");

    const SettingsKey entry = *settings.Read(kAudio + "\\Brimlecore A Audio");
    EXPECT_EQ(SettingText(entry, "CLSID"), "{5902F643-CCFF-4EE5-8440-82D903492749}");
    // The process id is the real one, although the options asked for none.
    EXPECT_EQ(entry.at("BC_PID"), SettingsValue(static_cast<uint32_t>(getpid())));
    const std::string data = SettingText(entry, "FilterData");
    // The data is stored as hexadecimal text, two digits for a byte. Byte 56 therefore begins at
    // digit 112, and 8 digits hold its four characters.
    ASSERT_EQ(data.size(), 2 * 104u);
    EXPECT_EQ(data.substr(2 * 56, 8), "61756473");    // "auds"
    for (auto [name, value] : {std::pair{"zsink_for_connect", "A"},
                               {"rate_control", "1"},
                               {"am_push_source", "1"},
                               {"audio", "1"},
                               {"video", "0"}})
        EXPECT_EQ(SettingText(entry, name), value) << name;

    first.object->ObjectClose();
    // The remaining device keeps its number after the first one has gone.
    EXPECT_THAT(settings.ListKeys(kVideo), ElementsAre("Brimlecore A Video (2)"));
    EXPECT_EQ(first.Get("virtual_audio"), "");
}

TEST_F(VirtualDevicesTest, AreFoundAndWithdrawnUnderNamesThatNoKeyCouldHave) {
    EXPECT_EQ(first.object->ObjectVirtualSourceCreate(1, u"A:B\\C [1]", nullptr), S_OK);
    EXPECT_EQ(second.object->ObjectVirtualSourceCreate(1, u"A:B\\C [1]", u"audio=0"), S_OK);
    // Colon and backslash become underscores in the key, while FriendlyName keeps the name as
    // given. The lookup below finds the key in lower case too.
    EXPECT_THAT(settings.ListKeys(kVideo), ElementsAre("A_B_C [1]", "A_B_C [1] (2)"));
    EXPECT_EQ(SettingText(*settings.Read(kAudio + "\\A_B_C [1]"), "FriendlyName"), "A:B\\C [1]");
    ComPtr<IMoniker> entry;
    EXPECT_EQ(MonikerFromDisplayName(DeviceDisplayName(CLSID_AudioInputDeviceCategory, "a_b_c [1]"), &entry), S_OK);

    // With audio=0 just the video device is withdrawn. That of the second object stays, although
    // it was created under the same name.
    EXPECT_EQ(first.object->ObjectVirtualSourceCreate(0, u"A:B\\C [1]", u"audio=0"), S_OK);
    EXPECT_THAT(settings.ListKeys(kVideo), ElementsAre("A_B_C [1] (2)"));
    EXPECT_THAT(settings.ListKeys(kAudio), ElementsAre("A_B_C [1]"));
    EXPECT_EQ(first.Get("virtual_video"), "");
    EXPECT_EQ(first.Get("virtual_audio"), "A:B\\C [1]");
}

TEST_F(VirtualDevicesTest, OfEndedProcessesGoAndThoseOfOthersStay) {
    const pid_t ended = fork();
    // The child leaves with _exit, so that it runs none of the exit handlers and destructors it
    // copied from the test. Waiting for it matters as well: an unreaped child would still hold its
    // process id.
    if (ended == 0) _exit(0);
    waitpid(ended, nullptr, 0);
    settings.Write(kVideo + "\\ended", {{"BC_PID", static_cast<uint32_t>(ended)}});
    settings.Write(kVideo + "\\of a camera", {{"FriendlyName", "Camera"}});
    // Process 1 runs as long as the system does, so this entry has a living owner.
    settings.Write(kVideo + "\\running", {{"BC_PID", 1u}});
    first.object->ObjectVirtualSourceCreate(1, u"own", nullptr);
    EXPECT_THAT(settings.ListKeys(kVideo), ElementsAre("of a camera", "own", "running"));
    // Without a name the second object withdraws even the device that the first one made, as both
    // belong to this process. Entries of another process or without a process id stay.
    EXPECT_EQ(second.object->ObjectVirtualSourceCreate(0, nullptr, nullptr), S_OK);
    EXPECT_THAT(settings.ListKeys(kVideo), ElementsAre("of a camera", "running"));
}

}    // namespace
}    // namespace nolvaret
