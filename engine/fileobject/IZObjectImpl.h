// IZObject for file objects and playlists: name and state, start and close, listeners, commands and the last frame.
#pragma once
#include <nolvaret/Interfaces.h>

#include <atomic>
#include <string>
#include <string_view>

#include "fileobject/PreviewLink.h"
#include "foundation/RWSynchro.h"
#include "framework/CProxyIZEvents_VB2.h"
#include "framework/LastFrame.h"
#include "output/IZProxyImpl2.h"

namespace nolvaret {

// Any thread may call, also from inside the object's own events and frames.
class IZObjectImpl : public IZObject, public IConnectionPointContainerImpl {
public:
    HRESULT ObjectNameSet(const char16_t* name) override;
    HRESULT ObjectNameGet(BSTR* name) override;
    HRESULT ObjectStateGet(eZState* state) override;
    HRESULT ObjectCallbackSet(IZCallback* callback, int64_t userData) override;
    HRESULT ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) override;
    HRESULT ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                 BSTR* result) override;
    HRESULT ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) override;
    HRESULT ObjectFrameGet(IZFrame** frame, const char16_t* params) override;
    HRESULT ObjectGetInternal(const char16_t* classId, IUnknown** object) override;

    // ---- For the object's other parts, which ask for most of these through functions of the same name ----

    // Of a playlist it is the list lock.
    CRWSynchroLiteRW& ObjectLock() { return objectLock_; }

    eZState GetState() const { return state_; }
    void SetState(eZState state) { state_ = state; }
    // Only when it is `from`: for a delivering thread, since a client may change the state at this moment.
    bool ChangeState(eZState from, eZState to) { return state_.compare_exchange_strong(from, to); }

    std::string ObjectName();
    // Plug-ins first, the present ones or those given. A thread that holds the object lock for writing doesn't wait for
    // the listeners' thread.
    HRESULT FireEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown* object,
                      bool sync, PluginList* plugins = nullptr);
    void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data);
    void SetLastFrame_I(IUnknown* frame);

protected:
    IZObjectImpl();

    virtual IUnknown* Identity() = 0;
    virtual PropertyTree& Tree() = 0;
    virtual IZProxyImpl2& Output() = 0;    // the part that puts out the object's frames

    // What ObjectStart and ObjectClose of both classes have in common. The caller's lock lets them come one at a time.
    // S_FALSE: started already. After a failure the object is in the state of error, and is to be closed.
    HRESULT ObjectStart_I(IUnknown* peer);
    HRESULT ObjectClose_I(bool pluginsLeave);

    // The class's own part of a start. A list calls its listeners there, so it doesn't hold the object lock.
    virtual HRESULT ObjectStartBody(IUnknown* peer) = 0;
    // The class's own part of a close, without the object lock. It also follows a failed start, and another close.
    virtual void ObjectCloseBody(bool pluginsLeave) = 0;
    // The calling thread holds another lock that listeners may need: its events don't wait for their thread either.
    virtual bool IsInStep() { return false; }

    // ---- Steps that both classes have in their parts ----

    // Gives the frames the object's name among the senders of this process, and `peer` as their receiver.
    void OpenOutput(IUnknown* peer, const std::string& defaultName);
    // For those who play the object by its name, in silence.
    void RepeatLastFrame();
    void OfferName();                       // to others, or no longer, as "external_access" says
    void CloseOutput(bool pluginsLeave);    // ends every wait for a receiver

    CProxyIZEvents_VB2& Events() final { return events_; }
    bool UsesEventsWindow() final;

    PreviewLink preview_;

private:
    void TakeName(const std::string& defaultName);
    void LeaveName();

    CRWSynchroLiteRW objectLock_;
    std::atomic<eZState> state_{eZS_Closed};
    CProxyIZEvents_VB2 events_{static_cast<IZObject*>(this)};

    Lock nameLock_;    // > those of the sender's name
    std::string name_ GUARDED_BY(nameLock_);
    bool isNamed_ GUARDED_BY(nameLock_) = false;    // it has the name among the senders

    LastFrame lastFrame_;
};

}    // namespace nolvaret
