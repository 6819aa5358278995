/*
 * Passes the calls that a client makes on an item to the object that plays in it. As a rule a
 * method fetches InnerObject() anew and lets AskInner query it for the interface and call the
 * method of the same name, so nothing of the object is stored here and a replaced object answers
 * from the next call on. The plugin methods first ask IsInternal() whether a list of the item's
 * own answers instead. The playlist methods that add or remove entries send their result through
 * Changed(), which reports a success with RangeChanged().
 */
#include "playlist/ItemForwards.h"

namespace nolvaret {

// The member pointer alone names the interface to query, here IZFormat. The object's HRESULT comes
// back unchanged, so a caller can't tell an E_NOINTERFACE of the object's own from that of
// AskInner.
HRESULT ItemFormat::FormatVideoGetCount(eZFormatType type, int32_t* count) {
    return AskInner(InnerObject(), &IZFormat::FormatVideoGetCount, type, count);
}

// By COM's rules the caller frees the BSTR that comes back. The item hands the pointers through
// and keeps no copy of the string.
HRESULT ItemFormat::FormatVideoGetByIndex(eZFormatType type, int32_t index, Z_VID_PROPS* props, BSTR* name) {
    return AskInner(InnerObject(), &IZFormat::FormatVideoGetByIndex, type, index, props, name);
}

// The format is set in the object and not kept in the item. Other items that play the same object
// share it, and an object that ReplaceInner puts in later isn't given it from here.
HRESULT ItemFormat::FormatVideoSet(eZFormatType type, const Z_VID_PROPS* props) {
    return AskInner(InnerObject(), &IZFormat::FormatVideoSet, type, props);
}

HRESULT ItemFormat::FormatVideoGet(eZFormatType type, Z_VID_PROPS* props, int32_t* index, BSTR* name) {
    return AskInner(InnerObject(), &IZFormat::FormatVideoGet, type, props, index, name);
}

HRESULT ItemFormat::FormatAudioGetCount(eZFormatType type, int32_t* count) {
    return AskInner(InnerObject(), &IZFormat::FormatAudioGetCount, type, count);
}

HRESULT ItemFormat::FormatAudioGetByIndex(eZFormatType type, int32_t index, Z_AUD_PROPS* props, BSTR* name) {
    return AskInner(InnerObject(), &IZFormat::FormatAudioGetByIndex, type, index, props, name);
}

HRESULT ItemFormat::FormatAudioSet(eZFormatType type, const Z_AUD_PROPS* props) {
    return AskInner(InnerObject(), &IZFormat::FormatAudioSet, type, props);
}

HRESULT ItemFormat::FormatAudioGet(eZFormatType type, Z_AUD_PROPS* props, int32_t* index, BSTR* name) {
    return AskInner(InnerObject(), &IZFormat::FormatAudioGet, type, props, index, name);
}

HRESULT ItemAudio::AudioSplitStringGet(BSTR* split, int32_t* channels) {
    return AskInner(InnerObject(), &IZAudio::AudioSplitStringGet, split, channels);
}

HRESULT ItemAudio::AudioSplitStringSet(const char16_t* split) {
    return AskInner(InnerObject(), &IZAudio::AudioSplitStringSet, split);
}

HRESULT ItemAudio::AudioTracksSetCount(int32_t tracks) {
    return AskInner(InnerObject(), &IZAudio::AudioTracksSetCount, tracks);
}

HRESULT ItemAudio::AudioTracksGetCount(int32_t* tracks) {
    return AskInner(InnerObject(), &IZAudio::AudioTracksGetCount, tracks);
}

// The track is the object's own, without a wrapper of the item around it, so it can go back as it
// is to AudioTrackRemove.
HRESULT ItemAudio::AudioTrackGetByIndex(int32_t number, BSTR* description, IZAudioTrack** track) {
    return AskInner(InnerObject(), &IZAudio::AudioTrackGetByIndex, number, description, track);
}

HRESULT ItemAudio::AudioChannelsPerTrackSet(int32_t channels) {
    return AskInner(InnerObject(), &IZAudio::AudioChannelsPerTrackSet, channels);
}

HRESULT ItemAudio::AudioChannelsPerTrackGet(int32_t* channels) {
    return AskInner(InnerObject(), &IZAudio::AudioChannelsPerTrackGet, channels);
}

HRESULT ItemAudio::AudioTrackAdd(int32_t sourceTrack, const char16_t* channels, const char16_t* description,
                                 IZAudioTrack** track) {
    return AskInner(InnerObject(), &IZAudio::AudioTrackAdd, sourceTrack, channels, description, track);
}

// Expects a track of the object that plays now. One fetched before ReplaceInner belongs to the old
// object.
HRESULT ItemAudio::AudioTrackRemove(IZAudioTrack* track) {
    return AskInner(InnerObject(), &IZAudio::AudioTrackRemove, track);
}

HRESULT ItemDevice::DeviceGetCount(int32_t enumTypes, const char16_t* type, int32_t* count) {
    return AskInner(InnerObject(), &IZDevice::DeviceGetCount, enumTypes, type, count);
}

HRESULT ItemDevice::DeviceGetByIndex(int32_t enumTypes, const char16_t* type, int32_t index, BSTR* name, BSTR* xml) {
    return AskInner(InnerObject(), &IZDevice::DeviceGetByIndex, enumTypes, type, index, name, xml);
}

HRESULT ItemDevice::DeviceSet(const char16_t* type, const char16_t* name, const char16_t* param) {
    return AskInner(InnerObject(), &IZDevice::DeviceSet, type, name, param);
}

HRESULT ItemDevice::DeviceGet(const char16_t* type, BSTR* name, BSTR* param, int32_t* index) {
    return AskInner(InnerObject(), &IZDevice::DeviceGet, type, name, param, index);
}

HRESULT ItemDevice::DeviceShowProps(const char16_t* type, const char16_t* propsType, int64_t window) {
    return AskInner(InnerObject(), &IZDevice::DeviceShowProps, type, propsType, window);
}

// The points belong to the object, and a sink advised there hears the object, not the item.
// ReplaceInner leaves the old object connected, so a client that wants to hear the new one has to
// look up its point again.
HRESULT ItemConnectionPoints::EnumConnectionPoints(IEnumConnectionPoints** points) {
    return AskInner(InnerObject(), &IConnectionPointContainer::EnumConnectionPoints, points);
}

HRESULT ItemConnectionPoints::FindConnectionPoint(const GUID& id, IConnectionPoint** point) {
    return AskInner(InnerObject(), &IConnectionPointContainer::FindConnectionPoint, id, point);
}

// The property is read again on each call. A change of it switches between the two lists at once
// and moves no plugin from one to the other.
HRESULT ItemPlugins::PluginsGetCount(int32_t* count) {
    if (IsInternal()) return IZPluginsImpl::PluginsGetCount(count);
    return AskInner(InnerObject(), &IZPlugins::PluginsGetCount, count);
}

HRESULT ItemPlugins::PluginsGetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) {
    if (IsInternal()) return IZPluginsImpl::PluginsGetByIndex(index, plugin, userData);
    return AskInner(InnerObject(), &IZPlugins::PluginsGetByIndex, index, plugin, userData);
}

