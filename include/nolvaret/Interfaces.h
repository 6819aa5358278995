// What a client calls, and what it may implement. A text comes in as const char16_t* (null is empty) and goes out as a
// new BSTR that the caller frees; an interface pointer that goes out carries a reference. Times are seconds.
#pragma once
#include <nolvaret/Ids.h>
#include <nolvaret/Records.h>

// Declares the COM contract as abstract interfaces, with no code of its own. A call goes through a
// method's place in the table, so order and signatures are the contract. Interfaces that don't
// derive from each other are reached with QueryInterface, as ComPtr::As does. Playback is driven
// through the object, file and playlist interfaces, while events and frames come back through
// callbacks, plug-ins or sources. Lists follow one pattern, a count and then access by index.
// IZFrame is only named here, which is enough for pointers; its header includes this one.
struct IZFrame;

// ---- Options, information and statistics: names are "::" paths ----

struct IZProps : IUnknown {
    // IZFProps inherits this table unchanged, so a method put in or moved here changes the slots
    // of both interfaces.
    virtual HRESULT PropsSet(const char16_t* name, const char16_t* value) = 0;
    virtual HRESULT PropsGet(const char16_t* name, BSTR* value) = 0;    // no name: the whole tree as XML
    virtual HRESULT PropsGetCount(const char16_t* node, int32_t* count) = 0;
    // Walks one level of the tree. When isNode comes back nonzero, the entry has children of its
    // own, reached by joining its name to node with "::" and starting again with PropsGetCount.
    virtual HRESULT PropsGetByIndex(const char16_t* node, int32_t index, BSTR* name, BSTR* value, int32_t* isNode) = 0;
    virtual HRESULT PropsRemove(const char16_t* name) = 0;
    // The answer is text for each eZInfoType, numeric limits such as eZIT_Min and eZIT_Max
    // included, so the caller has to convert it.
    virtual HRESULT PropsInfoGet(const char16_t* name, eZInfoType type, BSTR* info) = 0;
    virtual HRESULT PropsOptionGetCount(const char16_t* name, int32_t* count) = 0;
    virtual HRESULT PropsOptionGetByIndex(const char16_t* name, int32_t index, BSTR* value, BSTR* help) = 0;
    virtual HRESULT PropsOptionSetByIndex(const char16_t* name, int32_t index) = 0;
    virtual HRESULT PropsOptionGet(const char16_t* name, int32_t* index, BSTR* value, BSTR* help) = 0;
};

// Base of IZNode, which continues this table: the 21 methods here fill slots 3 to 23, after the
// three of IUnknown. One more method at the end would move NodeNameGet from 24 to 25 and break
// clients built before.
struct IZAttributes : IUnknown {
    virtual HRESULT AttributesGetCount(int32_t* count) = 0;
    virtual HRESULT AttributesGetByIndex(int32_t index, BSTR* name, BSTR* value) = 0;
    // Removal goes by path while listing goes by index. An entry that goes away can shift those
    // behind it, so gather the names first when removing during a walk.
    virtual HRESULT AttributesRemove(const char16_t* path) = 0;
    virtual HRESULT AttributesRemoveAll() = 0;
    virtual HRESULT AttributesStringSet(const char16_t* path, const char16_t* value) = 0;
    virtual HRESULT AttributesBoolSet(const char16_t* path, int32_t value) = 0;
    virtual HRESULT AttributesIntSet(const char16_t* path, int32_t value) = 0;
    virtual HRESULT AttributesDoubleSet(const char16_t* path, double value) = 0;
    // Answers two questions in one call: have says whether the attribute is present, and the text
    // is its value or else the default. Look at have before taking the text for something that was
    // set.
    virtual HRESULT AttributesHave(const char16_t* path, int32_t* have, BSTR* valueOrDefault) = 0;
    virtual HRESULT AttributesStringGet(const char16_t* path, BSTR* value) = 0;
    virtual HRESULT AttributesIntGet(const char16_t* path, int32_t* value) = 0;
    virtual HRESULT AttributesBoolGet(const char16_t* path, int32_t* value) = 0;
    virtual HRESULT AttributesDoubleGet(const char16_t* path, double* value) = 0;
    // type settles what happens to names that exist already: eZUT_AddNew keeps their values, and
    // eZUT_ClearDest empties the destination first. AttributesSet and NodeSet take the same choice
    // with an object as the source.
    virtual HRESULT AttributesMultipleSet(const char16_t* list, eZUpdateType type) = 0;
    virtual HRESULT AttributesSave(BSTR* list) = 0;
    virtual HRESULT AttributesClone(IZAttributes** clone) = 0;
    virtual HRESULT AttributesSet(IZAttributes* source, eZUpdateType type) = 0;
    virtual HRESULT AttributesInfoGetCount(int32_t* count) = 0;
    virtual HRESULT AttributesInfoGetByIndex(int32_t index, BSTR* name) = 0;
    virtual HRESULT AttributesInfoGet(const char16_t* path, eZInfoType type, BSTR* info) = 0;
    // Here type is text, as in NodeInfoGet, and not the eZInfoType that AttributesInfoGet takes.
    virtual HRESULT AttributesValuesInfoGet(const char16_t* path, const char16_t* value, const char16_t* type,
                                            BSTR* info) = 0;
};

