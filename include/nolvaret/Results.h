// What every call answers. Values are fixed; a value may mean different things in different folders, so code uses the
// name of the folder that it talks to, and passes a foreign code on only where both mean the same.
#pragma once
#include <cstdint>

using HRESULT = int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;                               // nothing to do, or nothing there
inline constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);           // also: not handled here, try the next way
inline constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
inline constexpr HRESULT E_POINTER = HRESULT(0x80004003);
inline constexpr HRESULT E_ABORT = HRESULT(0x80004004);             // a flush or a close ended the wait
inline constexpr HRESULT E_FAIL = HRESULT(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = HRESULT(0x8000FFFF);        // wrong state
inline constexpr HRESULT E_ACCESSDENIED = HRESULT(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = HRESULT(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = HRESULT(0x80040154); // an optional class is missing: go on without
inline constexpr HRESULT CO_E_CLASS_CREATE_FAILED = HRESULT(0x80080001);    // no frame factory
inline constexpr HRESULT CONNECT_E_NOCONNECTION = HRESULT(0x80040200);
inline constexpr HRESULT CONNECT_E_ADVISELIMIT = HRESULT(0x80040201);
inline constexpr HRESULT CONNECT_E_CANNOTCONNECT = HRESULT(0x80040202);

constexpr bool FAILED(HRESULT hr) { return hr < 0; }
constexpr bool SUCCEEDED(HRESULT hr) { return hr >= 0; }

// A system error as a result.
constexpr HRESULT HRESULT_FROM_WIN32(uint32_t error) { return HRESULT(error ? 0x80070000 | (error & 0xFFFF) : 0); }

// Everywhere the same
inline constexpr HRESULT Z_E_NO_ENTRY = HRESULT(0x80070002);        // no such file, channel, item or track
inline constexpr HRESULT Z_E_FORKED = HRESULT(0x8007000A);          // this process is a copy of one that uses the engine
inline constexpr HRESULT Z_E_EXISTS = HRESULT(0x80070050);          // the name is taken, the thread runs already
inline constexpr HRESULT Z_E_NO_PROCEDURE = HRESULT(0x8007007F);    // a module without DllGetClassObject
inline constexpr HRESULT Z_E_BUSY = HRESULT(0x800700AA);
inline constexpr HRESULT Z_E_END_OF_MEDIA = HRESULT(0x8007044C);    // the source, or a channel's receiver, has ended
inline constexpr HRESULT Z_E_NOT_FOUND = HRESULT(0x80070490);       // no such property, reader or client
inline constexpr HRESULT Z_E_INDEX = HRESULT(0x80070585);           // index out of range
inline constexpr HRESULT Z_E_TIMEOUT = HRESULT(0x800705B4);         // nothing yet, or the thread still runs
inline constexpr HRESULT Z_E_OWN_THREAD = HRESULT(0x80070610);      // a thread can't wait for its own end
inline constexpr HRESULT Z_E_PEER_GONE = HRESULT(0x800706BA);       // the other process has ended
inline constexpr HRESULT Z_E_PEER_FAILED = HRESULT(0x800706BE);     // it ended during the call
inline constexpr HRESULT Z_E_EMPTY = HRESULT(0x800710D2);           // an empty list, or no frame yet

// formats/
inline constexpr HRESULT FORMAT_E_NOT_ACCEPTED = HRESULT(0x8004022A);

// packer/
inline constexpr HRESULT PACKER_E_NOT_NOW = HRESULT(0x80040203);        // not taken, its source is off air: to be offered again
inline constexpr HRESULT PACKER_E_NOT_CURRENT = HRESULT(0x80040208);    // another source is current
inline constexpr HRESULT PACKER_E_NO_RECEIVER = HRESULT(0x80040209);
inline constexpr HRESULT PACKER_E_STOPPED = HRESULT(0x80040226);
inline constexpr HRESULT PACKER_E_NEW_STRETCH = HRESULT(0x80040227);    // the channel waits for a Break frame
inline constexpr HRESULT PACKER_E_FORMAT = HRESULT(0x80040248);     // no change while sound is buffered
inline constexpr HRESULT PACKER_E_NO_CHANNEL = HRESULT(0x80040256);
inline constexpr HRESULT PACKER_E_ENDED = HRESULT(0x80070026);      // the channel has ended
inline constexpr HRESULT PACKER_S_OVERWRITTEN = 0x5B4;              // taken, but older sound was lost

// exchange/
inline constexpr HRESULT EXCHANGE_E_CONNECTED = HRESULT(0x80040204);        // this sender is connected already
inline constexpr HRESULT EXCHANGE_E_CLOSED = HRESULT(0x80040227);           // until the next Break frame
inline constexpr HRESULT EXCHANGE_E_SELF = HRESULT(0x80040231);             // a receiver can't feed itself
inline constexpr HRESULT EXCHANGE_E_FOREIGN_SENDER = HRESULT(0x80070050);   // not connected to this channel
inline constexpr HRESULT EXCHANGE_S_NO_AUDIO = 0x40258;                     // taken, but the sound wasn't played

// video/
inline constexpr HRESULT VIDEO_E_NO_GREY = HRESULT(0x80040200);             // no grey picture from this format
inline constexpr HRESULT VIDEO_E_NO_CONVERSION = HRESULT(0x80040201);       // between these two formats
inline constexpr HRESULT VIDEO_E_FORMAT = HRESULT(0x80040248);
inline constexpr HRESULT VIDEO_E_EXCEPTION = HRESULT(0x80070428);           // a converter threw

// audio/
inline constexpr HRESULT AUDIO_E_FORMAT = HRESULT(0x80040248);
inline constexpr HRESULT AUDIO_E_TOO_MANY_TRACKS = HRESULT(0x80070027);     // for this number of channels per track
inline constexpr HRESULT AUDIO_E_DISABLED = HRESULT(0x80070032);
inline constexpr HRESULT AUDIO_E_CHANNELS_FIXED = HRESULT(0x80070055);      // the object sets them for all tracks
inline constexpr HRESULT AUDIO_E_NO_ROOM = HRESULT(0x8007007A);             // more than 32 channels, or no such track
inline constexpr HRESULT AUDIO_E_NOT_VIRTUAL = HRESULT(0x80070120);         // tracks of the input can't be removed

// readers/, fileobject/
inline constexpr HRESULT FILE_E_WRONG_STATE = HRESULT(0x80040227);          // no target, or its reader isn't open, or is already
inline constexpr HRESULT FILE_E_NETWORK = HRESULT(0x80070032);              // no single frames from a network stream
inline constexpr HRESULT FILE_E_SERVER_ENDED = HRESULT(0x8007042B);         // the reader's process, before it was ready
inline constexpr HRESULT FILE_E_BAD_IMAGE = HRESULT(0x80070570);
inline constexpr HRESULT FILE_E_NO_VIDEO = HRESULT(0x800710CC);

// output/
inline constexpr HRESULT OUTPUT_E_HANDLED = HRESULT(0x80070019);            // outside the range, or the end was seen to
inline constexpr HRESULT OUTPUT_S_AGAIN = 0x40237;                          // send the same frame once more

// playlist/
inline constexpr HRESULT PLAYLIST_E_MOVED = HRESULT(0x80040203);            // the command has moved the list itself
inline constexpr HRESULT PLAYLIST_E_NOT_IN_LIST = HRESULT(0x80040227);      // the current item was taken out
inline constexpr HRESULT PLAYLIST_E_NOT_ALONE = HRESULT(0x8007000C);        // only the list can do this, not an item
inline constexpr HRESULT PLAYLIST_E_BEFORE_IN = HRESULT(0x80070019);        // before the list's in point
inline constexpr HRESULT PLAYLIST_E_END = HRESULT(0x80070026);              // the list has ended; no task after that time
inline constexpr HRESULT PLAYLIST_E_OTHER_CONTAINER = HRESULT(0x80070055);  // it plays inside another item already
inline constexpr HRESULT PLAYLIST_E_NOT_COMMAND = HRESULT(0x80070075);
inline constexpr HRESULT PLAYLIST_E_NO_CURRENT = HRESULT(0x800700AA);
inline constexpr HRESULT PLAYLIST_E_NOTHING_IN_IT = HRESULT(0x800703EE);    // a nested list without entries
inline constexpr HRESULT PLAYLIST_E_NO_NEXT = HRESULT(0x8007044C);          // nothing follows the command
inline constexpr HRESULT PLAYLIST_S_IN_TRANSITION = 0x40237;                // moved on; a transition still runs
inline constexpr HRESULT PLAYLIST_S_STAY = 0x40268;                         // the command keeps the list where it is

// transitions/
inline constexpr HRESULT TRANSITION_E_OTHER_SOURCE = HRESULT(0x80040208);   // not of the side that was asked
inline constexpr HRESULT TRANSITION_E_NONE = HRESULT(0x80040227);           // no transition runs

// platform/filters/, graph/, sink/: the platform's own codes
inline constexpr HRESULT VFW_E_INVALIDMEDIATYPE = HRESULT(0x80040200);
inline constexpr HRESULT VFW_E_INVALIDSUBTYPE = HRESULT(0x80040201);
inline constexpr HRESULT VFW_E_ENUM_OUT_OF_SYNC = HRESULT(0x80040203);
inline constexpr HRESULT VFW_E_ALREADY_CONNECTED = HRESULT(0x80040204);
inline constexpr HRESULT VFW_E_INVALID_DIRECTION = HRESULT(0x80040208);
inline constexpr HRESULT VFW_E_NOT_CONNECTED = HRESULT(0x80040209);
inline constexpr HRESULT VFW_E_BUFFER_NOTSET = HRESULT(0x8004020C);
inline constexpr HRESULT VFW_E_BUFFER_OVERFLOW = HRESULT(0x8004020D);
inline constexpr HRESULT VFW_E_BADALIGN = HRESULT(0x8004020E);
inline constexpr HRESULT VFW_E_ALREADY_COMMITTED = HRESULT(0x8004020F);
inline constexpr HRESULT VFW_E_BUFFERS_OUTSTANDING = HRESULT(0x80040210);
inline constexpr HRESULT VFW_E_NOT_COMMITTED = HRESULT(0x80040211);
inline constexpr HRESULT VFW_E_SIZENOTSET = HRESULT(0x80040212);
inline constexpr HRESULT VFW_E_NOT_FOUND = HRESULT(0x80040216);
inline constexpr HRESULT VFW_E_NOT_STOPPED = HRESULT(0x80040224);
inline constexpr HRESULT VFW_E_WRONG_STATE = HRESULT(0x80040227);
inline constexpr HRESULT VFW_E_TYPE_NOT_ACCEPTED = HRESULT(0x8004022A);
inline constexpr HRESULT VFW_E_DUPLICATE_NAME = HRESULT(0x8004022D);
inline constexpr HRESULT VFW_E_TIMEOUT = HRESULT(0x8004022E);
inline constexpr HRESULT VFW_E_CIRCULAR_GRAPH = HRESULT(0x80040231);
inline constexpr HRESULT VFW_E_SAMPLE_TIME_NOT_SET = HRESULT(0x80040249);
inline constexpr HRESULT VFW_E_MEDIA_TIME_NOT_SET = HRESULT(0x80040251);
inline constexpr HRESULT VFW_E_NOT_IN_GRAPH = HRESULT(0x8004025F);
inline constexpr HRESULT VFW_S_DUPLICATE_NAME = 0x4022D;
inline constexpr HRESULT VFW_S_STATE_INTERMEDIATE = 0x40237;
inline constexpr HRESULT VFW_S_CANT_CUE = 0x40268;
inline constexpr HRESULT VFW_S_NO_STOP_TIME = 0x40270;