// The plugin lands in one list alone: the item's own with the property set, else that of the
// object, which other items may play too.
HRESULT ItemPlugins::PluginsAdd(IUnknown* plugin, int64_t userData) {
    if (IsInternal()) return IZPluginsImpl::PluginsAdd(plugin, userData);
    return AskInner(InnerObject(), &IZPlugins::PluginsAdd, plugin, userData);
}

// Asks just the list that answers now, so a plugin has to be removed under the same setting of the
// property under which it was added.
HRESULT ItemPlugins::PluginsRemove(IUnknown* plugin) {
    if (IsInternal()) return IZPluginsImpl::PluginsRemove(plugin);
    return AskInner(InnerObject(), &IZPlugins::PluginsRemove, plugin);
}

HRESULT ItemPlugins::PluginsReorder(IUnknown* plugin, int32_t change) {
    if (IsInternal()) return IZPluginsImpl::PluginsReorder(plugin, change);
    return AskInner(InnerObject(), &IZPlugins::PluginsReorder, plugin, change);
}

HRESULT ItemPlaylist::PlaylistGetCount(int32_t* count, double* duration) {
    return AskInner(InnerObject(), &IZPlaylist::PlaylistGetCount, count, duration);
}

// Index and offset count within the inner list, and the item handed out is an entry of that list,
// not of the one around it.
HRESULT ItemPlaylist::PlaylistGetByIndex(int32_t index, double* offset, BSTR* path, IZItem** item) {
    return AskInner(InnerObject(), &IZPlaylist::PlaylistGetByIndex, index, offset, path, item);
}

