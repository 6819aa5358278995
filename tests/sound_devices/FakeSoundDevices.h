// Sound devices for tests. While this object lives, ALSA knows only the devices that were added to it, in this process
// and in those that it starts. Make it before the objects under test: it changes the environment.
#pragma once
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace nolvaret {

class FakeSoundDevices {
public:
    FakeSoundDevices();    // a machine without any device
    ~FakeSoundDevices();
    FakeSoundDevices(const FakeSoundDevices&) = delete;
    FakeSoundDevices& operator=(const FakeSoundDevices&) = delete;

    // The name "default" makes the default device. Every device is listed for both directions.

    // ALSA's file device, which has no clock. It gives the pattern `repeats` times, as whatever format is asked for,
    // then silence: {3000, -3000} and 48000 make a second of 16-bit stereo.
    void AddMicrophone(const std::string& name, const std::vector<int16_t>& pattern, int repeats);
    // ALSA's file device, which takes sound at any speed.
    void AddSpeaker(const std::string& name);
    // What a speaker was given since it was opened; complete once it is closed.
    std::vector<int16_t> Played(const std::string& name) const;

    // A card with a clock, 16-bit stereo at 44.1 or 48 kHz. It records 1000s, and runs over or dry like a real one.
    void AddCard(const std::string& name);
    void Hang(const std::string& card);      // its clock stands still from now on
    void Unplug(const std::string& card);    // every call fails from now on
    void PlugIn(const std::string& card);    // it opens again; what was open stays lost

    const std::filesystem::path& Folder() const { return folder_; }

private:
    void Add(const std::string& name, const std::string& definition);

    std::filesystem::path folder_;
};

}    // namespace nolvaret
