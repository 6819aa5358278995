// What an item leaves to the object inside it. Each class answers one interface; without such an object, or when it
// doesn't answer that interface, every call is E_NOINTERFACE and writes nothing.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <type_traits>

#include "framework/IZPluginsImpl.h"
#include "playlist/ListOptions.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Interface and Parameters are deduced from the member pointer alone. type_identity_t keeps the
// arguments out of the deduction, so that they convert as in a plain call; otherwise a nullptr or
// an int given for an int64_t would deduce another type and the call wouldn't compile.
template <class Interface, class... Parameters>
HRESULT AskInner(const ComPtr<IUnknown>& inner, HRESULT (Interface::*method)(Parameters...),
                 std::type_identity_t<Parameters>... arguments) {
    // Holds a reference of its own until the call returns, so the object stays alive even when
    // another thread replaces it in the item meanwhile.
    ComPtr<Interface> object = inner.As<Interface>();
    return object ? (object.Get()->*method)(arguments...) : E_NOINTERFACE;
}

// Has no fields, like the other forwarding classes here that derive straight from an interface:
// what a client sets lies in the object.
class ItemFormat : public IZFormat {
public:
    HRESULT FormatVideoGetCount(eZFormatType type, int32_t* count) override;
    HRESULT FormatVideoGetByIndex(eZFormatType type, int32_t index, Z_VID_PROPS* props, BSTR* name) override;
    HRESULT FormatVideoSet(eZFormatType type, const Z_VID_PROPS* props) override;
    HRESULT FormatVideoGet(eZFormatType type, Z_VID_PROPS* props, int32_t* index, BSTR* name) override;
    HRESULT FormatAudioGetCount(eZFormatType type, int32_t* count) override;
    HRESULT FormatAudioGetByIndex(eZFormatType type, int32_t index, Z_AUD_PROPS* props, BSTR* name) override;
    HRESULT FormatAudioSet(eZFormatType type, const Z_AUD_PROPS* props) override;
    HRESULT FormatAudioGet(eZFormatType type, Z_AUD_PROPS* props, int32_t* index, BSTR* name) override;

protected:
    // Asked once per request, and the result is used for that request alone. An override gives
    // what plays now, or an empty pointer when the item is a command.
    virtual ComPtr<IUnknown> InnerObject() = 0;
};

class ItemAsObject : public IZObject {
public:
    HRESULT ObjectNameSet(const char16_t* name) override;
    HRESULT ObjectNameGet(BSTR* name) override;
    HRESULT ObjectStateGet(eZState* state) override;
    HRESULT ObjectCallbackSet(IZCallback* callback, int64_t userData) override;
    HRESULT ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) override;
    HRESULT ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) override;
    HRESULT ObjectFrameGet(IZFrame** frame, const char16_t* params) override;
    HRESULT ObjectGetInternal(const char16_t* classId, IUnknown** object) override;

protected:
    virtual ComPtr<IUnknown> InnerObject() = 0;
};

class ItemAudio : public IZAudio {
public:
    HRESULT AudioSplitStringGet(BSTR* split, int32_t* channels) override;
    HRESULT AudioSplitStringSet(const char16_t* split) override;
    HRESULT AudioTracksSetCount(int32_t tracks) override;
    HRESULT AudioTracksGetCount(int32_t* tracks) override;
    HRESULT AudioTrackGetByIndex(int32_t number, BSTR* description, IZAudioTrack** track) override;
    HRESULT AudioChannelsPerTrackSet(int32_t channels) override;
    HRESULT AudioChannelsPerTrackGet(int32_t* channels) override;
    HRESULT AudioTrackAdd(int32_t sourceTrack, const char16_t* channels, const char16_t* description,
                          IZAudioTrack** track) override;
    HRESULT AudioTrackRemove(IZAudioTrack* track) override;

protected:
    virtual ComPtr<IUnknown> InnerObject() = 0;
};

