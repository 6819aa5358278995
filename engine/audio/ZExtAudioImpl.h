// The sound devices that an object's options name, and their way into its frames (takes frames and options).
//
//   object::external_audio.enabled    switches all of it on
//   object::NAME                      a device; NAME is "external_audio", or "external_audio.1" to "external_audio.31"
//   object::NAME.master, object::NAME.insert_to_channels    see InsertOptions
#pragma once
#include <nolvaret/ComPtr.h>

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Any thread may call, and nothing here waits for a thread that delivers frames.
class ZExtAudioImpl {
public:
    explicit ZExtAudioImpl(PropertyTree& tree);
    ~ZExtAudioImpl();

    // If enabled: closes the devices that aren't named any more and opens the new ones. The object plays on without
    // one that doesn't open.
    void Start();
    void Stop();
    void OnPropsSet(std::string_view path, bool isPlaying);    // after any option was set

    // Replaces the frame by a clone with the devices' channels, and may wait for their sound; see InsertAudio. S_FALSE:
    // there is no device. One frame at a time.
    HRESULT MixInsertedAudio(ComPtr<IZFFrame_I>* frame, const std::function<bool()>& giveUp);

private:
    struct Source;
    using Sources = std::map<std::string, std::shared_ptr<Source>>;    // by the name of the option

    bool IsEnabled() const;
    void ListDevices();
    std::shared_ptr<const Sources> Running() const;
    void Publish(Sources sources) REQUIRES(changeLock_);

    PropertyTree& tree_;
    Lock changeLock_;    // while devices open and close > lock_
    mutable Lock lock_;
    // Replaced as a whole, so that a frame waits with the lock free. Null: none.
    std::shared_ptr<const Sources> sources_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
