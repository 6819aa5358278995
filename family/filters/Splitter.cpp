/*
 * Opens a file, offers a pin for each of its streams and has them read while the filter isn't
 * stopped. Load() fills file_ and pins_; on leaving the stopped state StartRun() gathers the
 * active pins into a SplitterRun, which StopRun() ends. position_ outlasts the runs: Seek() stores
 * it, and the next run starts from it. lock_ guards this state but is released before a running
 * SplitterRun is told to seek or stop.
 */
#include "family/filters/Splitter.h"

#include <nolvaret/Text.h>

#include <utility>

#include "family/filters/MediaFilters.h"

namespace nolvaret {

GUID Splitter::ClassId() const { return CLSID_ZSplitter; }

// ---- The file ----

HRESULT Splitter::Load(const char16_t* path, const AM_MEDIA_TYPE*) {
    if (!path) return E_POINTER;
    return ComCall([&] {
        // Spares the opening when a file is already loaded. The opening itself runs without the
        // lock, so the test of file_ further down decides between two loads that overlap.
        if (PinAt(0)) return E_UNEXPECTED;
        auto file = std::make_unique<SplitFile>();
        const auto graph = Graph().As<IZLoadTerms_I>();
        if (HRESULT hr = file->Open(ToUtf8(path), graph ? graph->LoadTermsGet_I() : LoadTerms()); FAILED(hr)) return hr;
        Hold hold(lock_);
        if (file_) return E_UNEXPECTED;
        file_ = std::move(file);
        // Each pin keeps a reference to its stream, so the file must be in place and its list must
        // not change. The deque doesn't move earlier pins as it grows, so pointers from OwnPinAt()
        // stay good.
        for (const SplitStream& stream : file_->Streams()) pins_.emplace_back(*this, stream);
        return S_OK;
    });
}

HRESULT Splitter::GetCurFile(char16_t** path, AM_MEDIA_TYPE* type) {
    if (!path) return E_POINTER;
    *path = nullptr;
    if (type) *type = {};
    Hold hold(lock_);
    return file_ ? GiveTaskText(file_->GetDemuxer()->Target(), path) : E_FAIL;
}

std::string Splitter::StartTimecodeGet_I() {
    Hold hold(lock_);
    return file_ ? file_->StartTimecode() : std::string();
}

StreamSignal Splitter::SignalGet_I() {
    Hold hold(lock_);
    return file_ ? file_->GetDemuxer()->Signal() : StreamSignal::Good;
}

SplitterPin* Splitter::OwnPinAt(size_t index) {
    Hold hold(lock_);
    // Null past the last pin is what ends the loops over the pins.
    return index < pins_.size() ? &pins_[index] : nullptr;
}

SplitterPin* Splitter::Leader() {
    for (size_t index = 0; SplitterPin* pin = OwnPinAt(index); ++index)
        if (pin->IsActive()) return pin;
    return OwnPinAt(0);
}

// ---- Positions ----

int64_t Splitter::Duration() { return Leader()->Stream().duration; }

bool Splitter::CanSeek() const {
    Hold hold(lock_);
    return !file_->GetDemuxer()->IsNetwork();
}

int64_t Splitter::Position() const {
    Hold hold(lock_);
    return position_;
}

HRESULT Splitter::Seek(const SplitterPin& asking, int64_t time) {
    if (!CanSeek()) return E_NOTIMPL;
    // Found before the lock is taken here, because Leader() takes it itself.
    const bool isHeard = &asking == Leader();
    Hold hold(lock_);
    // Tested ahead of isHeard, so that a call from inside a delivery gets the error whichever pin
    // it comes through.
    if (run_ && run_->IsOwnThread()) return VFW_E_WRONG_STATE;
    if (!isHeard) return S_OK;
    position_ = time;
    // The copy keeps the run alive after the lock is released, even if StopRun() lets go of it
    // meanwhile.
    const std::shared_ptr<SplitterRun> run = run_;
    hold.unlock();
    if (run) run->Seek(time);
    return S_OK;
}

// ---- States ----

HRESULT Splitter::OnStateChanged(FILTER_STATE from, FILTER_STATE to) {
    HRESULT hr = S_OK;
    if (from == State_Stopped) hr = ComCall([&] { return StartRun(); });
    // A start that fails halfway is undone at once. Changes between paused and running leave the
    // run alone.
    if (to == State_Stopped || FAILED(hr)) StopRun();
    return hr;
}

HRESULT Splitter::StartRun() {
    std::vector<SplitterRun::Output> outputs;
    for (size_t index = 0; SplitterPin* pin = OwnPinAt(index); ++index) {
        if (!pin->IsActive()) continue;
        SplitterRun::Output& output = outputs.emplace_back(SplitterRun::Output{pin, pin->Stream(), nullptr});
        if (!output.stream.description.IsPcm()) continue;
        if (HRESULT hr = StreamDecoder::Create(output.stream.description, *pin, &output.decoder); FAILED(hr)) return hr;
    }
    // With no active pin there is nothing to read, and the change of state still succeeds.
    if (outputs.empty()) return S_OK;
    Hold hold(lock_);
    run_ = std::make_shared<SplitterRun>(file_->GetDemuxer(), std::move(outputs));
    return run_->Start(position_);    // under the lock: a seek finds it not at all, or started
}

void Splitter::StopRun() {
    Hold hold(lock_);
    // Moving it out leaves run_ null, so a seek from now on only stores the position. Stop() is
    // called without the lock because the run's own thread may be in Seek(), which needs it to
    // answer.
    const std::shared_ptr<SplitterRun> run = std::move(run_);
    hold.unlock();
    if (run) run->Stop();
}

}    // namespace nolvaret
