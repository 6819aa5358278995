#include "readers/PlayRange.h"

#include <nolvaret/BStr.h>
#include <nolvaret/Interfaces.h>

#include <algorithm>

#include "foundation/RefTime.h"
#include "foundation/ValueText.h"

namespace nolvaret {
namespace {

// False when the object doesn't know that name, or has nothing to say about it.
bool ReadBool(IZProps* props, const char16_t* name, bool* value) {
    BStr text;
    if (props->PropsGet(name, text.Put()) != S_OK || text.View().empty()) return false;
    *value = ParseBoolText(text.Utf8());
    return true;
}

}    // namespace

int64_t PlayRange::CalcPlayRange(Scope scope) {
    const ComPtr<IUnknown> inner = owner_.InnerObject();
    if (!inner) {
        Hold hold(lock_);
        if (owner_.HasCommand()) values_.duration = 0;
        return values_.duration;
    }
    Values next = Get();
    if (const std::optional<double> position = owner_.InterruptedAt()) {    // the inner object speaks of another target
        next.position = ToRefTime(*position);
        return Settle(next);
    }
    next.isLive = false;

    double in = 0, out = 0, length = 0;
    bool isFilm = false, isStream = false;
    if (scope == Scope::NewItem) owner_.FileInOutGet(&in, &out, &length);
    const bool isList = static_cast<bool>(QueryFor<IZPlaylist>(inner.Get()));    // it would answer for its current item
    if (auto props = QueryFor<IZProps>(inner.Get());
        props && !isList && !ReadBool(props.Get(), u"live", &next.isLive)) {
        ReadBool(props.Get(), u"file::info::network", &isStream);
        next.isLive = isStream;
        next.isRecording = false;
        ReadBool(props.Get(), u"file::info::play_while_rec", &next.isRecording);
        BStr tracks;
        isFilm = props->PropsGet(u"file::info::video_tracks", tracks.Put()) == S_OK;
    }
    auto file = QueryFor<IZFile>(inner.Get());
    if (scope != Scope::NewItem) {
        owner_.FileInOutGet(&in, &out, &length);
    } else if (!file || (next.isLive && !isStream)) {    // a stream's own object keeps them
        owner_.Tree().Set("in", in);
        owner_.Tree().Set("out", out);
    }

    // Nothing of a film lies behind its end; a still or a list goes on there.
    if (isFilm && length > 0 && !next.isLive && !next.isRecording) out = std::min(out, length);
    // A negative out point counts back from the end.
    double play = out > in ? out - in : length - in + std::min(out, 0.0);
    play = std::max(play, 0.0);
    next.in = ToRefTime(in);
    next.out = ToRefTime(out > in ? out : in + play);
    next.length = ToRefTime(length);
    if (scope != Scope::Range) {
        double position = 0;
        if (file) file->FilePosGet(&position);
        next.position = ToRefTime(position);
    }

    Z_VID_PROPS video{};
    if (auto format = QueryFor<IZFormat>(inner.Get())) format->FormatVideoGet(eZFT_Input, &video, nullptr, nullptr);
    next.inputRate = video.dblRate;
    // Another target has come meanwhile, and some of this may be its.
    if (owner_.InterruptedAt()) return CalcPlayRange(scope);
    return Settle(next);
}

int64_t PlayRange::Settle(Values next) {
    next.duration = next.out - next.in + owner_.PlaceBreaks(next);
    Hold hold(lock_);
    values_ = next;
    return next.duration;
}

}    // namespace nolvaret