// Derives from IZAttributes, so a node pointer serves wherever attributes are wanted, without
// QueryInterface.
struct IZNode : IZAttributes {    // slots 24 to 41
    virtual HRESULT NodeNameGet(BSTR* name) = 0;
    virtual HRESULT NodeNameSet(const char16_t* name) = 0;
    virtual HRESULT NodeValueGet(BSTR* value) = 0;
    virtual HRESULT NodeValueSet(const char16_t* value) = 0;
    virtual HRESULT NodePathGet(BSTR* path, IZNode* root) = 0;    // null root: from the top of the tree
    virtual HRESULT NodeParentGet(IZNode** parent) = 0;
    // A node that the caller got from another method carries a reference, so that pointer stays
    // valid after the node has left its tree.
    virtual HRESULT NodeDetach() = 0;
    virtual HRESULT NodeGetCount(int32_t* count) = 0;
    virtual HRESULT NodeGetByIndex(int32_t index, BSTR* name, IZNode** node) = 0;
    virtual HRESULT NodeAdd(const char16_t* path, const char16_t* value, IZNode** node) = 0;
    // create decides about a path that doesn't exist: nonzero makes the node, 0 only looks. Use 0
    // for a mere test, or the test itself changes the tree.
    virtual HRESULT NodeGet(const char16_t* path, int32_t create, IZNode** node) = 0;
    virtual HRESULT NodeRemove(const char16_t* path) = 0;
    virtual HRESULT NodeRemoveAll(int32_t removeAttributes) = 0;
    virtual HRESULT NodeParse(const char16_t* xml, int32_t updateName) = 0;
    virtual HRESULT NodeSave(BSTR* xml) = 0;
    virtual HRESULT NodeClone(IZNode** clone) = 0;
    virtual HRESULT NodeSet(IZNode* source, eZUpdateType type) = 0;
    virtual HRESULT NodeInfoGet(const char16_t* infoType, BSTR* description) = 0;
};

struct IZPersist : IUnknown {    // objectName is not used
    virtual HRESULT PersistSaveToFile(const char16_t* objectName, const char16_t* path, const char16_t* params) = 0;
    virtual HRESULT PersistSaveToString(const char16_t* objectName, BSTR* xml, const char16_t* params) = 0;
    // One argument carries either the XML itself or the path of a file, so the implementation has
    // to tell them apart by the text. What PersistSaveToString gives out goes in here as XML.
    virtual HRESULT PersistLoad(const char16_t* objectName, const char16_t* xmlOrPath, const char16_t* params) = 0;
};

// ---- Events and frames to the client ----

// What a callback returns is ignored.
using PFOnEvent = HRESULT (*)(int64_t userData, const char16_t* channel, const char16_t* event, const char16_t* param,
                              IUnknown* object);
using PFOnFrame = HRESULT (*)(int64_t userData, const char16_t* channel, IUnknown* frame);

// Implemented by the client and called by the engine. The texts and the object are input
// arguments, borrowed for the length of the call under COM's rules: copy a text and add a
// reference to an object that is to be kept. userData comes first in both methods, so one callback
// can serve several objects.
struct IZCallback : IUnknown {
    virtual HRESULT OnEvent(int64_t userData, const char16_t* channel, const char16_t* event, const char16_t* param,
                            IUnknown* object) = 0;
    virtual HRESULT OnFrame(int64_t userData, const char16_t* channel, IUnknown* frame) = 0;
};