class ItemDevice : public IZDevice {
public:
    HRESULT DeviceGetCount(int32_t enumTypes, const char16_t* type, int32_t* count) override;
    HRESULT DeviceGetByIndex(int32_t enumTypes, const char16_t* type, int32_t index, BSTR* name, BSTR* xml) override;
    HRESULT DeviceSet(const char16_t* type, const char16_t* name, const char16_t* param) override;
    HRESULT DeviceGet(const char16_t* type, BSTR* name, BSTR* param, int32_t* index) override;
    HRESULT DeviceShowProps(const char16_t* type, const char16_t* propsType, int64_t window) override;

protected:
    virtual ComPtr<IUnknown> InnerObject() = 0;
};

// IConnectionPointContainer is COM's interface for events: a client finds the point for an event
// interface by its GUID and advises its sink there. The item hands out the object's points and so
// keeps no sinks itself.
class ItemConnectionPoints : public IConnectionPointContainer {
public:
    HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) override;
    HRESULT FindConnectionPoint(const GUID& id, IConnectionPoint** point) override;

protected:
    virtual ComPtr<IUnknown> InnerObject() = 0;
};

// With the item's property "plugins.internal" a list of its own answers instead, which gets no frames.
class ItemPlugins : public IZPluginsImpl {
public:
    HRESULT PluginsGetCount(int32_t* count) override;
    HRESULT PluginsGetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) override;
    HRESULT PluginsAdd(IUnknown* plugin, int64_t userData) override;
    HRESULT PluginsRemove(IUnknown* plugin) override;
    HRESULT PluginsReorder(IUnknown* plugin, int32_t change) override;

protected:
    virtual ComPtr<IUnknown> InnerObject() = 0;
    // Holds the property that IsInternal() reads. In a class that derives from this one and from
    // ItemFilm, a single override serves both.
    virtual PropertyTree& Tree() = 0;

private:
    // Not cached, so a change of the property counts from the next call. The methods ask it once
    // and then keep to one list for the whole call.
    bool IsInternal() { return ReadOption(Tree(), item_options::kOwnPlugins); }
};

// The list inside the item. A change of it is one of the item too.
class ItemPlaylist : public IZPlaylist {
public:
    HRESULT PlaylistGetCount(int32_t* count, double* duration) override;
    HRESULT PlaylistGetByIndex(int32_t index, double* offset, BSTR* path, IZItem** item) override;
    HRESULT PlaylistAdd(IUnknown* object, const char16_t* path, const char16_t* params, int32_t* index,
                        IZItem** item) override;
    HRESULT PlaylistCommandAdd(const char16_t* command, const char16_t* param, IUnknown* target, int32_t* index,
                               IZItem** item) override;
    HRESULT PlaylistRemove(IZItem* item) override;
    HRESULT PlaylistRemoveByIndex(int32_t index, int32_t extraCount) override;
    HRESULT PlaylistReorder(int32_t index, int32_t move) override;
    HRESULT PlaylistPosSet(int32_t index, double time, double preroll) override;
    HRESULT PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime) override;
    // Answers without asking the object, so even an item with no list inside gets this code and
    // not E_NOINTERFACE.
    HRESULT PlaylistBackgroundSet(IUnknown*, const char16_t*, const char16_t*, IZItem**) override {
        return PLAYLIST_E_NOT_ALONE;    // its background never shows
    }
    // Refused in the same way; both results stay unwritten.
    HRESULT PlaylistBackgroundGet(BSTR*, IZItem**) override { return PLAYLIST_E_NOT_ALONE; }
    HRESULT PlaylistGetByOffset(double offset, int32_t* index, double* fileTime, BSTR* path, IZItem** item) override;

protected:
    virtual ComPtr<IUnknown> InnerObject() = 0;
    // Runs on the calling thread, after the inner list's method has returned with success, so an
    // override finds the changed list.
    virtual void RangeChanged() = 0;

private:
    HRESULT Changed(HRESULT result);
};

// Joins the seven interface groups into one base for an item. They aren't virtual bases, so each
// group keeps its own interface part, and a cast of the item to IUnknown must name the group it
// goes through.
class ItemForwards : public ItemAsObject,
                     public ItemFormat,
                     public ItemAudio,
                     public ItemDevice,
                     public ItemConnectionPoints,
                     public ItemPlugins,
                     public ItemPlaylist {
protected:
    // Declared again to give the seven InnerObject() of the bases one name here. Without it a call
    // from a derived class would be ambiguous among them.
    ComPtr<IUnknown> InnerObject() override = 0;
};

}    // namespace nolvaret
