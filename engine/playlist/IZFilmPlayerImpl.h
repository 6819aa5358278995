// IZFilmPlayer_I: what the film on air asks of its list.
#pragma once
#include "fileobject/OwnFilm.h"

namespace nolvaret {

class PlaylistParts;

// `source` is the identity of the item whose film calls. Calls from an item that is neither
// current nor on air have no effect on the list.
class IZFilmPlayerImpl : public IZFilmPlayer_I {
public:
    HRESULT FilmBegins_I(IUnknown* source, int32_t isAnew) override;
    void FilmOpened_I(IUnknown* source) override;
    HRESULT FilmEnds_I(IUnknown* source, int32_t repeats) override;
    HRESULT FilmRepeats_I(IUnknown* source) override;
    HRESULT FilmCanBeLeft_I(IUnknown* source) override;
    void FilmLoops_I(IUnknown* source) override;
    HRESULT FilmChanged_I(IUnknown* source) override;
    bool FilmIsSeen_I() override;
    bool FilmIsHeld_I() override;

protected:
    // The list on whose behalf the calls are answered; it is asked for again at each use.
    virtual PlaylistParts& List() = 0;
};

}    // namespace nolvaret