// Connection points, called with IDispatch::Invoke. Arguments: channel, event, parameter (BSTR) and object (IUnknown),
// or channel and frame.
struct IZEvents : IDispatch {
    // Dispatch numbers to compare with the first argument of Invoke. Invoke holds its arguments in
    // reverse: for an event rgvarg[3] is the channel, [2] the event, [1] the parameter and [0] the
    // object; for a frame [1] is the channel and [0] the frame.
    static constexpr int32_t kOnEvent = 1, kOnFrame = 2;
};
struct IZEventsEvent : IDispatch {
    static constexpr int32_t kOnEventSafe = 1;
};
struct IZEventsFrame : IDispatch {
    // The same number as kOnEventSafe and kOnEvent. The number alone therefore doesn't tell a
    // frame from an event; a sink must also know through which interface it was connected.
    static constexpr int32_t kOnFrameSafe = 1;
};

// ---- Objects that play ----

struct IZObject : IUnknown {
    virtual HRESULT ObjectNameSet(const char16_t* name) = 0;
    virtual HRESULT ObjectNameGet(BSTR* name) = 0;
    // Default arguments come from the static type of the pointer and are no part of the table. A
    // class that overrides this without repeating the default can't be called as ObjectStart()
    // through its own type.
    virtual HRESULT ObjectStart(IUnknown* peer = nullptr) = 0;    // a client gives none: peers are the engine's own
    virtual HRESULT ObjectClose() = 0;
    // A test for eZS_Running alone misses a playlist that is playing a break, which reports
    // eZS_Break. eZS_Error is -1, so a test for nonzero would count a failed object as open.
    virtual HRESULT ObjectStateGet(eZState* state) = 0;
    virtual HRESULT ObjectCallbackSet(IZCallback* callback, int64_t userData = 0) = 0;
    virtual HRESULT ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData = 0) = 0;
    // Set the BSTR behind result to null before the call. As nothing is written there, an
    // uninitialised variable would stay so, and freeing it afterwards would free a random address.
    virtual HRESULT ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                         BSTR* result) = 0;    // result is never written
    virtual HRESULT ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) = 0;
    // Not a queue: two quick calls can give the same frame, and slow calls miss frames. IZSource
    // has readers for taking frames one after another.
    virtual HRESULT ObjectFrameGet(IZFrame** frame, const char16_t* params = nullptr) = 0;    // the last that went out
    // Comes back as a bare IUnknown; QueryFor gets the wanted interface from it, and gives an
    // empty pointer when the object doesn't answer.
    virtual HRESULT ObjectGetInternal(const char16_t* classId, IUnknown** object) = 0;
};

// Base of IZItem, whose own methods begin at slot 21, right behind the 18 of this interface. A new
// method here would shift them all.
struct IZFile : IUnknown {
    virtual HRESULT FileNameSet(const char16_t* path, const char16_t* params = nullptr) = 0;
    virtual HRESULT FileNameGet(BSTR* path) = 0;
    virtual HRESULT FilePlayStart() = 0;
    virtual HRESULT FilePlayPause(double seconds = 0) = 0;    // 0: until the next start; negative: start
    virtual HRESULT FilePlayStop(double seconds = 0) = 0;
    virtual HRESULT FileStateGet(eZState* state, double* remaining) = 0;
    virtual HRESULT FilePosSet(double position, double preroll = 0) = 0;    // negative position: where play begins
    virtual HRESULT FilePosGet(double* position) = 0;
    // With media of 60 s, in 10 and out -5 play from 10 to 55; out 0 plays on to the end.
    virtual HRESULT FileInOutSet(double in, double out) = 0;    // out 0: none; negative: back from the end
    virtual HRESULT FileInOutGet(double* in, double* out, double* duration) = 0;    // duration: of the whole media
    virtual HRESULT FileRateSet(double rate) = 0;               // negative: backwards
    virtual HRESULT FileRateGet(double* rate) = 0;
    virtual HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) = 0;
    virtual HRESULT FilePosSetTC(const Z_TIMECODE* position) = 0;
    virtual HRESULT FilePosGetTC(Z_TIMECODE* position) = 0;
    virtual HRESULT FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) = 0;
    // outSpecified says separately whether there is an out point, which FileInOutSet expresses in
    // seconds with an out of 0. Check it before using the out timecode.
    virtual HRESULT FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) = 0;
    virtual HRESULT FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) = 0;
};

