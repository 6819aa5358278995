// IZPlaylist: what clients do with the list.
#pragma once
#include <nolvaret/Interfaces.h>

namespace nolvaret {

// Declares what clients can do with a playlist, and keeps no state: the list comes from List(),
// which a deriving class has to supply. A forward declaration is enough here, because
// PlaylistParts appears only as a reference.
class PlaylistParts;

class IZPlaylistImpl2 : public IZPlaylist {
public:
    // ItemCloser counts a nested list with a null duration, so an implementation must accept that.
    HRESULT PlaylistGetCount(int32_t* count, double* duration) override;
    // ItemCloser walks from the last index down to 0 with null for offset and path, and passes
    // over an index that fails.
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
    HRESULT PlaylistBackgroundSet(IUnknown* object, const char16_t* path, const char16_t* params,
                                  IZItem** item) override;
    HRESULT PlaylistBackgroundGet(BSTR* path, IZItem** item) override;
    HRESULT PlaylistGetByOffset(double offset, int32_t* index, double* fileTime, BSTR* path, IZItem** item) override;

protected:
    virtual PlaylistParts& List() = 0;
};

}    // namespace nolvaret
