// What filters say to each other: pins, samples and their allocators, seeking. Times are in 100 ns.
#pragma once
#include "platform/com/MediaType.h"
#include "platform/com/Stream.h"

// clang-format off
Z_INTERFACE(IPin,                            "56A86891-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IEnumPins,                       "56A86892-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IEnumMediaTypes,                 "89C31040-846B-11CE-97D3-00AA0055595A")
Z_INTERFACE(IEnumFilters,                    "56A86893-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaFilter,                    "56A86899-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IBaseFilter,                     "56A86895-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IFilterGraph,                    "56A8689F-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IReferenceClock,                 "56A86897-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaEventSink,                 "56A868A2-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaSample,                    "56A8689A-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaSample2,                   "36B73884-C2C8-11CF-8B46-00805F6CEF60")
Z_INTERFACE(IMemAllocator,                   "56A8689C-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMemAllocatorCallbackTemp,       "379A0CF0-C1DE-11D2-ABF5-00A0C905F375")
Z_INTERFACE(IMemAllocatorNotifyCallbackTemp, "92980B30-C1DE-11D2-ABF5-00A0C905F375")
Z_INTERFACE(IMemAllocatorEx,                 "9039B6A1-2744-48D0-A7ED-7A3344EF9F9A")
Z_INTERFACE(IMemInputPin,                    "56A8689D-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IQualityControl,                 "56A868A5-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IMediaSeeking,                   "36B73880-C2C8-11CF-8B46-00805F6CEF60")
Z_INTERFACE(IFileSourceFilter,               "56A868A6-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IAMFilterMiscFlags,              "2DD74950-A890-11D1-ABE8-00A0C905F375")
Z_INTERFACE(IAMStreamConfig,                 "C6E13340-30AC-11D0-A18C-00A0C9118956")
Z_INTERFACE(IKsPropertySet,                  "31EFAC30-515C-11D0-A9AA-00AA0061BE93")
Z_INTERFACE(IBasicVideo,                     "56A868B5-0AD4-11CE-B03A-0020AF0BA770")
Z_INTERFACE(IBasicAudio,                     "56A868B3-0AD4-11CE-B03A-0020AF0BA770")
// clang-format on

// Beside those of nolvaret/Results.h.
inline constexpr HRESULT VFW_E_NO_ACCEPTABLE_TYPES = HRESULT(0x80040207);
// The top bit is set in these codes, so they are negative as HRESULT and FAILED is true for them.
inline constexpr HRESULT VFW_E_NO_ALLOCATOR = HRESULT(0x8004020A);
inline constexpr HRESULT VFW_E_CANNOT_CONNECT = HRESULT(0x80040217);
inline constexpr HRESULT VFW_E_CANNOT_RENDER = HRESULT(0x80040218);

// The pin of a source that has not looked into its file.
inline constexpr GUID MEDIATYPE_Stream = Guid("E436EB83-524F-11CE-9F53-0020AF0BA770");

// ---- Enumerators. The caller owns what Next gives: a reference, or a record for DeleteMediaType ----

template <class Self, class Element>
struct IEnumOf : IUnknown {
    using Item = Element;
    // The array needs room for count entries. S_FALSE is a success code, so a loop over single
    // items must go on while the result is S_OK; with SUCCEEDED it would not stop at the end.
    virtual HRESULT Next(uint32_t count, Element** items, uint32_t* fetched) = 0;    // S_FALSE: fewer than asked
    virtual HRESULT Skip(uint32_t count) = 0;
    virtual HRESULT Reset() = 0;
    // Self is the interface that derives from this one, so a copy comes back in its own type
    // without a cast.
    virtual HRESULT Clone(Self** copy) = 0;
};
struct IEnumPins : IEnumOf<IEnumPins, IPin> {};
struct IEnumMediaTypes : IEnumOf<IEnumMediaTypes, AM_MEDIA_TYPE> {};
struct IEnumFilters : IEnumOf<IEnumFilters, IBaseFilter> {};

// ---- Filters and pins ----

enum PIN_DIRECTION : int32_t { PINDIR_INPUT, PINDIR_OUTPUT };
// The order matters: a filter passes through State_Paused on the way from stopped to running and
// back, and it is in Pause that a stream fills up.
enum FILTER_STATE : int32_t { State_Stopped, State_Paused, State_Running };

// Leaves 127 UTF-16 units for the name itself.
inline constexpr size_t kFilterNameSize = 128;    // with the terminator; also of pins

// Whoever asks must release pFilter after each successful call, even if only the name or direction
// was wanted; otherwise the filter outlives its graph.
struct PIN_INFO {
    IBaseFilter* pFilter;    // with a reference
    PIN_DIRECTION dir;
    char16_t achName[kFilterNameSize];
};

// pGraph needs a null check before its release, since a filter can be asked before it joins a
// graph.
struct FILTER_INFO {
    char16_t achName[kFilterNameSize];
    IFilterGraph* pGraph;    // with a reference; null outside a graph
};

// Connect is called on the output pin, which settles type and allocator and calls
// ReceiveConnection on the input. The stream then runs the same way: samples, EndOfStream, flushes
// and NewSegment go from output to input.
struct IPin : IUnknown {
    virtual HRESULT Connect(IPin* input, const AM_MEDIA_TYPE* type) = 0;    // null type: any that both take
    virtual HRESULT ReceiveConnection(IPin* output, const AM_MEDIA_TYPE* type) = 0;
    // A connection has two ends, so both pins need the call; after only one, the other still holds
    // its peer.
    virtual HRESULT Disconnect() = 0;    // this side only; S_FALSE when it was free
    virtual HRESULT ConnectedTo(IPin** peer) = 0;
    virtual HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT QueryPinInfo(PIN_INFO* info) = 0;
    virtual HRESULT QueryDirection(PIN_DIRECTION* direction) = 0;
    virtual HRESULT QueryId(char16_t** id) = 0;    // for CoTaskMemFree
    virtual HRESULT QueryAccept(const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT EnumMediaTypes(IEnumMediaTypes** types) = 0;
    virtual HRESULT QueryInternalConnections(IPin** pins, uint32_t* count) = 0;
    // Belongs in order behind the last sample, so it comes from the thread that delivers.
    virtual HRESULT EndOfStream() = 0;
    // Comes from another thread than the one that delivers, as that one may be blocked in Receive.
    // Until EndFlush the pin refuses samples, so nothing from the old position gets through.
    virtual HRESULT BeginFlush() = 0;
    virtual HRESULT EndFlush() = 0;
    // Moves the zero point of the samples that follow. With start 50,000,000 (5 s) and rate 1, a
    // sample stamped 10,000,000 shows second 6 of the film.
    virtual HRESULT NewSegment(int64_t start, int64_t stop, double rate) = 0;
};

struct IReferenceClock : IUnknown {
    virtual HRESULT GetTime(int64_t* time) = 0;
};

struct IMediaFilter : IPersist {
    virtual HRESULT Stop() = 0;
    virtual HRESULT Pause() = 0;
    // A sample is due at startTime plus its own start: with startTime 70,000,000 and a sample at
    // 10,000,000, when the clock reads 80,000,000.
    virtual HRESULT Run(int64_t startTime) = 0;    // the clock's time at stream time 0
    virtual HRESULT GetState(uint32_t timeoutMs, FILTER_STATE* state) = 0;
    virtual HRESULT SetSyncSource(IReferenceClock* clock) = 0;
    virtual HRESULT GetSyncSource(IReferenceClock** clock) = 0;
};

struct IBaseFilter : IMediaFilter {
    virtual HRESULT EnumPins(IEnumPins** pins) = 0;
    virtual HRESULT FindPin(const char16_t* id, IPin** pin) = 0;
    virtual HRESULT QueryFilterInfo(FILTER_INFO* info) = 0;
    // The graph owns its filters, so a filter that kept a counted reference to the graph would
    // close a cycle and neither would ever be freed.
    virtual HRESULT JoinFilterGraph(IFilterGraph* graph, const char16_t* name) = 0;    // null graph: leave
    virtual HRESULT QueryVendorInfo(char16_t** vendor) = 0;
};

// Every change needs a stopped graph.
struct IFilterGraph : IUnknown {
    // VFW_S_DUPLICATE_NAME is a success: the filter is in the graph, but under another name than
    // the one asked for, which QueryFilterInfo tells.
    virtual HRESULT AddFilter(IBaseFilter* filter, const char16_t* name) = 0;    // VFW_S_DUPLICATE_NAME: numbered
    virtual HRESULT RemoveFilter(IBaseFilter* filter) = 0;                       // disconnects it
    virtual HRESULT EnumFilters(IEnumFilters** filters) = 0;                     // in the order of adding
    virtual HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT Disconnect(IPin* pin) = 0;    // one side
};

// The pointer identifies the filter and may be compared; calling through it is only allowed while
// someone else holds a reference.
inline constexpr int32_t EC_COMPLETE = 0x01;    // a result, and the IBaseFilter that has ended, without a reference

struct IMediaEventSink : IUnknown {
    virtual HRESULT Notify(int32_t code, intptr_t first, intptr_t second) = 0;
};

struct IFileSourceFilter : IUnknown {
    // A null type leaves it to the filter to find out what the file holds.
    virtual HRESULT Load(const char16_t* path, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT GetCurFile(char16_t** path, AM_MEDIA_TYPE* type) = 0;    // path for CoTaskMemFree; type may be null
};

inline constexpr uint32_t AM_FILTER_MISC_FLAGS_IS_RENDERER = 1;
struct IAMFilterMiscFlags : IUnknown {
    virtual uint32_t GetMiscFlags() = 0;
};

struct IQualityControl : IUnknown {
    virtual HRESULT Notify(IBaseFilter* sender, int64_t lateness) = 0;
    virtual HRESULT SetSink(IQualityControl* sink) = 0;
};

// Of capture pins.
struct IAMStreamConfig : IUnknown {
    // The caller owns the record and frees it with DeleteMediaType.
    virtual HRESULT GetFormat(AM_MEDIA_TYPE** type) = 0;
};
inline constexpr GUID AMPROPSETID_Pin = Guid("9B00F101-1567-11D1-B3F1-00AA003761C5");    // property 0: the category
inline constexpr GUID PIN_CATEGORY_CAPTURE = Guid("FB6C4281-0353-11D1-905F-0000C0CC16BA");
struct IKsPropertySet : IUnknown {
    // For the category, value points to a GUID and size is 16.
    virtual HRESULT Get(const GUID& set, uint32_t property, void* value, uint32_t size) = 0;
};

// Marks of the renderers.
struct IBasicVideo : IUnknown {};
struct IBasicAudio : IUnknown {};

// ---- Samples ----

struct IMediaSample : IUnknown {
    virtual HRESULT GetPointer(uint8_t** buffer) = 0;
    virtual int32_t GetSize() = 0;
    virtual HRESULT GetTime(int64_t* start, int64_t* stop) = 0;    // from the segment's start
    // Null pointers take the times away, which is why they are not passed as plain numbers.
    virtual HRESULT SetTime(const int64_t* start, const int64_t* stop) = 0;
    // Compare with S_OK: S_FALSE means no, yet SUCCEEDED is true for it.
    virtual HRESULT IsSyncPoint() = 0;    // S_OK or S_FALSE, as the other two
    virtual HRESULT SetSyncPoint(int32_t on) = 0;
    virtual HRESULT IsPreroll() = 0;
    virtual HRESULT SetPreroll(int32_t on) = 0;
    // The part of the buffer in use, at most GetSize: a buffer of 65,536 bytes may carry a packet
    // of 1,200.
    virtual int32_t GetActualDataLength() = 0;
    virtual HRESULT SetActualDataLength(int32_t length) = 0;
    // With S_OK the format changes at this very sample, so a receiver must look here before it
    // reads the bytes; it then frees the record.
    virtual HRESULT GetMediaType(AM_MEDIA_TYPE** type) = 0;    // S_FALSE: that of the sample before
    virtual HRESULT SetMediaType(const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT IsDiscontinuity() = 0;
    virtual HRESULT SetDiscontinuity(int32_t on) = 0;
    // Positions in the stream's own count, such as frame numbers, and not the times of
    // presentation.
    virtual HRESULT GetMediaTime(int64_t* start, int64_t* end) = 0;
    virtual HRESULT SetMediaTime(const int64_t* start, const int64_t* end) = 0;
};

// Bits to be combined: 0x11 is a splice point with a valid start, 0x110 a sample whose start and
// stop are both valid.
inline constexpr uint32_t AM_SAMPLE_SPLICEPOINT = 0x1, AM_SAMPLE_PREROLL = 0x2, AM_SAMPLE_DATADISCONTINUITY = 0x4,
                          AM_SAMPLE_TYPECHANGED = 0x8, AM_SAMPLE_TIMEVALID = 0x10, AM_SAMPLE_STOPVALID = 0x100;

// cbData holds the size of the record. tStart and tStop mean something only if dwSampleFlags has
// the bit for each.
struct AM_SAMPLE2_PROPERTIES {
    uint32_t cbData, dwTypeSpecificFlags, dwSampleFlags;
    int32_t lActual;
    int64_t tStart, tStop;
    uint32_t dwStreamId;
    AM_MEDIA_TYPE* pMediaType;
    uint8_t* pbBuffer;
    int32_t cbBuffer;
};
// The record is passed as raw bytes, so its layout must not move. With 8-byte pointers: 16 for the
// first four fields, 16 for the times, 8 for dwStreamId with padding, 16 for two pointers, 8 for
// cbBuffer with padding.
static_assert(sizeof(AM_SAMPLE2_PROPERTIES) == 64);

struct IMediaSample2 : IMediaSample {
    // A smaller size asks for the leading fields only: 16 bytes reach up to and including lActual.
    virtual HRESULT GetProperties(uint32_t size, uint8_t* properties) = 0;
    virtual HRESULT SetProperties(uint32_t size, const uint8_t* properties) = 0;
};

// cbPrefix bytes lie in front of the address that GetPointer gives and are not counted in
// cbBuffer.
struct ALLOCATOR_PROPERTIES {
    int32_t cBuffers, cbBuffer, cbAlign, cbPrefix;
};
// Makes GetBuffer fail at once when no buffer is free.
inline constexpr uint32_t AM_GBF_NOWAIT = 4;

struct IMemAllocator : IUnknown {
    // The allocator may settle on other values than requested, so the caller must check actual
    // before relying on them. Buffers can't be changed while committed.
    virtual HRESULT SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) = 0;
    virtual HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) = 0;
    // GetBuffer works only between Commit and Decommit. To stop, decommit before waiting for the
    // delivering thread, which may itself be waiting for a buffer.
    virtual HRESULT Commit() = 0;
    virtual HRESULT Decommit() = 0;    // ends every wait in GetBuffer
    virtual HRESULT GetBuffer(IMediaSample** sample, const int64_t* start, const int64_t* end, uint32_t flags) = 0;
    // Called by the sample when its last reference goes; users of a sample just release it.
    virtual HRESULT ReleaseBuffer(IMediaSample* sample) = 0;
};

struct IMemAllocatorNotifyCallbackTemp : IUnknown {
    virtual HRESULT NotifyRelease() = 0;
};

struct IMemAllocatorCallbackTemp : IMemAllocator {
    virtual HRESULT SetNotify(IMemAllocatorNotifyCallbackTemp* callback) = 0;
    virtual HRESULT GetFreeCount(int32_t* count) = 0;
};

struct IMemAllocatorEx : IUnknown {
    virtual HRESULT SetMediaType(const AM_MEDIA_TYPE* type) = 0;    // for the next sample
};

struct IMemInputPin : IUnknown {
    // The output may take this allocator or bring its own. NotifyAllocator then tells the input
    // which one it is, before the first sample; readOnly forbids the input to change the bytes.
    virtual HRESULT GetAllocator(IMemAllocator** allocator) = 0;
    virtual HRESULT NotifyAllocator(IMemAllocator* allocator, int32_t readOnly) = 0;
    virtual HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) = 0;
    // S_FALSE passes SUCCEEDED, so a sender must test for S_OK or it would go on after being told
    // to stop. A receiver that keeps the sample beyond the call takes a reference.
    virtual HRESULT Receive(IMediaSample* sample) = 0;    // may block; S_FALSE: send no more until the next position
    // done tells how many samples were taken, which matters when the call ends early.
    virtual HRESULT ReceiveMultiple(IMediaSample** samples, int32_t count, int32_t* done) = 0;
    virtual HRESULT ReceiveCanBlock() = 0;
};

// ---- Seeking ----

inline constexpr GUID TIME_FORMAT_MEDIA_TIME = Guid("7B785574-8C82-11CF-BC0C-00AA00AC74F6");
// The low two bits choose the mode, so test flags & 3. NoPositioning leaves that position as it
// is, which lets a caller move current and keep stop.
inline constexpr uint32_t AM_SEEKING_NoPositioning = 0, AM_SEEKING_AbsolutePositioning = 1,
                          AM_SEEKING_PositioningBitsMask = 3;
// A source that seeks freely and knows its length reports 0x27, the sum of all four.
inline constexpr uint32_t AM_SEEKING_CanSeekAbsolute = 0x1, AM_SEEKING_CanSeekForwards = 0x2,
                          AM_SEEKING_CanSeekBackwards = 0x4, AM_SEEKING_CanGetDuration = 0x20;

struct IMediaSeeking : IUnknown {
    virtual HRESULT GetCapabilities(uint32_t* capabilities) = 0;
    // In and out: the caller passes the bits it wants and gets back those that are present.
    virtual HRESULT CheckCapabilities(uint32_t* capabilities) = 0;
    virtual HRESULT IsFormatSupported(const GUID* format) = 0;
    virtual HRESULT QueryPreferredFormat(GUID* format) = 0;
    virtual HRESULT GetTimeFormat(GUID* format) = 0;
    virtual HRESULT IsUsingTimeFormat(const GUID* format) = 0;
    virtual HRESULT SetTimeFormat(const GUID* format) = 0;
    virtual HRESULT GetDuration(int64_t* duration) = 0;
    virtual HRESULT GetStopPosition(int64_t* stop) = 0;
    virtual HRESULT GetCurrentPosition(int64_t* current) = 0;
    // A null format stands for the one in use.
    virtual HRESULT ConvertTimeFormat(int64_t* target, const GUID* targetFormat, int64_t source,
                                      const GUID* sourceFormat) = 0;
    // Both positions are in the current time format; in media time, 5 s is 50,000,000.
    virtual HRESULT SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) = 0;
    virtual HRESULT GetPositions(int64_t* current, int64_t* stop) = 0;
    virtual HRESULT GetAvailable(int64_t* earliest, int64_t* latest) = 0;
    virtual HRESULT SetRate(double rate) = 0;
    virtual HRESULT GetRate(double* rate) = 0;
    virtual HRESULT GetPreroll(int64_t* preroll) = 0;
};