struct IZItem : IZFile {    // slots 21 to 29
    virtual HRESULT ItemTypeGet(eZItemType* type) = 0;
    // With a null start only the type changes, for instance to eZST_Auto, which leaves the start
    // time to the list.
    virtual HRESULT ItemStartTimeSet(const Z_DATETIME* start, eZStartType type) = 0;    // null start: unchanged
    virtual HRESULT ItemTimesGet(Z_DATETIME* start, Z_DATETIME* stop, eZStartType* type) = 0;
    // Longer than the item's own play time when breaks are set: an item that plays 60 s and has
    // two breaks of 10 s gives 80.
    virtual HRESULT ItemPlayTimeGet(double* seconds) = 0;    // with its breaks
    virtual HRESULT ItemCommandSet(const char16_t* command, const char16_t* param, IUnknown* target) = 0;
    virtual HRESULT ItemCommandGet(BSTR* command, BSTR* param, IUnknown** target) = 0;
    virtual HRESULT ItemInnerGet(IUnknown** object) = 0;     // the object that plays the item
    virtual HRESULT ItemCommandExecute(IUnknown* source) = 0;
    virtual HRESULT ItemPosGet(double* listOffset, int32_t* index) = 0;    // index -1: in no list
};

struct IZPlaylist : IUnknown {
    virtual HRESULT PlaylistGetCount(int32_t* count, double* duration) = 0;
    // The negative numbers are particular to this method. Elsewhere -1 means the end of the list
    // (PlaylistAdd, PlaylistRemoveByIndex), a time within the list (PlaylistPosSet) or no list at
    // all (ItemPosGet), so don't pass an index on from one call to another unchecked.
    virtual HRESULT PlaylistGetByIndex(int32_t index, double* offset, BSTR* path,
                                       IZItem** item) = 0;    // -1 playing (item or break), -2 cued, -3 current, -4 next
    // As index is read and written, its variable must be set before the call. Put -1 into it again
    // before each append in a loop, or the place left by the last call is taken as the place to
    // insert.
    virtual HRESULT PlaylistAdd(IUnknown* object, const char16_t* path, const char16_t* params = nullptr,
                                int32_t* index = nullptr,     // in and out; null or -1 appends
                                IZItem** item = nullptr) = 0;
    virtual HRESULT PlaylistCommandAdd(const char16_t* command, const char16_t* param = nullptr,
                                       IUnknown* target = nullptr, int32_t* index = nullptr,
                                       IZItem** item = nullptr) = 0;
    virtual HRESULT PlaylistRemove(IZItem* item) = 0;
    virtual HRESULT PlaylistRemoveByIndex(int32_t index, int32_t extraCount) = 0;    // -1: the last
    // A move and not a target: index 4 with move -2 puts the item at 2.
    virtual HRESULT PlaylistReorder(int32_t index, int32_t move) = 0;    // move: by so many places, negative: up
    // With items of 30 s and 60 s that run back to back, index -1 and time 45 is the same place as
    // 15 s into the second item. PlaylistPosGet gives both views of a position, as fileTime and
    // listTime.
    virtual HRESULT PlaylistPosSet(int32_t index, double time, double preroll) = 0;    // index -1: time in the list
    virtual HRESULT PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime) = 0;
    virtual HRESULT PlaylistBackgroundSet(IUnknown* object, const char16_t* path, const char16_t* params,
                                          IZItem** item) = 0;
    virtual HRESULT PlaylistBackgroundGet(BSTR* path, IZItem** item) = 0;
    // Turns a time in the list into an item and the time within it, the conversion that
    // PlaylistPosSet does for index -1.
    virtual HRESULT PlaylistGetByOffset(double offset, int32_t* index, double* fileTime, BSTR* path, IZItem** item) = 0;
};

