/*
 * Builds a private ALSA configuration in a temporary folder and points ALSA to it through the
 * environment. Each device is an entry in that configuration plus files named after it in the
 * folder: sound to record, sound that was played, or the switches that the card plug-in looks for.
 * Hence the folder has to outlive the devices that are open.
 */
#include "tests/sound_devices/FakeSoundDevices.h"

#include <cstdlib>
#include <fstream>
#include <stdexcept>

namespace nolvaret {
namespace {

std::string Quoted(const std::filesystem::path& path) { return '"' + path.string() + '"'; }

}    // namespace

FakeSoundDevices::FakeSoundDevices() {
    // mkdtemp replaces the six X in place, so the string must be writable.
    std::string folder = std::filesystem::temp_directory_path() / "nolvaret-sound-XXXXXX";
    if (!mkdtemp(folder.data())) throw std::runtime_error("can't make " + folder);
    folder_ = folder;
    std::ofstream(folder_ / "alsa.conf") << "pcm_type.fake_card.lib " << Quoted(FAKE_CARD) << "\n"
                                         << "pcm.null { type null hint.show on }\n";
    setenv("ALSA_CONFIG_PATH", (folder_ / "alsa.conf").c_str(), 1);
}

FakeSoundDevices::~FakeSoundDevices() {
    unsetenv("ALSA_CONFIG_PATH");
    // Taking the error code keeps a failed removal from throwing out of the destructor.
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
}

void FakeSoundDevices::AddMicrophone(const std::string& name, const std::vector<int16_t>& pattern, int repeats) {
    std::ofstream file(folder_ / name, std::ios::binary);
    for (int i = 0; i < repeats; ++i)
        file.write(reinterpret_cast<const char*>(pattern.data()), pattern.size() * sizeof(int16_t));
    // Recording reads the infile; what is played to the same device goes to /dev/null.
    Add(name, "type file slave.pcm null format raw file \"/dev/null\" infile " + Quoted(folder_ / name));
}

void FakeSoundDevices::AddSpeaker(const std::string& name) {
    Add(name, "type file slave.pcm null format raw file " + Quoted(folder_ / name));
}

std::vector<int16_t> FakeSoundDevices::Played(const std::string& name) const {
    // A speaker that was not opened yet has no file and so gives an empty result.
    if (!std::filesystem::exists(folder_ / name)) return {};
    std::vector<int16_t> samples(std::filesystem::file_size(folder_ / name) / sizeof(int16_t));
    std::ifstream(folder_ / name, std::ios::binary)
        .read(reinterpret_cast<char*>(samples.data()), samples.size() * sizeof(int16_t));
    return samples;
}

void FakeSoundDevices::AddCard(const std::string& name) {
    Add(name, "type fake_card switches " + Quoted(folder_ / name));
}

// The temporary stream creates an empty file; only its existence counts.
void FakeSoundDevices::Hang(const std::string& card) { std::ofstream(folder_ / (card + ".hung")); }

void FakeSoundDevices::Unplug(const std::string& card) { std::ofstream(folder_ / (card + ".unplugged")); }

void FakeSoundDevices::PlugIn(const std::string& card) { std::filesystem::remove(folder_ / (card + ".unplugged")); }

// Through a new file: ALSA reads its configuration anew only when the file's identity or its time in seconds differs.
void FakeSoundDevices::Add(const std::string& name, const std::string& definition) {
    const std::filesystem::path current = folder_ / "alsa.conf", next = folder_ / (name + ".conf");
    // Throws if the file exists, so a name can be added only once.
    std::filesystem::copy_file(current, next);
    std::ofstream(next, std::ios::app) << "pcm.\"" << name << "\" { " << definition << " hint.show on }\n";
    // A hard link can't replace an existing file, so the old one goes first. The name then leads
    // to another inode, which is the changed identity that ALSA notices.
    std::filesystem::remove(current);
    std::filesystem::create_hard_link(next, current);
}

}    // namespace nolvaret
