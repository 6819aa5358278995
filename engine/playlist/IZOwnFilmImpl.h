// IZOwnFilm_I and IZPlayPhase_I of a list: what an item asks of the object that plays it.
#pragma once
#include "fileobject/OwnFilm.h"
#include "fileobject/PlayPhase.h"

namespace nolvaret {

class PlaylistParts;

// The list itself has one film and no stretches: its items see to what interrupts them, or is queued.
class IZOwnFilmImpl : public IZOwnFilm_I, public IZPlayPhase_I {
public:
    HRESULT PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) override;
    FilmState FilmState_I() override;
    FilmSupply FilmSupply_I() override { return FilmSupply::Comes; }
    HRESULT FilmWaitsAt_I(double) override { return E_NOTIMPL; }
    void FilmPrepare_I(const std::function<bool()>&) override {}
    HRESULT FilmResume_I(int32_t) override { return S_FALSE; }
    bool NewsAreOver_I(int64_t) override { return false; }
    void NewsEnd_I() override {}    // it has a position and a state of its own
    void FilmLeft_I(int32_t isOver) override;
    void FilmReturns_I() override;
    HRESULT NewsFirst_I(double) override { return S_FALSE; }
    std::map<std::string, HRESULT> FilmLacks_I() override { return {}; }    // it tells of its own items
    HRESULT FilmNext_I(bool isLost) override;
    void NextPrepare_I(const std::function<bool()>&) override {}
    HRESULT FilmLeavesHere_I(int64_t time) override;
    HRESULT FilmGoBack_I(double position) override;    // of what interrupts an item; else the list has a position

protected:
    virtual PlaylistParts& List() = 0;
};

}    // namespace nolvaret