// A negative time counts back from the item's end.
struct IZBreaks : IUnknown {
    virtual HRESULT BreaksGetCount(int32_t* count, double* duration) = 0;
    virtual HRESULT BreaksGetByIndex(int32_t index, double* time, BSTR* pathOrCommand, IZItem** item) = 0;
    // In an item of 120 s, time -10 puts the break at 110 s. BreaksTimeSet reads its time the same
    // way.
    virtual HRESULT BreaksAdd(double time, IUnknown* object, const char16_t* path, const char16_t* params,
                              IZItem** item) = 0;
    virtual HRESULT BreaksCommandAdd(double time, const char16_t* command, const char16_t* param, IUnknown* target,
                                     IZItem** item) = 0;
    virtual HRESULT BreaksRemove(IZItem* item) = 0;
    // Items behind the removed ones move up, so an index kept from before names another break. To
    // remove several one by one, go from the last to the first, or use BreaksRemove with the item.
    virtual HRESULT BreaksRemoveByIndex(int32_t index, int32_t extraCount) = 0;
    virtual HRESULT BreaksTimeSet(int32_t index, double time) = 0;
};

struct IZScheduler : IUnknown {
    virtual HRESULT SchedulerGetCount(int32_t* count) = 0;
    virtual HRESULT SchedulerGetByIndex(int32_t index, Z_DATETIME* time, BSTR* command, IZItem** task) = 0;
    virtual HRESULT SchedulerGetByTime(const Z_DATETIME* from, Z_DATETIME* time, BSTR* command, IZItem** task) = 0;
    virtual HRESULT SchedulerGetNext(int32_t allTasks, int32_t index, Z_DATETIME* time, BSTR* command,
                                     IZItem** task) = 0;
    virtual HRESULT SchedulerCommandAdd(const Z_DATETIME* time, const char16_t* command, const char16_t* param,
                                        IUnknown* target, IZItem** task) = 0;
    // Has to stay although it does nothing useful: it holds slot 8, and without it SchedulerRemove
    // and those below would each move up by one.
    virtual HRESULT SchedulerAdd(const Z_DATETIME* time, IUnknown* object, const char16_t* path, const char16_t* params,
                                 IZItem** task) = 0;    // not implemented
    virtual HRESULT SchedulerRemove(IZItem* task) = 0;
    virtual HRESULT SchedulerRemoveByIndex(int32_t index, int32_t extraCount) = 0;
    virtual HRESULT SchedulerStatGet(IZItem* task, Z_DATETIME* lastRun, int32_t* runCount) = 0;
};

// ---- Picture and sound ----

struct IZFormat : IUnknown {    // name: the format as text
    virtual HRESULT FormatVideoGetCount(eZFormatType type, int32_t* count) = 0;
    virtual HRESULT FormatVideoGetByIndex(eZFormatType type, int32_t index, Z_VID_PROPS* props, BSTR* name) = 0;
    // type picks the stage that is set, from eZFT_Input to eZFT_Output; each keeps its own format,
    // so read back with the same type.
    virtual HRESULT FormatVideoSet(eZFormatType type, const Z_VID_PROPS* props) = 0;    // null: as the source has it
    virtual HRESULT FormatVideoGet(eZFormatType type, Z_VID_PROPS* props, int32_t* index, BSTR* name) = 0;
    virtual HRESULT FormatAudioGetCount(eZFormatType type, int32_t* count) = 0;
    virtual HRESULT FormatAudioGetByIndex(eZFormatType type, int32_t index, Z_AUD_PROPS* props, BSTR* name) = 0;
    virtual HRESULT FormatAudioSet(eZFormatType type, const Z_AUD_PROPS* props) = 0;
    virtual HRESULT FormatAudioGet(eZFormatType type, Z_AUD_PROPS* props, int32_t* index, BSTR* name) = 0;
};

struct IZAudio : IUnknown {
    // Describes the input as it is, so it is no way to read back what AudioSplitStringSet was
    // given.
    virtual HRESULT AudioSplitStringGet(BSTR* split, int32_t* channels) = 0;    // of the input, whatever was set
    // The example splits 12 channels: the first track gets 2, the second the next 6, the third the
    // last 4.
    virtual HRESULT AudioSplitStringSet(const char16_t* split) = 0;    // "2, 6, 4": channels of each track
    virtual HRESULT AudioTracksSetCount(int32_t tracks) = 0;
    virtual HRESULT AudioTracksGetCount(int32_t* tracks) = 0;
    virtual HRESULT AudioTrackGetByIndex(int32_t number, BSTR* description, IZAudioTrack** track) = 0;
    virtual HRESULT AudioChannelsPerTrackSet(int32_t channels) = 0;
    virtual HRESULT AudioChannelsPerTrackGet(int32_t* channels) = 0;
    // TrackIsVirtual gives sourceTrack and channels back for a track made this way.
    virtual HRESULT AudioTrackAdd(int32_t sourceTrack, const char16_t* channels, const char16_t* description,
                                  IZAudioTrack** track) = 0;    // -1: from the whole input
    virtual HRESULT AudioTrackRemove(IZAudioTrack* track) = 0;
};

