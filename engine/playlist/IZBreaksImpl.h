// IZBreaks: what clients do with an item's breaks. BreakPlayer.h plays them.
#pragma once
#include <nolvaret/Interfaces.h>

#include "playlist/BreakList.h"
#include "proptree/Node.h"
#include "readers/PlayRange.h"

namespace nolvaret {

struct ItemLoading;

// Any thread may call, also while the item plays. Each change is one of the item too.
class IZBreaksImpl : public IZBreaks {
public:
    HRESULT BreaksGetCount(int32_t* count, double* duration) override;
    HRESULT BreaksGetByIndex(int32_t index, double* time, BSTR* pathOrCommand, IZItem** item) override;
    HRESULT BreaksAdd(double time, IUnknown* object, const char16_t* path, const char16_t* params,
                      IZItem** item) override;
    HRESULT BreaksCommandAdd(double time, const char16_t* command, const char16_t* param, IUnknown* target,
                             IZItem** item) override;
    HRESULT BreaksRemove(IZItem* item) override;
    HRESULT BreaksRemoveByIndex(int32_t index, int32_t extraCount) override;
    HRESULT BreaksTimeSet(int32_t index, double time) override;

    BreakList& Breaks() { return breaks_; }
    void Breaks_Close(bool full, bool pluginsLeave);    // see CCoZItem::CloseItem
    // Behind a removal, with no lock held.
    HRESULT FinishRemoval(HRESULT result, const std::vector<BreakList::Item>& removed);

protected:
    // Recomputes the keys, offsets and indexes of the breaks, for a range of the item's own film.
    void ResortBreak(const PlayRange::Values& range);

    // The child "breaks" of the item's element. A break that has no saved form is left out. `copied`: see SaveToXml.
    HRESULT SaveBreaksToXml(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params, HRESULT* copied);
    // Replaces the breaks by those of such a child. One that can't be made is left out; false: for its time, perhaps.
    // `ownNumber`: the item's "ref_id". `document`: see CCoZItem::LoadFromXml.
    bool LoadBreaksFromXml(const XMLParse::XMLNodePtr& breaks, const XMLParse::XMLNodePtr& params, int32_t ownNumber,
                           ItemLoading& document);

    virtual CCoZItem& Owner() = 0;

private:
    BreakList breaks_;
};

}    // namespace nolvaret
