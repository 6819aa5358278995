// The pushing side of every player object: each output frame goes to the readers, the sender's plug-ins and the output
// channels, and then waits for its time. Start here.
#pragma once
#include <nolvaret/ComPtr.h>

#include <memory>
#include <string>

#include "exchange/IZSourceImpl.h"
#include "packer/PackerInterfaces.h"

namespace nolvaret {

class Sender;
class SenderName;

// Any thread may call; frames are put by one at a time. Receivers run with no lock held, so they may call back.
//
// The object calls SenderOpen_I when it starts, SenderStop_I first of all when it closes, and SenderClose_I at its last
// Release, with everything of it still there.
class IZSenderImpl : public IZSender_I, public IZSourceImpl {
public:
    // ---- IZSender_I ----
    HRESULT SenderChannelAdd_I(IUnknown* receiver, const char16_t* channel, const char16_t* params,
                               int32_t* streaming) override;
    HRESULT SenderChannelRemove_I(const char16_t* channel) override;
    HRESULT SenderChannelGetCount_I(int32_t* count) override;
    HRESULT SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) override;
    HRESULT SenderNameGet_I(BSTR* name) override;
    HRESULT SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override;
    HRESULT SenderPluginAdd_I(IUnknown* plugin, int64_t userData) override;
    HRESULT SenderPluginRemove_I(IUnknown* plugin) override;

    // ---- Names ----

    // Claims the name among all senders of the process; `name` then holds it as it was claimed: without `exact` a
    // number may follow. Z_E_EXISTS: it is taken, and everything is as before.
    HRESULT SenderNameSet_I(std::string* name, bool exact);
    // Makes the object known to others under its name, in the same user's other programs too, or takes it out again.
    // When one of those has the name, it gets a number.
    HRESULT SenderRegister_I(bool registered);
    // Before this new object is known to others: it takes the place of the other one in its item, and the name is both
    // theirs.
    void SenderNameShare_I(const IZSenderImpl& before) { name_ = before.name_; }
    void SenderNameFree_I();    // takes it out, and leaves the name to others until it is set again

    // ---- Frames ----

    enum class Serve {
        OnlyPreview,    // the channel "_preview_": no readers, no pacing
        AllButPreview,
        All,
    };
    // Before the frame is shown to anybody, clients' callbacks included. See Sender::AwaitReceiver.
    HRESULT AwaitReceiver_I(IZFFrame_I* frame, int32_t internalReceiver);
    // `owner` is whom plug-ins see as the sender, `internalReceiver` the object's option of that name: a negative one
    // feeds only readers. S_FALSE, and results of plug-ins, mean that the frame went no further.
    HRESULT ChannelsPutFrame_I(IUnknown* owner, IZFFrame_I* frame, Serve serve, int32_t internalReceiver);
    // In a pause: only to readers and channels, and without a wait for the clock.
    void RepeatFrame_I(IZFFrame_I* frame);
    // Waits as long as the frame would have taken, for one that is not delivered.
    HRESULT PaceFrame_I(IZFFrame_I* frame, int32_t internalReceiver);
    // After a time without frames: the next one is on time, and no burst makes up for them.
    void RestartClock_I();
    // flags: see IZReceiver_I; above 0 the channels leave.
    HRESULT ChannelsPutEOS_I(IUnknown* source, uint32_t flags, bool tellPlugins = true);
    HRESULT ChannelsPutFlush_I();
    void ProgrammeSetOver_I(bool isOver);    // see Sender::SetOver
    // As SenderChannelAdd_I, but by default the channel leaves the pace to the sender's clock.
    HRESULT ChannelAdd_I(IZReceiver_I* receiver, const char16_t* channel, const char16_t* params, int32_t* streaming);

    // ---- Life ----
    void SenderOpen_I();
    // Ends every wait of this sender, also that for a receiver from whose call the object is being closed.
    void SenderStop_I();
    void SenderWake_I();    // a frame that isn't wanted any more waits no longer
    // Tells every receiver that the sender leaves.
    void SenderClose_I();

protected:
    IZSenderImpl();
    ~IZSenderImpl();

    virtual IUnknown* Identity() = 0;
    virtual void OutputFormat(Z_AV_PROPS* format) = 0;    // the format in which the object's frames leave
    virtual void OnFrameRead() {}                         // no flush can keep it from the readers any more

private:
    HRESULT AddChannel(IZReceiver_I* receiver, const char16_t* channel, const char16_t* params, int32_t* streaming,
                       bool pacesByDefault);

    Sender& GetSender();
    Sender* SenderInUse();    // null: nobody has opened it yet, or asked for a frame

    LazyPart<Sender> sender_;
    std::shared_ptr<SenderName> name_;
};

}    // namespace nolvaret