// Gains in dB, ramps in seconds; channel -1 is all.
struct IZAudioTrack : IUnknown {
    virtual HRESULT TrackLoudnessGet(Z_AUDIO_TRACK_LOUDNESS* input, Z_AUDIO_TRACK_LOUDNESS* output) = 0;
    // addToTrack and addGain serve the modes that mix into another track, eZAT_Enabled_AddTo and
    // eZAT_Disabled_AddTo. The second of these is heard only through that other track.
    virtual HRESULT TrackModeSet(eZAudioTrackMode mode, int32_t addToTrack, double addGain) = 0;
    virtual HRESULT TrackModeGet(eZAudioTrackMode* mode, int32_t* addToTrack, double* addGain) = 0;
    virtual HRESULT TrackIsVirtual(int32_t* isVirtual, int32_t* sourceTrack, BSTR* channels) = 0;
    virtual HRESULT TrackChannelsGet(int32_t* inputChannels, int32_t* firstOutputChannel, int32_t* outputChannels) = 0;
    virtual HRESULT TrackChannelsSet(int32_t outputChannels) = 0;
    virtual HRESULT TrackOrderSet(int32_t order) = 0;
    virtual HRESULT TrackOrderGet(int32_t* order) = 0;
    virtual HRESULT TrackChannelOrderSet(int32_t input, int32_t channel, int32_t order) = 0;    // input must be 0
    virtual HRESULT TrackChannelOrderGet(int32_t input, int32_t channel, int32_t* order) = 0;
    // In dB 0 leaves the level as it is, -20 is a tenth of the amplitude and +6 about double. A
    // linear factor such as 1.0 for full level would raise it by 1 dB instead.
    virtual HRESULT TrackGainSet(int32_t channel, double gain, double ramp) = 0;
    virtual HRESULT TrackGainGet(int32_t channel, double* gain) = 0;
    virtual HRESULT TrackMuteSet(int32_t channel, int32_t mute, double ramp) = 0;
    virtual HRESULT TrackMuteGet(int32_t channel, int32_t* mute) = 0;
};

struct IZPreview : IUnknown {
    virtual HRESULT PreviewEnable(const char16_t* channel, int32_t audio, int32_t video) = 0;
    // The window travels as a 64-bit integer, so the signature is the same for 32-bit and 64-bit
    // clients; a handle has to be cast.
    virtual HRESULT PreviewWindowSet(const char16_t* channel, int64_t window) = 0;
    virtual HRESULT PreviewFullScreen(const char16_t* channel, int32_t fullScreen, int32_t display) = 0;
    virtual HRESULT PreviewIsFullScreen(const char16_t* channel, int32_t* fullScreen, int32_t* display) = 0;
    virtual HRESULT PreviewAudioVolumeSet(const char16_t* channel, int32_t audioChannel,
                                          double volume) = 0;    // dB: 0 full, -100 silence
    virtual HRESULT PreviewAudioVolumeGet(const char16_t* channel, int32_t audioChannel, double* volume) = 0;
    virtual HRESULT PreviewSetCursor(const char16_t* channel, eZCursorType cursor) = 0;
    // The return value carries the answer as well, so a success test must compare with S_OK:
    // S_FALSE also passes SUCCEEDED.
    virtual HRESULT PreviewIsEnabled(const char16_t* channel, int32_t* audio, int32_t* video) = 0;    // S_OK: enabled
    virtual HRESULT PreviewWindowSetVB6(const char16_t* channel, int32_t window) = 0;
};

// ---- Plug-ins ----

struct IZPlugins : IUnknown {
    virtual HRESULT PluginsGetCount(int32_t* count) = 0;
    virtual HRESULT PluginsGetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) = 0;
    virtual HRESULT PluginsAdd(IUnknown* plugin, int64_t userData = 0) = 0;
    virtual HRESULT PluginsRemove(IUnknown* plugin) = 0;    // null: all
    // The form for callers without a 64-bit integer. userData has 32 bits here, so an address from
    // a 64-bit process doesn't fit; such clients use PluginsAdd.
    virtual HRESULT PluginsAddVB6(IUnknown* plugin, int32_t userData) = 0;
    virtual HRESULT PluginsGetByIndexVB6(int32_t index, IUnknown** plugin, int32_t* userData) = 0;
    virtual HRESULT PluginsReorder(IUnknown* plugin, int32_t change) = 0;
};

