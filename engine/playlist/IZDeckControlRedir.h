// The tape deck behind a live item.
#pragma once
#include "playlist/ItemForwards.h"

namespace nolvaret {

// Every call goes to the object inside the item, as in ItemForwards.h; but a command item answers E_NOTIMPL.
class IZDeckControlRedir : public IZDeckControl {
public:
    // The method pointer names the interface's method, and AskDeck applies it to the inner object,
    // so the call doesn't come back to this override. Where there is no inner object, nothing is
    // written to `error`: look at the result first.
    HRESULT DeckOpen(int32_t dropFrame, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckOpen, dropFrame, error);
    }
    HRESULT DeckClose(int32_t standby) override { return AskDeck(&IZDeckControl::DeckClose, standby); }
    // The three pointers go on as they are, so whether one may be null is up to the inner object.
    HRESULT DeckGetCurrentState(eZDeckMode* mode, eZDeckVtrState* state, int32_t* flags) override {
        return AskDeck(&IZDeckControl::DeckGetCurrentState, mode, state, flags);
    }
    HRESULT DeckSetStandby(int32_t standby) override { return AskDeck(&IZDeckControl::DeckSetStandby, standby); }
    // This form carries its buffers as 64-bit integers, the one below as byte pointers. Each goes
    // to its namesake without conversion, so the inner object has to serve both.
    HRESULT DeckSendCommand(int32_t inputSize, int64_t input, int32_t* outputSize, int64_t output,
                            int32_t outputCapacity, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckSendCommand, inputSize, input, outputSize, output, outputCapacity, error);
    }
    HRESULT DeckSendCommand_I(int32_t inputSize, const uint8_t* input, int32_t* outputSize, uint8_t* output,
                              int32_t outputCapacity, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckSendCommand_I, inputSize, input, outputSize, output, outputCapacity, error);
    }
    HRESULT DeckPlay(eZDeckError* error) override { return AskDeck(&IZDeckControl::DeckPlay, error); }
    HRESULT DeckStop(eZDeckError* error) override { return AskDeck(&IZDeckControl::DeckStop, error); }
    // No deck state is kept here; the inner object decides which way this toggles.
    HRESULT DeckTogglePlayStop(eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckTogglePlayStop, error);
    }
    HRESULT DeckEject(eZDeckError* error) override { return AskDeck(&IZDeckControl::DeckEject, error); }
    // The position is a Z_TIMECODE, while the capture and export calls below take their in and out
    // points as plain integers.
    HRESULT DeckGoToTimecode(Z_TIMECODE position, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckGoToTimecode, position, error);
    }
    HRESULT DeckFastForward(int32_t viewTape, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckFastForward, viewTape, error);
    }
    HRESULT DeckRewind(int32_t viewTape, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckRewind, viewTape, error);
    }
    HRESULT DeckStepForward(eZDeckError* error) override { return AskDeck(&IZDeckControl::DeckStepForward, error); }
    HRESULT DeckStepBack(eZDeckError* error) override { return AskDeck(&IZDeckControl::DeckStepBack, error); }
    // The rate goes on unchanged, here and in DeckShuttle: its limits are up to the inner object.
    HRESULT DeckJog(double rate, eZDeckError* error) override { return AskDeck(&IZDeckControl::DeckJog, rate, error); }
    HRESULT DeckShuttle(double rate, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckShuttle, rate, error);
    }
    // The string comes straight from the inner object, and by the usual COM rule the caller frees
    // it.
    HRESULT DeckGetTimecodeString(BSTR* timecode, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckGetTimecodeString, timecode, error);
    }
    HRESULT DeckGetTimecode(Z_TIMECODE* timecode, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckGetTimecode, timecode, error);
    }
    // Nothing is stored here. A value set while there is no inner object is not kept for later:
    // the call answers E_NOTIMPL. The same goes for the offsets below.
    HRESULT DeckSetPreroll(int32_t seconds) override { return AskDeck(&IZDeckControl::DeckSetPreroll, seconds); }
    HRESULT DeckGetPreroll(int32_t* seconds) override { return AskDeck(&IZDeckControl::DeckGetPreroll, seconds); }
    HRESULT DeckSetCaptureOffset(int32_t fields) override {
        return AskDeck(&IZDeckControl::DeckSetCaptureOffset, fields);
    }
    HRESULT DeckGetCaptureOffset(int32_t* fields) override {
        return AskDeck(&IZDeckControl::DeckGetCaptureOffset, fields);
    }
    HRESULT DeckSetExportOffset(int32_t fields) override {
        return AskDeck(&IZDeckControl::DeckSetExportOffset, fields);
    }
    HRESULT DeckGetExportOffset(int32_t* fields) override {
        return AskDeck(&IZDeckControl::DeckGetExportOffset, fields);
    }
    HRESULT DeckGetManualExportOffset(int32_t* fields) override {
        return AskDeck(&IZDeckControl::DeckGetManualExportOffset, fields);
    }
    // Mind the order of the integers: the mode comes last here, but DeckStartCapture takes
    // `useVitc` first. The compiler won't notice if they are swapped.
    HRESULT DeckStartExport(int32_t inTimecode, int32_t outTimecode, int32_t mode, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckStartExport, inTimecode, outTimecode, mode, error);
    }
    HRESULT DeckStartCapture(int32_t useVitc, int32_t inTimecode, int32_t outTimecode, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckStartCapture, useVitc, inTimecode, outTimecode, error);
    }
    HRESULT DeckGetDeviceID(int32_t* deviceId, eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckGetDeviceID, deviceId, error);
    }
    // Has no `error` to fill, so the result is all that a caller learns.
    HRESULT DeckAbort() override { return AskDeck(&IZDeckControl::DeckAbort); }
    HRESULT DeckCrashRecordStart(eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckCrashRecordStart, error);
    }
    HRESULT DeckCrashRecordStop(eZDeckError* error) override {
        return AskDeck(&IZDeckControl::DeckCrashRecordStop, error);
    }

protected:
    // Asked anew at each call, so a changed inner object counts from the next call on. Empty means
    // that there is no deck to ask. It must not be the item itself, or the calls would come round
    // again.
    virtual ComPtr<IUnknown> InnerObject() = 0;

private:
    // Arguments are taken by value. For outputs that copies only the pointer, so the inner object
    // writes straight into the caller's variables. The types must fit the method as they are
    // deduced, so a new override needs only its one line.
    template <class Method, class... Arguments>
    HRESULT AskDeck(Method method, Arguments... arguments) {
        // Held for the whole call, so the object stays alive even if the item lets go of it
        // meanwhile.
        const ComPtr<IUnknown> inner = InnerObject();
        return inner ? AskInner(inner, method, arguments...) : E_NOTIMPL;
    }
};

}    // namespace nolvaret
