// An entry of a playlist. Start here for what a client can do with one; CCoZPlaylist.h has the list.
#pragma once
#include <atomic>
#include <functional>

#include "foundation/AutoObj.h"
#include "foundation/LockGivenUp.h"
#include "framework/IPersistStreamImpl.h"
#include "framework/IZPreviewRedir.h"
#include "framework/IZPropsImpl.h"
#include "playlist/IZDeckControlRedir.h"
#include "playlist/ItemCommand.h"
#include "playlist/ItemForwards.h"
#include "playlist/ItemPosition.h"
#include "transitions/ThroughPicture.h"

namespace nolvaret {

struct ItemLoading;

// An item plays nothing itself: it wraps the object that does, or, without one, a command. To that it adds what belongs
// to the entry: its own properties, its offset and index in the list, its in and out of a live source.
//
// Any thread may call.
class CCoZItem final : public ComObject<CCoZItem, IZItem, IZPropsImpl, ItemPosition, ItemForwards, IZPreviewRedir,
                                        IPersistStreamImpl, IProvideClassInfoImpl, IZContainer_I, IZDeckControlRedir> {
public:
    using Exposes =
        Interfaces<IZItem, IZProps, IZFile, IZFormat, IZBreaks, IZObject, IZDevice, IZPreview, IZPlaylist, IZAudio,
                   IZPlugins, IZPersist, IZDeckControl, IZContainer_I, IConnectionPointContainer, IProvideClassInfo>;

    // Without an inner object it is a command. The container, the list or the item around this one, is not kept alive.
    CCoZItem(IUnknown* inner, IUnknown* container);

    // ---- IZItem: in a list, the list decides what happens ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FileNameGet(BSTR* path) override;
    HRESULT FilePlayStart() override;
    HRESULT FilePlayPause(double seconds) override;
    HRESULT FilePlayStop(double seconds) override;
    HRESULT FileStateGet(eZState* state, double* remaining) override;
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FilePosGet(double* position) override;
    HRESULT FileInOutSet(double in, double out) override;
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;
    HRESULT FileRateSet(double rate) override;
    HRESULT FileRateGet(double* rate) override;
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;
    HRESULT FilePosSetTC(const Z_TIMECODE* position) override;
    HRESULT FilePosGetTC(Z_TIMECODE* position) override;
    HRESULT FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) override;
    HRESULT FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) override;
    HRESULT FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) override;
    HRESULT ItemTypeGet(eZItemType* type) override;
    HRESULT ItemStartTimeSet(const Z_DATETIME* start, eZStartType type) override;
    HRESULT ItemTimesGet(Z_DATETIME* start, Z_DATETIME* stop, eZStartType* type) override;
    HRESULT ItemPlayTimeGet(double* seconds) override;
    HRESULT ItemCommandSet(const char16_t* command, const char16_t* param, IUnknown* target) override;
    HRESULT ItemCommandGet(BSTR* command, BSTR* param, IUnknown** target) override;
    HRESULT ItemInnerGet(IUnknown** object) override;
    HRESULT ItemCommandExecute(IUnknown* source) override;
    HRESULT ItemPosGet(double* listOffset, int32_t* index) override;

    // ---- IZObject: the rest goes to the inner object ----
    HRESULT ObjectStart(IUnknown* peer) override;
    HRESULT ObjectClose() override;
    HRESULT ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                 BSTR* result) override;

    // ---- IZProps ----
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsRemove(const char16_t* name) override;

    // ---- IZContainer_I: from its breaks ----
    HRESULT ItemChanged_I(IUnknown* item) override;
    HRESULT ItemPosSet_I(IUnknown* item, double position, double preroll) override;
    HRESULT ItemSkipped_I(IUnknown*) override { return S_FALSE; }    // a break always plays
    HRESULT ItemRateChanged_I(IUnknown*, double) override { return PLAYLIST_E_NOT_ALONE; }
    HRESULT ItemPlay_I(IUnknown*, bool) override { return PLAYLIST_E_NOT_ALONE; }
    HRESULT NewsSet_I(IUnknown*, const char16_t*, const char16_t*) override { return S_FALSE; }
    HRESULT ContainerGet_I(IZContainer_I** outer) override;
    bool IsClocked_I() override;
    void HeardTracksKeep_I(const void* leaving, ComPtr<IZFFrame_I>* frame) override;
    HRESULT BreakUnneeded_I(IUnknown* item, int32_t hasLeft) override;
    bool PortNeeded_I(IUnknown* item, std::string_view target) override;

    // ================ For the playlist ================

    bool IsSkipped() { return ReadOption(Tree(), item_options::kSkip); }
    bool IsBackground() const { return !IsCommand() && container_.IsNone(); }    // it was made for one
    // To a client: the path, or the command, and a reference. Either pointer may be null.
    HRESULT HandOut(BSTR* pathOrCommand, IZItem** item, FilmTarget target = FilmTarget::Present);
    static ComPtr<CCoZItem> Of(IUnknown* identity);    // of an object that is known to be one
    // For a command without the property "target": true runs it on the list, with the target as its parameter.
    void SetTargetDefault(bool isParameter) { targetDefault_ = isParameter; }
    void SetCommandTarget(IUnknown* target);    // of a loaded command

    void BreakChanged() { ItemChanged_I(nullptr); }
    void FollowLength();    // of the object, which reports to one of its containers only
    void ShareLength();     // with the items that play the same object and don't know theirs yet

    // ---- It opens and closes, without asking the list ----
    HRESULT ItemFilePlayStart(bool queued = false);
    HRESULT OpenList();    // a nested one, without a start
    // What its transitions fade through: read ahead on the pool, and kept until it closes.
    void ReadThroughPictures() { throughPictures_.Read(Tree().GetPropsNode()); }
    bool AwaitsThroughPictures() const { return throughPictures_.AreAwaited(); }
    // It may be opened again. `full`: the list is closed for good, and a nested one loses its entries. A client's own
    // object stays open (S_FALSE), and is let go when the item leaves its list.
    HRESULT CloseItem(bool full = false);
    // The same until its next turn. A live source runs on: a list never starts one. Plug-ins stay, unless a client
    // closes the list.
    HRESULT RestItem(bool pluginsLeave = false);
    // A copy, closed, plays in place of the object until CloseItem; with `goesOn` from where that is. Fails when there
    // can be none. S_FALSE: when it was made it wasn't needed any more.
    HRESULT PlayCopy(bool goesOn, const std::function<bool()>& isNeeded);

    // What plays in place of this item: its playing break, if any. For a command that is the item which went on when
    // the command was reached, else the command itself.
    ComPtr<CCoZItem> GetActiveItem();
    // Empty: ends that, also in the item that a command stands for. False: the break has been removed, and none plays.
    bool SetActive(ComPtr<CCoZItem> item);

    // ---- XML ----
    // `copied` becomes the first failure of an export to copy a film; the element then names the original.
    HRESULT SaveToXml(const XMLParse::XMLNodePtr& parent, const XMLParse::XMLNodePtr& params, HRESULT* copied,
                      XMLParse::XMLNodePtr* element = nullptr);
    // What follows for the list from a failure of that. An item that has no saved form is left out; one that only lacks
    // memory, or a nested list that gave up its lock, has one, and would be lost.
    static bool EndsSaving(HRESULT result) { return result == E_OUTOFMEMORY || result == Z_E_LOCK_GIVEN_UP; }
    // keepInner: the inner object is that of another item, and loaded already. `document`: gets those commands among
    // its breaks whose target is another item. S_FALSE: its start time can't be read, and it has none.
    HRESULT LoadFromXml(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params, ItemLoading& document,
                        bool keepInner = false);

    // ---- One answer for all parts ----
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }
    ComPtr<IUnknown> InnerObject() override { return ItemFilm::InnerObject(); }
    bool HasCommand() override { return command_.IsSet(); }