// Written by the client. A plug-in that wants frames also answers IZFProcess, one that wants events IZCallback.
struct IZPlugin : IUnknown {
    // newFrame may stay empty: the frame goes on as it is, with what the plug-in has changed in it. It is null behind
    // an overlay or another plug-in's own frame. Who needs it there answers E_POINTER, and is called again with it.
    virtual HRESULT OnMediaReceive(int64_t userData, IUnknown* sender, IUnknown* frame, IUnknown** newFrame) = 0;
    // sender tells the streams apart when one plug-in has been added to several objects; state
    // kept from frame to frame should be kept for each sender.
    virtual HRESULT OnMediaEnd(int64_t userData, IUnknown* sender, uint32_t flags) = 0;
    virtual HRESULT OnMediaFlush(int64_t userData, IUnknown* sender, uint32_t flags) = 0;
};

// ---- Frames between objects: the engine's own parts answer the first two, and a client only takes from IZSource ----

struct IZReceiver : IUnknown {    // channel of the first two: in and out
    // Since channel goes both ways, it must be null or a BSTR allocated by the caller, not a
    // literal: under COM's rule the callee may free it and put another there. The text that comes
    // back is the name to give to the later calls.
    virtual HRESULT ReceiverChannelAdd(IUnknown* sender, BSTR* channel, const char16_t* params) = 0;
    virtual HRESULT ReceiverChannelAddByName(const char16_t* sender, BSTR* channel, const char16_t* params) = 0;
    virtual HRESULT ReceiverChannelRemove(const char16_t* channel) = 0;
    virtual HRESULT ReceiverChannelGetCount(int32_t* count) = 0;
    virtual HRESULT ReceiverChannelGetByIndex(int32_t index, BSTR* channel, BSTR* sender, BSTR* previousSender,
                                              BSTR* params) = 0;
    virtual HRESULT ReceiverPutFrame(const char16_t* channel, IZFrame* frame) = 0;
    virtual HRESULT ReceiverPutFlush(const char16_t* channel) = 0;
    virtual HRESULT ReceiverPutEOS(const char16_t* channel, int32_t removeChannel) = 0;
};

struct IZSenders : IUnknown {
    // The new search can change the order, so an index is good only until the next count. Call
    // this before SendersGetByIndex, and keep the name for SendersGet rather than the index.
    virtual HRESULT SendersGetCount(int32_t* count) = 0;    // looks for senders anew
    virtual HRESULT SendersGetByIndex(int32_t index, BSTR* name, Z_VID_PROPS* video, Z_AUD_PROPS* audio) = 0;
    virtual HRESULT SendersGet(const char16_t* name, IUnknown** sender) = 0;
};

struct IZSource : IUnknown {    // maxWait in 100 ns; flags: eFrameGetFlags
    // A wait of 40 ms is 400000. The buffer count sits in bits 8 to 15: a synchronous reader with
    // 5 buffers is 5 * 0x100 + eFGT_Sync = 0x501. eFGT_Remove is -1 and has all bits set, so an
    // implementation must compare with it before testing single flags.
    virtual HRESULT SourceFrameGet(int64_t maxWait, IZFrame** frame, int32_t flags) = 0;
    // Start with a reader of 0, keep the number that comes back and pass it on each call; setting
    // it to 0 again makes another reader. A call with eFGT_Remove ends it.
    virtual HRESULT SourceFrameGetEx(int64_t* reader, int64_t maxWait, IZFrame** frame,
                                     int32_t flags) = 0;    // reader: in and out, 0 makes a new one
};

// ---- Devices: answered by live sources, passed on by their items ----

struct IZDevice : IUnknown {
    // Use the same enumTypes and type for DeviceGetByIndex, as the index counts within the list
    // that these two select.
    virtual HRESULT DeviceGetCount(int32_t enumTypes, const char16_t* type, int32_t* count) = 0;
    virtual HRESULT DeviceGetByIndex(int32_t enumTypes, const char16_t* type, int32_t index, BSTR* name, BSTR* xml) = 0;
    virtual HRESULT DeviceSet(const char16_t* type, const char16_t* name, const char16_t* param) = 0;
    virtual HRESULT DeviceGet(const char16_t* type, BSTR* name, BSTR* param, int32_t* index) = 0;
    virtual HRESULT DeviceShowProps(const char16_t* type, const char16_t* propsType, int64_t window) = 0;
};