// AskInner has returned before Changed runs, so RangeChanged meets the list with the new entry in
// it.
HRESULT ItemPlaylist::PlaylistAdd(IUnknown* object, const char16_t* path, const char16_t* params, int32_t* index,
                                  IZItem** item) {
    return Changed(AskInner(InnerObject(), &IZPlaylist::PlaylistAdd, object, path, params, index, item));
}

HRESULT ItemPlaylist::PlaylistCommandAdd(const char16_t* command, const char16_t* param, IUnknown* target,
                                         int32_t* index, IZItem** item) {
    return Changed(AskInner(InnerObject(), &IZPlaylist::PlaylistCommandAdd, command, param, target, index, item));
}

HRESULT ItemPlaylist::PlaylistRemove(IZItem* item) {
    return Changed(AskInner(InnerObject(), &IZPlaylist::PlaylistRemove, item));
}

// However many entries go, the item hears of it once, after the last: with extraCount 4 there is
// still one RangeChanged.
HRESULT ItemPlaylist::PlaylistRemoveByIndex(int32_t index, int32_t extraCount) {
    return Changed(AskInner(InnerObject(), &IZPlaylist::PlaylistRemoveByIndex, index, extraCount));
}

HRESULT ItemPlaylist::PlaylistReorder(int32_t index, int32_t move) {
    return AskInner(InnerObject(), &IZPlaylist::PlaylistReorder, index, move);
}

HRESULT ItemPlaylist::PlaylistPosSet(int32_t index, double time, double preroll) {
    return AskInner(InnerObject(), &IZPlaylist::PlaylistPosSet, index, time, preroll);
}

HRESULT ItemPlaylist::PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime) {
    return AskInner(InnerObject(), &IZPlaylist::PlaylistPosGet, index, nextIndex, fileTime, listTime);
}

HRESULT ItemPlaylist::PlaylistGetByOffset(double offset, int32_t* index, double* fileTime, BSTR* path, IZItem** item) {
    return AskInner(InnerObject(), &IZPlaylist::PlaylistGetByOffset, offset, index, fileTime, path, item);
}

// SUCCEEDED also holds for S_FALSE, so such a success counts as a change too. A failure, including
// E_NOINTERFACE without an inner list, reports nothing. The result itself goes back untouched.
HRESULT ItemPlaylist::Changed(HRESULT result) {
    if (SUCCEEDED(result)) RangeChanged();
    return result;
}

HRESULT ItemAsObject::ObjectNameSet(const char16_t* name) {
    return AskInner(InnerObject(), &IZObject::ObjectNameSet, name);
}

HRESULT ItemAsObject::ObjectNameGet(BSTR* name) { return AskInner(InnerObject(), &IZObject::ObjectNameGet, name); }

HRESULT ItemAsObject::ObjectStateGet(eZState* state) {
    return AskInner(InnerObject(), &IZObject::ObjectStateGet, state);
}

// The callback goes to the object itself and isn't bound to this item: when ReplaceInner takes the
// object out, it is handed over with what was set here.
HRESULT ItemAsObject::ObjectCallbackSet(IZCallback* callback, int64_t userData) {
    return AskInner(InnerObject(), &IZObject::ObjectCallbackSet, callback, userData);
}

HRESULT ItemAsObject::ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    return AskInner(InnerObject(), &IZObject::ObjectCallbackSetFunc, onEvent, onFrame, userData);
}

HRESULT ItemAsObject::ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) {
    return AskInner(InnerObject(), &IZObject::ObjectVirtualSourceCreate, create, name, params);
}

HRESULT ItemAsObject::ObjectFrameGet(IZFrame** frame, const char16_t* params) {
    return AskInner(InnerObject(), &IZObject::ObjectFrameGet, frame, params);
}

HRESULT ItemAsObject::ObjectGetInternal(const char16_t* classId, IUnknown** object) {
    return AskInner(InnerObject(), &IZObject::ObjectGetInternal, classId, object);
}

}    // namespace nolvaret