private:
    void FinalRelease() override;
    // A nested list that has left plays into this one no more.
    HRESULT CloseInner(bool full, bool hasLeft, bool pluginsLeave);
    void InitAttributes();
    bool SetTitles(const std::string& path, const std::string& value);
    void DeclareHalts();
    void CompletePicturePaths();    // of its transitions

    void UpdateGoal() override;

    ItemCommand::Values Command() const;    // with a target that only has a name
    bool LeadsHere(IUnknown* target) const;
    void SaveTarget(const XMLParse::XMLNodePtr& element) const;
    HRESULT SaveCommand(const XMLParse::XMLNodePtr& parent, const XMLParse::XMLNodePtr& params,
                        XMLParse::XMLNodePtr* element);
    HRESULT SaveInner(const XMLParse::XMLNodePtr& parent, const XMLParse::XMLNodePtr& params, HRESULT* copied,
                      XMLParse::XMLNodePtr* element);
    HRESULT LoadCommand(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params);
    HRESULT LoadInner(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params,
                      const ItemLoading& document, bool keepInner);

    HRESULT PropsChanged(std::string_view path);    // all of them when it is empty
    HRESULT NotifyContainer_I();
    void RangeChanged() override;
    CCoZItem& Owner() override { return *this; }

    ComPtr<IUnknown> PreviewObject() override { return InnerObject(); }
    ComPtr<IUnknown> GetPropsRedirect(PropsPeer) override { return InnerObject(); }
    CoClass GetCoClass() override { return {CLSID_ZItem, u"ZItem"}; }
    HRESULT PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;
    HRESULT PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;

    CAutoObj<CCoZItem> standsFor_;
    ItemCommand command_{Tree()};
    std::atomic<bool> targetDefault_{false};
    ThroughPictures throughPictures_;
};

// Whether two objects are one item: they have the same inner object, or none. An object that is no item stands for
// itself.
bool IsSameItem(IUnknown* a, IUnknown* b);

// What a client means by an object that it gives for an item: of an item, the object inside it.
ComPtr<IZObject> ResolveInnerObject(IUnknown* object);

}    // namespace nolvaret