struct IZDeckControl : IUnknown {
    // The deck's own error comes back beside the HRESULT here and in the commands below, so look
    // at both; eZDE_None means no deck error.
    virtual HRESULT DeckOpen(int32_t dropFrame, eZDeckError* error) = 0;
    virtual HRESULT DeckClose(int32_t standby) = 0;
    virtual HRESULT DeckGetCurrentState(eZDeckMode* mode, eZDeckVtrState* state, int32_t* flags) = 0;
    virtual HRESULT DeckSetStandby(int32_t standby) = 0;
    // input and output are addresses cast to integers, and both buffers must stay valid during the
    // call. DeckSendCommand_I takes the same arguments as typed pointers. Its different name
    // matters: a compiler may group overloads in the table and so change the slots.
    virtual HRESULT DeckSendCommand(int32_t inputSize, int64_t input, int32_t* outputSize, int64_t output,
                                    int32_t outputCapacity, eZDeckError* error) = 0;    // addresses
    virtual HRESULT DeckSendCommand_I(int32_t inputSize, const uint8_t* input, int32_t* outputSize, uint8_t* output,
                                      int32_t outputCapacity, eZDeckError* error) = 0;
    virtual HRESULT DeckPlay(eZDeckError* error) = 0;
    virtual HRESULT DeckStop(eZDeckError* error) = 0;
    virtual HRESULT DeckTogglePlayStop(eZDeckError* error) = 0;
    virtual HRESULT DeckEject(eZDeckError* error) = 0;
    // The whole record is passed, unlike in FilePosSetTC, which takes its address. A declaration
    // in another language must follow this, or the arguments behind it are misread.
    virtual HRESULT DeckGoToTimecode(Z_TIMECODE position, eZDeckError* error) = 0;    // by value
    virtual HRESULT DeckFastForward(int32_t viewTape, eZDeckError* error) = 0;
    virtual HRESULT DeckRewind(int32_t viewTape, eZDeckError* error) = 0;
    virtual HRESULT DeckStepForward(eZDeckError* error) = 0;
    virtual HRESULT DeckStepBack(eZDeckError* error) = 0;
    virtual HRESULT DeckJog(double rate, eZDeckError* error) = 0;
    virtual HRESULT DeckShuttle(double rate, eZDeckError* error) = 0;
    virtual HRESULT DeckGetTimecodeString(BSTR* timecode, eZDeckError* error) = 0;
    virtual HRESULT DeckGetTimecode(Z_TIMECODE* timecode, eZDeckError* error) = 0;
    virtual HRESULT DeckSetPreroll(int32_t seconds) = 0;
    virtual HRESULT DeckGetPreroll(int32_t* seconds) = 0;
    // Counted in fields, two to an interlaced frame: an offset of 2 is one frame.
    virtual HRESULT DeckSetCaptureOffset(int32_t fields) = 0;
    virtual HRESULT DeckGetCaptureOffset(int32_t* fields) = 0;
    virtual HRESULT DeckSetExportOffset(int32_t fields) = 0;
    virtual HRESULT DeckGetExportOffset(int32_t* fields) = 0;
    virtual HRESULT DeckGetManualExportOffset(int32_t* fields) = 0;
    // These timecodes are plain integers, not the Z_TIMECODE record that DeckGetTimecode fills, so
    // its result can't be passed on directly.
    virtual HRESULT DeckStartExport(int32_t inTimecode, int32_t outTimecode, int32_t mode, eZDeckError* error) = 0;
    virtual HRESULT DeckStartCapture(int32_t useVitc, int32_t inTimecode, int32_t outTimecode, eZDeckError* error) = 0;
    virtual HRESULT DeckGetDeviceID(int32_t* deviceId, eZDeckError* error) = 0;
    virtual HRESULT DeckAbort() = 0;
    virtual HRESULT DeckCrashRecordStart(eZDeckError* error) = 0;
    virtual HRESULT DeckCrashRecordStop(eZDeckError* error) = 0;
};
