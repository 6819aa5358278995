#include "playlist/CCoZItem.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "fileobject/ChangeType.h"
#include "fileobject/FileCreation.h"
#include "fileobject/FileSuccessor.h"
#include "fileobject/FilmTimecodes.h"
#include "fileobject/ObjectCommands.h"
#include "fileobject/OwnFilm.h"
#include "fileobject/PlayRangeEnd.h"
#include "formats/FrameDuration.h"
#include "foundation/DateTime.h"
#include "foundation/FrameRuntime.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "foundation/ValueText.h"
#include "output/OutputOptions.h"
#include "packer/PackerInterfaces.h"
#include "packer/TargetOptions.h"
#include "platform/system/WorkPool.h"
#include "playlist/ItemCreation.h"
#include "playlist/ListLocks.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "proptree/XmlReader.h"
#include "readers/GraphChoice.h"
#include "readers/OpenTargets.h"

namespace nolvaret {
namespace {

constexpr int64_t kFewFrames = kSecond / 10;

// A filter graph plays forwards only.
bool PlaysThroughGraph(IUnknown* inner) {
    const auto props = QueryFor<IZProps>(inner);
    const auto file = QueryFor<IZFile>(inner);
    BStr decoder, path;
    if (!props || !file || props->PropsGet(u"file::decode", decoder.Put()) != S_OK) return false;
    file->FileNameGet(path.Put());
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("file");
    SetNodeAttribute(options, target_options::kDecoder.path, decoder.Utf8());
    return WantsFilterGraph(options, path.Utf8());
}

// Backwards that is the place of the last picture.
bool IsBeginning(double position, const PlayRange::Values& range, IZFile* file) {
    const bool isAtEnd = range.out > range.in && ToRefTime(position + 2 * kMargin) > range.out;
    return ToRefTime(position) <= range.in || (isAtEnd && PlaysBackwards(file));
}

// After a position into a break at its end a film stands on its last picture, which lies before that, and after a fade
// into the break behind its range. True: it has got more to show.
bool GoesOnBehindPosition(CCoZItem& item, bool isOtherTarget, int64_t out) {
    if (isOtherTarget) return item.IsInterrupted() || !item.HasWaitingTarget();    // else that follows by itself
    item.UpdateRange();
    return item.Range().out > out && SUCCEEDED(item.ItemFilePosSet(ToSeconds(out) + kMargin));
}

// A film that had ended may go on behind the change: then that end leads nowhere any more.
HRESULT ChangeFilm(CCoZItem& item, auto&& change, bool isOtherTarget = false) {
    const bool isOver = item.IsInBreak() && item.Breaks().IsOver();
    const bool hadEnded = item.Phase() == ePP_Ended && !item.IsBehindRange();    // else it has only faded out there
    const int64_t out = item.Range().out;
    const HRESULT hr = change();
    if (FAILED(hr)) return hr;
    if (hadEnded ? item.Phase() == ePP_Ended : !isOver || !GoesOnBehindPosition(item, isOtherTarget, out)) return hr;
    ++item.Record()->seeks;
    if (!item.IsInterrupted()) item.Breaks().GoOnBehindEnd();
    return hr;
}

// A step holds up all clients' calls, so a film has no longer than a healthy disk needs. What opens later is on air by
// then, and plays as soon as it is there. S_FALSE: it isn't yet.
HRESULT OpenInStep(const ComPtr<CCoZItem>& item, const std::function<HRESULT()>& start) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const ItemOpening::State before = record->opening.Get();
    const auto since = before.isUnderWay ? before.began : ItemOpening::Clock::now();
    const auto result = std::make_shared<HRESULT>(S_FALSE);
    const std::shared_future<void> opening = StartWork([item, record, start, result] {
        const bool isFirst = record->opening.Begin();
        *result = start();
        if (isFirst) record->opening.End(*result);
    });
    if (opening.wait_until(since + usualOpening.load()) == std::future_status::ready) return *result;
    QueueWork([item, opening] {
        opening.wait();
        item->BreakChanged();    // its length is known only now
        item->ShareLength();
    });
    return S_FALSE;
}

}    // namespace

bool IsSameItem(IUnknown* a, IUnknown* b) {
    if (!a || !b) return a == b;
    auto playing = [](IUnknown* object) {
        ComPtr<IUnknown> inner(object);
        if (auto item = QueryFor<IZItem>(object)) item->ItemInnerGet(inner.Put());
        return inner.As<IUnknown>();
    };
    return playing(a) == playing(b);
}

ComPtr<IZObject> ResolveInnerObject(IUnknown* object) {
    ComPtr<IUnknown> inner(object);
    if (auto item = QueryFor<IZItem>(object)) item->ItemInnerGet(inner.Put());
    return inner.As<IZObject>();
}

CCoZItem::CCoZItem(IUnknown* inner, IUnknown* container) : isBackground_(inner && !container) {
    InitProps(kItemProps);
    container_.Set(container);
    inner_.Begin(QueryFor<IUnknown>(inner));
    InitAttributes();
    filmShift_ = Film().shift;
    UpdateRange(PlayRange::Scope::WithPosition);
}

// Empty attributes, so that a client that lists the properties finds the options.
void CCoZItem::InitAttributes() {
    XMLParse::XMLNodePtr props = Tree().GetPropsNode();
    for (const char* name :
         {"transition_in::type", "transition_in::time", "transition_out::type", "transition_out::time"})
        SetNodeAttribute(props, name, "", true);
    DeclareHalts();
    props->SetAttributeT(list_options::kWaitStart.path, "");
    for (const char* name : {"file", "device", "object", "audio"}) Tree().GetPropsNode(name);
}

// These four come first in the item's properties.
void CCoZItem::DeclareHalts() {
    int position = 0;
    for (const auto& halt :
         {item_options::kStopIn, item_options::kStopOut, item_options::kPauseIn, item_options::kPauseOut})
        Tree().GetPropsNode()->SetAttributeT(halt.path, "", false, position++);
}

// An item that is opened after its close would play on without a receiver, kept alive by its own threads.
void CCoZItem::FinalRelease() {
    const ComPtr<IZObject> object = inner_.Get().As<IZObject>();
    const bool hasLeft = inner_.IsUnboundList();    // others may play it by now
    bool isOurs = false;
    auto leave = [&] {
        const bool isExternal = ReadOption(Tree(), item_options::kExternalObject);
        isOurs = inner_.Leave() && object && !hasLeft && !isExternal;
        return S_OK;
    };
    auto close = [&] {
        eZState state = eZS_Closed;
        object->ObjectStateGet(&state);
        if (state > eZS_Closed) QueueWork([object] { object->ObjectClose(); });    // we may be on such a thread
        return S_OK;
    };
    // Nobody could take an exception here, and what stays open would go on.
    while (ComCall(leave) == E_OUTOFMEMORY) SleepMillisecond();
    while (isOurs && ComCall(close) == E_OUTOFMEMORY) SleepMillisecond();
}

HRESULT CCoZItem::DetachItemObject() {
    if (IsCommand()) return E_FAIL;
    if (IsPlaylistItem()) return E_NOTIMPL;
    // A feed may come back before the fade is over, and its port can't be had twice.
    if (NeedsItemTime() && !HasWaitingTarget()) return S_FALSE;
    const auto old = inner_.Get().As<IZFileSuccessor_I>();    // a live source has none
    if (!old || Record()->Items().size() > 1 || ReadOption(Tree(), item_options::kExternalObject)) return S_FALSE;
    ComPtr<IZObject> fresh;
    if (HRESULT hr = old->SuccessorCreate_I(fresh.Put()); FAILED(hr)) return hr;
    if (auto file = ReplaceInner(fresh.Get()).As<IZFile>()) file->FileInOutSet(0, 0);
    return S_OK;
}

bool CCoZItem::PlayOnBehindEnd() {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    return film && film->FilmFadesOut_I() == S_OK;
}

HRESULT CCoZItem::PlayCopy(bool goesOn, const std::function<bool()>& isNeeded) {
    if (ReadOption(Tree(), item_options::kExternalObject)) return E_NOTIMPL;
    ComPtr<IZObject> copy;
    if (HRESULT hr = CopyInnerObject(inner_.Get(), &copy); FAILED(hr)) return hr;
    if (!isNeeded()) return S_FALSE;
    const int64_t position = Position();
    inner_.KeepOriginal();
    ReplaceInner(copy.Get());
    return goesOn ? ItemFilePosSet(ToSeconds(position)) : S_OK;
}

// ---- What it is ----

bool CCoZItem::IsLiveItem() const { return static_cast<bool>(inner_.Get().As<IZDevice>()); }

bool CCoZItem::IsPlaylistItem() const { return static_cast<bool>(inner_.Get().As<IZPlaylist>()); }

bool CCoZItem::IsEmptyPlaylistItem() const {
    int32_t count = 0;
    const auto list = inner_.Get().As<IZPlaylist>();
    if (!list || FAILED(list->PlaylistGetCount(&count, nullptr))) return false;
    ComPtr<IZItem> entry;
    while (--count >= 0)
        if (FAILED(list->PlaylistGetByIndex(count, nullptr, nullptr, entry.Put())) || !Of(entry.Get())->IsSkipped())
            return false;
    return true;
}

bool CCoZItem::PlaysOtherObject() { return IsObjectUrl(ToUtf8(Path())); }

ePlayPhase CCoZItem::Phase() const {
    const ComPtr<IUnknown> inner = inner_.Get();
    ePlayPhase phase = ePP_Closed;
    eZState state = eZS_Closed;
    if (const auto player = inner.As<IZPlayPhase_I>())
        player->PlayPhaseGet_I(&phase, nullptr);
    else if (const auto object = inner.As<IZObject>(); object && SUCCEEDED(object->ObjectStateGet(&state)))
        phase = state > eZS_Closed ? ePP_Running : ePP_Closed;
    return phase;
}

FilmState CCoZItem::Film() const {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmState_I() : FilmState();
}

FilmSupply CCoZItem::Supply() const {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmSupply_I() : FilmSupply::Comes;
}

ComPtr<IZFile> CCoZItem::PositionedFilm() const {
    return range_.Get().isLive || IsInterrupted() ? nullptr : InnerFile();
}

std::optional<double> CCoZItem::InterruptedAt() {
    const FilmState film = IsPlaylistItem() ? FilmState() : Film();
    return film.isInterrupted ? std::optional(film.position) : std::nullopt;
}

bool CCoZItem::HasWaitingTarget() const {
    const NestedList nested(inner_.Get().As<IZContainerItem_I>());
    return nested ? nested->play.HasMoreBehindEnd() : Film().hasNext;
}

std::map<std::string, HRESULT> CCoZItem::Lacks() const {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmLacks_I() : std::map<std::string, HRESULT>();
}

bool CCoZItem::GoesOnBehindItsEnd(bool isLost) {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    const bool repeats = !HasWaitingTarget();
    if (!film || film->FilmNext_I(isLost) != S_OK) return false;
    if (repeats)
        Breaks().Rewind();
    else if (IsPlaylistItem())
        Breaks().GoOnBehindEnd();
    return true;
}

// One that takes over goes on behind the last picture of the other one, which may have been of another kind.
void CCoZItem::FilmBegins(bool isAnew) {
    const PlayRange::Values left = range_.Get();
    const double rate = left.inputRate;
    const int64_t next = Position() + (rate > 0 ? ToRefTime(1 / rate) : 0);
    UpdateRange();
    if (isAnew || !left.isLive) live_.SetPosition(isAnew ? 0 : next);    // a live one counts on by itself
}

void CCoZItem::PrepareFilm(const std::function<bool()>& isWanted) {
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) film->FilmPrepare_I(isWanted);
}

void CCoZItem::PrepareWaitingTarget(const std::function<bool()>& isWanted) {
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) film->NextPrepare_I(isWanted);
}

void CCoZItem::MarkLeft(bool isOver) {
    Breaks().MarkLeft();
    if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak()) playing->MarkLeft(isOver);
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) film->FilmLeft_I(isOver);
}

void CCoZItem::ReturnToEnd() {
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) film->FilmReturns_I();
}

void CCoZItem::EndNews() {
    if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak()) playing->EndNews();
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) film->NewsEnd_I();
}

bool CCoZItem::HasNewsFirst(const FilmState& film) const {
    if (!film.isInterrupted) return false;
    double position = film.position;
    const auto list = inner_.Get().As<IZPlaylist>();
    if (list && list->PlaylistPosGet(nullptr, nullptr, nullptr, &position) != S_OK) return false;
    return ToRefTime(position) <= range_.Get().in;
}

void CCoZItem::TurnNews(const ListRate& listRate) {
    const auto film = InterruptedAt() ? inner_.Get().As<IZOwnFilm_I>() : nullptr;
    if (!film) return;
    const double in = ToSeconds(range_.Get().in), out = ToSeconds(range_.Get().out);
    film->FilmGoBack_I(RateIn(listRate) > 0 ? in : LastPlace(in, out));
}

void CCoZItem::GoBehindNews(int64_t time, bool isOver) {
    if (isOver) return ReturnToEnd();
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) film->FilmGoBack_I(ToSeconds(time) + kMargin);
}

bool CCoZItem::PlaysNews() {
    const FilmState film = Film();
    return film.isInterrupted && !IsPlaylistItem() && (!HasNewsFirst(film) || ItemPackerReceiverGet());
}

bool CCoZItem::HasBegunNews() {
    const ComPtr<IZFile> file = InterruptedAt() ? InnerFile() : nullptr;
    double position = 0, in = 0;
    return file && SUCCEEDED(file->FilePosGet(&position)) && SUCCEEDED(file->FileInOutGet(&in, nullptr, nullptr)) &&
           position > in + kMargin;
}

void CCoZItem::BeginNewsAgain() {
    const ComPtr<IZFile> file = InterruptedAt() && !HasBegunNews() ? InnerFile() : nullptr;
    if (file) file->FilePosSet(-1, 0);
}

void CCoZItem::CallOffNews() {
    EndNews();
    if (IsPlaylistItem() && HasNewsFirst(Film())) SeekInner(ToSeconds(range_.Get().in), true);
    if (const auto film = inner_.Get().As<IZOwnFilm_I>(); film && film->FilmResume_I(true) == S_OK)
        Record()->cue.MarkMoved();
}

std::u16string CCoZItem::Path() {
    BStr path;
    FileNameGet(path.Put());
    return std::u16string(path.View());
}

std::string CCoZItem::FilmPath() {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    return film ? film->FilmName_I(FilmTarget::Own) : ToUtf8(Path());
}

HRESULT CCoZItem::HandOut(BSTR* pathOrCommand, IZItem** item, FilmTarget target) {
    const auto film = target != FilmTarget::Present ? inner_.Get().As<IZOwnFilm_I>() : nullptr;
    if (pathOrCommand && film)
        *pathOrCommand = BStr(film->FilmName_I(target)).Detach();
    else if (pathOrCommand)
        IsCommand() ? ItemCommandGet(pathOrCommand, nullptr, nullptr) : FileNameGet(pathOrCommand);
    if (item) *item = ComPtr<IZItem>(this).Detach();
    return S_OK;
}

ComPtr<CCoZItem> CCoZItem::Of(IUnknown* identity) {
    return ComPtr<CCoZItem>(static_cast<CCoZItem*>(QueryFor<IZItem>(identity).Get()));
}

HRESULT CCoZItem::ItemTypeGet(eZItemType* type) {
    if (!type) return E_POINTER;
    *type = IsCommand() ? eZPIT_Command : IsLiveItem() ? eZPIT_Live : IsPlaylistItem() ? eZPIT_Playlist : eZPIT_File;
    return S_OK;
}

HRESULT CCoZItem::ItemInnerGet(IUnknown** object) {
    if (!object) return E_POINTER;
    *object = inner_.Get().Detach();
    return *object ? S_OK : E_NOINTERFACE;
}

// ---- Container ----

HRESULT CCoZItem::NotifyContainer_I() {
    ComPtr<IZContainer_I> list = container_.Get();
    return list ? list->ItemChanged_I(Identity()) : E_NOINTERFACE;
}

void CCoZItem::RangeChanged() {
    const std::shared_ptr<ObjectRecord> record = Record();
    record->cue.MarkMoved();
    for (const ComPtr<IUnknown>& sharer : record->Items()) {
        const ComPtr<CCoZItem> item = Of(sharer.Get());
        item->UpdateRange();
        item->NotifyContainer_I();
    }
}

bool CCoZItem::LacksLength() const { return range_.Get().length <= 0; }

void CCoZItem::FollowLength() {
    const int64_t known = GetItemPlayDuration();
    UpdateRange();
    if (GetItemPlayDuration() != known) NotifyContainer_I();
}

void CCoZItem::ShareLength() {
    for (const ComPtr<IUnknown>& sharer : Record()->Items()) {
        const ComPtr<CCoZItem> item = Of(sharer.Get());
        if (item->LacksLength()) item->FollowLength();
    }
}

// Also from a list that plays as a break: it doesn't know the break's item, whose length follows.
HRESULT CCoZItem::ItemChanged_I(IUnknown* changed) {
    if (changed)
        for (const BreakList::Entry& entry : Breaks().Entries())
            if (!entry.isCommand && IsSameItem(entry.item->Identity(), changed)) entry.item->UpdateRange();
    UpdateRange();
    return container_.Get() ? NotifyContainer_I() : S_OK;
}

// Of a break: a place in the play time of this item.
HRESULT CCoZItem::ItemPosSet_I(IUnknown* item, double position, double preroll) {
    const ComPtr<IZContainer_I> list = container_.Get();
    const ComPtr<CCoZItem> sought = Of(item);    // a list that plays as one has chosen its place itself
    if (!list || !sought || sought->HasClockTime()) return PLAYLIST_E_NOT_ALONE;
    return list->ItemPosSet_I(Identity(), ToSeconds(sought->ListOffset()) + position, preroll);
}

HRESULT CCoZItem::ContainerGet_I(IZContainer_I** outer) {
    *outer = container_.Get().Detach();
    return S_OK;
}

bool CCoZItem::IsClocked_I() {
    const ComPtr<IZContainer_I> list = container_.Get();
    return !list || list->IsClocked_I();
}

void CCoZItem::HeardTracksKeep_I(ComPtr<IZFFrame_I>* frame) {
    if (ComPtr<IZContainer_I> list = container_.Get()) list->HeardTracksKeep_I(frame);
}

HRESULT CCoZItem::BreakUnneeded_I(IUnknown* item, int32_t hasLeft) {
    if (ComPtr<IZContainer_I> list = container_.Get()) return list->BreakUnneeded_I(item, hasLeft);
    const ComPtr<CCoZItem> unneeded = Of(item);
    return unneeded->Record()->Items().size() > 1 ? S_FALSE : unneeded->CloseItem();
}

bool CCoZItem::PortNeeded_I(IUnknown*, std::string_view target) { return TakePort(target); }

bool CCoZItem::TakePort(std::string_view target) {
    const ComPtr<IZContainer_I> list = container_.Get();
    return list && list->PortNeeded_I(Identity(), target);
}

bool CCoZItem::IsStopped() const {
    eZState state = eZS_Running;
    for (ComPtr<IZContainer_I> above = container_.Get(), outer; above && state > eZS_Stopped;
         above = std::move(outer)) {
        if (const auto list = above.As<IZPlaylist>(); list && !above.As<IZItem>())
            list.As<IZObject>()->ObjectStateGet(&state);
        above->ContainerGet_I(outer.Put());
    }
    return state <= eZS_Stopped;
}

// Also an item that plays one of the lists above this one.
bool CCoZItem::IsHeldBy(IUnknown* object) const {
    for (ComPtr<IZContainer_I> above = container_.Get(), outer; above && object; above = std::move(outer)) {
        const bool isList = !above.As<IZItem>();
        if (isList ? IsSameItem(above.Get(), object) : IsSameObject(above.Get(), object)) return true;
        above->ContainerGet_I(outer.Put());
    }
    return false;
}

ComPtr<IUnknown> CCoZItem::FindList() const {
    ComPtr<IZContainer_I> above = container_.Get(), outer;
    for (; above && above.As<IZItem>(); above = std::move(outer)) above->ContainerGet_I(outer.Put());
    return above.As<IUnknown>();
}

// ---- Range and position ----

void CCoZItem::UpdateRange(PlayRange::Scope scope) {
    range_.CalcPlayRange(scope);
    if (scope != PlayRange::Scope::Range) {
        const bool isShared = scope == PlayRange::Scope::NewItem && Record()->Items().size() > 1;
        SetPositions(isShared ? range_.Get().in : range_.Get().position);    // the object stands where another item is
        if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak()) ItemTimeWithBreaks(playing->Position(), true);
    }
    if (IsCommand()) UpdateGoal();
    const int64_t timeOnAir = FindTimeOnAir(range_.Get());
    const NestedList nested(this);
    bool beginsTimed = false;
    times_->startsAt = nested ? nested->items.StartTime(range_.Get().in, range_.Get().out, &beginsTimed) : kNoTime;
    times_->beginsTimed = beginsTimed;
    times_->endsAt = nested ? nested->items.EndTime(range_.Get().in, range_.Get().out) : kNoTime;
    Hold hold(positionLock_);    // of two updates at once the later one is copied last
    const PlayRange::Values range = range_.Get();
    times_->playDuration = range.duration;
    times_->timeOnAir = timeOnAir;
    times_->isRecording = range.isRecording;
}

// The item's own rate counts only where it converts its frames itself.
double CCoZItem::Speed() {
    const double rate = std::abs(rateFactor_);
    std::string converts;
    if (rate != 0 && rate != 1)
        PropsGetAny(inner_.Get().Get(), std::string("object::").append(output_options::kConvertInItem.path), &converts);
    return ParseBoolText(converts) ? rate : 1;
}

// Of a command for its list, which is no target of its own: see TargetBelow.
void CCoZItem::UpdateGoal() {
    const ItemCommand::Values command = command_.Get();
    const bool skips = EqualNoCase(command.name, "skip"), seeks = EqualNoCase(command.name, "seek_list");
    std::optional<ListPlace> goal;
    if ((skips || seeks) && !command.target && !command.targetName)
        goal = FindListPlace(nullptr, command.name, command.param, 0);
    times_->isGoalAhead = skips;
    times_->goalMs = goal ? static_cast<int32_t>(std::clamp(goal->time * 1000, 0.0, 1e9)) : 0;
}

// Its breaks have rates of their own, and some may be missing.
int64_t CCoZItem::FindTimeOnAir(const PlayRange::Values& range) {
    const int64_t media = range.out - range.in;
    int64_t inBreaks = range.duration - media;
    if (inBreaks > 0)
        for (const BreakList::Entry& entry : Breaks().Entries())
            if (entry.item->Times().isMissing) inBreaks -= entry.Share();
    const NestedList nested(this);
    const int64_t time = nested ? nested->items.TimeOnAir(range.in, media) : media;
    const double speed = Speed();
    return inBreaks + (speed == 1 ? time : std::llround(static_cast<double>(time) / speed));
}

int64_t CCoZItem::PlaceBreaks(const PlayRange::Values& range) {
    FollowShift();
    ResortBreak(range);
    return Breaks().Duration();
}

void CCoZItem::FollowShift() {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    if (!film) return;
    const int64_t shift = film->FilmState_I().shift;
    const bool hasPlace = Breaks().FollowShift(shift);
    if (!IsPlaylistItem()) {    // its range has moved too
        if (filmShift_.exchange(shift) != shift) QueueWork([item = ComPtr<CCoZItem>(this)] { item->BreakChanged(); });
        return;
    }
    const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak();
    Hold hold(positionLock_);
    const int64_t by = shift - std::exchange(shift_, shift);
    if (!hasPlace) return;
    position_ += by;
    if (!playing || playing->HasClockTime()) playPosition_ += by;    // else it is the break's, which stays
}

int64_t CCoZItem::LeftOnAir() {
    const int64_t duration = GetItemPlayDuration(), left = duration - PlayPosition(), time = TimeOnAir();
    return time == duration || duration <= 0 ? left : std::llround(static_cast<double>(left) * time / duration);
}

int64_t CCoZItem::GrownDuration() {
    // S_FALSE: the file is still being recorded.
    double length = 0;
    if (FileInOutGet(nullptr, nullptr, &length) == S_FALSE) UpdateRange();
    return times_->playDuration;
}

HRESULT CCoZItem::ItemPosGet(double* listOffset, int32_t* index) {
    if (listOffset) *listOffset = ToSeconds(times_->offset);
    if (index) *index = times_->index;
    return S_OK;
}

HRESULT CCoZItem::ItemStartTimeSet(const Z_DATETIME* start, eZStartType type) {
    return ComCall([&] {
        if (!times_->start.Set(type, start)) return E_INVALIDARG;
        return container_.Get() ? NotifyContainer_I() : S_OK;
    });
}

HRESULT CCoZItem::ItemTimesGet(Z_DATETIME* start, Z_DATETIME* stop, eZStartType* type) {
    return ComCall([&] {
        if (start) *start = FileTimeToDateTime(times_->StartOnClock());
        const bool hasLeader = times_->start.ItsLeader().time != kNoTime;    // else these are places in the list
        const int64_t length = TimeOnAir() - (hasLeader ? Breaks().PassedOver() : 0);
        if (stop) *stop = FileTimeToDateTime(times_->EndOnClock(length));
        if (type) *type = times_->start.Get().type;
        return S_OK;
    });
}

HRESULT CCoZItem::ItemPlayTimeGet(double* seconds) {
    if (!seconds) return E_POINTER;
    return ComCall([&] {
        *seconds = ToSeconds(GetItemPlayDuration());
        return S_OK;
    });
}

int64_t CCoZItem::GetBreakPosition(int64_t position) {
    return std::max<int64_t>(position - range_.Get().in + Breaks().TimeBefore(position, false), 0);
}

void CCoZItem::SetPositions(int64_t position, int64_t played, bool isOfFrame) {
    const NestedList nested(this);
    Hold hold(positionLock_);
    if (isOfFrame && IsDeliveryRecalled()) return;    // a seek leads elsewhere
    if (nested) shift_ = nested->items.Shift();
    position_ = position;
    playPosition_ = played;
}

int64_t CCoZItem::Position() const {
    Hold hold(positionLock_);
    return position_;
}

int64_t CCoZItem::PlayPosition() const {
    Hold hold(positionLock_);
    return playPosition_;
}

int64_t CCoZItem::ItemTimeWithBreaks(int64_t position, bool store, std::optional<bool> isNews) {
    if (IsCommand()) return times_->offset;
    int64_t played, place;
    const bool isInterrupted = IsInterrupted(), isNewsTime = isNews.value_or(isInterrupted);
    bool stands = isNewsTime || (IsPlaylistItem() && isInterrupted);    // inside by a break at its time of day, too
    if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak(); playing && playing->HasClockTime()) {
        const int64_t inBreak = playing->ItemTimeWithBreaks(position, store, isNews) - playing->ListOffset();
        return times_->offset + PlayPosition() + inBreak;    // as with what interrupts the film
    } else if (playing) {
        played = playing->ItemTimeWithBreaks(position, store, isNews);    // its offset counts in our play time
        place = playing->ListOffset() + playing->PlayPosition();          // stands while something interrupts the break
        position = Breaks().PlayingKey();
        stands = false;    // what interrupts the item waits too
    } else if (isNewsTime && !IsPlaylistItem()) {
        double in = 0;
        if (const ComPtr<IZFile> news = InnerFile()) news->FileInOutGet(&in, nullptr, nullptr);
        const int64_t shown = std::max<int64_t>(position - ToRefTime(in), 0);    // below: the last of other news
        return times_->offset + PlayPosition() + shown;    // the list's time runs on, the film stands
    } else {
        const int64_t inItem = position - range_.Get().in, inBreaks = Breaks().TimeBefore(position, true);
        played = inItem + inBreaks;
        place = std::max<int64_t>(inItem, 0) + inBreaks;
    }
    if (store && !stands) SetPositions(position, place, isNews.has_value());
    return times_->offset + played;
}

// What stands at the item counts first, then what its file was told: the reader of a stream knows no end.
LiveItemTime::Range CCoZItem::LiveRange() {
    LiveItemTime::Range range{std::max(ReadOption(Tree(), list_options::kIn), 0.0),
                              ReadOption(Tree(), list_options::kOut),
                              Tree().Get(item_options::kLiveDuration.path, 0.0)};
    LiveItemTime::Range told;
    if (const ComPtr<IZFile> file = InnerFile()) file->FileInOutGet(&told.in, &told.out, &told.duration);
    if (range.out <= range.in && told.out > told.in) {
        range.in = told.in;
        range.out = told.out;
    } else if (range.in == 0 && range.out == 0) {
        range.in = told.in;
    }
    if (range.duration <= 0) range.duration = told.duration;
    if (range.duration <= 0) range.duration = item_options::kLiveDuration.absent;
    return range;
}

bool CCoZItem::GetItemInOut(Z_TIME* time, int64_t stood) {
    if (!live_.IsSent()) Breaks().FollowStood(stood);
    return live_.GetItemInOut(time, LiveRange(), stood);
}

bool CCoZItem::IsOverAfter(int64_t stood) {
    if (IsTimedOnAir()) return live_.IsOverAfter(stood, LiveRange());
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    return film && film->NewsAreOver_I(stood);
}

ComPtr<CCoZItem> CCoZItem::GetActiveItem() {
    if (!IsCommand()) return Breaks().GetPlayingBreak();
    ComPtr<CCoZItem> other = standsFor_.Get();
    return other ? other : ComPtr<CCoZItem>(this);
}

bool CCoZItem::SetActive(ComPtr<CCoZItem> item) {
    if (IsCommand()) {
        const ComPtr<CCoZItem> held = standsFor_.Exchange(item);
        if (held && !item) held->SetActive(nullptr);
        return true;
    }
    if (!Breaks().SetPlaying(item)) return false;
    if (item) ItemTimeWithBreaks(item->Position(), true);
    return true;
}

// ---- Playing it ----

HRESULT CCoZItem::ItemFilePlayStart(bool queued, double pauseSeconds) {
    ComPtr<IUnknown> inner = inner_.Get();
    if (!inner) return E_NOINTERFACE;
    inner_.Bind();
    ComPtr<IZFile> file = inner.As<IZFile>();
    // Its target may have got its name, or that list its items, since the item was added.
    if (file && ClosesRing(inner.Get(), container_.Get().Get())) return E_INVALIDARG;
    if (file && queued) {
        QueueWork([self = ComPtr(this), file] { file->FilePlayStart(); });
        return S_OK;
    }
    HRESULT hr = S_OK;
    if (file) {
        auto start = [file, pauseSeconds] {
            return pauseSeconds < 0 ? file->FilePlayStart() : file->FilePlayPause(pauseSeconds);
        };
        const ePlayPhase phase = Phase();
        const bool isClosed = phase == ePP_Closed || phase == ePP_Failed || phase == ePP_Opening;
        const bool isFilm = !IsPlaylistItem() && !IsLiveItem();
        hr = isFilm && isClosed && ListLocks::IsInAnyStep() ? OpenInStep(this, start) : start();
    } else if (auto object = inner.As<IZObject>()) {
        eZState state = eZS_Closed;
        object->ObjectStateGet(&state);
        if (state <= eZS_Closed) return VFW_E_WRONG_STATE;
    }
    // Also when it ran already: the pool may have opened it just now, and not have placed its breaks yet.
    if (SUCCEEDED(hr)) UpdateRange();
    return hr;
}

HRESULT CCoZItem::OpenList() {
    inner_.Bind();
    const ComPtr<IUnknown> inner = inner_.Get();
    if (ClosesRing(inner.Get(), container_.Get().Get())) return E_INVALIDARG;
    const HRESULT hr = Phase() == ePP_Closed ? ObjectStart(nullptr) : S_OK;
    if (SUCCEEDED(hr)) UpdateRange();
    return hr;
}

HRESULT CCoZItem::ItemFilePosSet(double position, bool precise) {
    if (!IsBeginning(position, range_.Get(), InnerFile().Get())) CallOffNews();    // a place in the film, not its turn
    if (position >= 0 && FadesIntoBreak() && SendTo(position)) return S_OK;
    Record()->cue.MarkSeeked();
    return SeekInner(position, precise);
}

// Unlike a client's position this doesn't call off news that it has been given since, nor those still being opened.
void CCoZItem::ReturnTo(double position) {
    if (!IsPlaylistItem() && HasNewsFirst(Film())) return;
    Record()->cue.MarkSeeked();
    SeekInner(position, true);
}

void CCoZItem::TakeBack() {
    const std::shared_ptr<ObjectRecord> record = Record();
    const ComPtr<IZLink_I> last = record->lastOnAir.Get();
    if (!last || last == QueryFor<IZLink_I>(Identity()) || IsTimedOnAir() || Phase() == ePP_Closed) return;
    bool isMoved = false;
    record->cue.ToStart([&] { isMoved = SUCCEEDED(SeekInner(ToSeconds(Position()), true)); });
    if (isMoved && Position() != range_.Get().in) record->cue.MarkSeeked();
}

HRESULT CCoZItem::BeginNextPass(double position) {
    const auto film = inner_.Get().As<IZOwnFilm_I>();
    if (!film || film->NewsFirst_I(position) != S_OK) return ItemFilePosSet(position);
    const PlayRange::Values range = range_.Get();
    const int64_t start = PlaysBackwards(InnerFile().Get()) ? range.out : range.in;
    ++Record()->seeks;
    SetPositions(position < 0 ? start : ToRefTime(position));
    return S_OK;
}

// Else it has been disconnected.
bool CCoZItem::FadesIntoBreak() { return IsInBreak() && ItemPackerReceiverGet(); }

bool CCoZItem::SendTo(double position) {
    if (!PositionedFilm() || PlaysOtherObject()) return false;
    Record()->cue.SendTo(ToRefTime(position));
    ++Record()->seeks;
    SetPositions(ToRefTime(position));
    return true;
}

void CCoZItem::ForgetPosition() {
    Record()->cue.MarkMoved();
    if (!IsPlaylistItem()) SeekInner(-1, true);    // that one stays where it was
}

void CCoZItem::CueToStart(const ListRate& listRate, int64_t playsUntil) {
    auto start = [&] {
        const PlayRange::Values range = range_.Get();
        if (RateIn(listRate) > 0) return range.in;
        if (playsUntil >= range.duration) return range.out;
        return range.in + Breaks().MapPlayPosToBreak(playsUntil - ToRefTime(kMargin), false).inItem;
    };
    const bool isThere = Record()->cue.ToStart([&] {
        if (IsPlaylistItem() && HasNewsFirst(Film())) return;    // a position would end them
        // A nested list that was left in the middle, perhaps in a pause, begins anew as one that has ended.
        if (IsPlaylistItem() && Phase() == ePP_Running) InnerFile()->FilePlayStop(0);
        if (Record()->cue.IsInUse()) return;    // a handler of that stop has sent it elsewhere
        FollowRate(listRate);
        // A nested list finds its own start, with its commands, and with what it gets before its turn.
        const bool isWhole = RateIn(listRate) > 0 || playsUntil >= range_.Get().duration;
        SeekInner(IsPlaylistItem() && isWhole ? -1 : ToSeconds(start()), true);
    });
    if (!isThere) return;
    // Also when it was opened there, or an item that shares the object has done the seek.
    SetPositions(start());
    live_.SetPosition(range_.Get().in);
}

// Its position stays what it was: nothing of this is on air.
void CCoZItem::GoBack() {
    ItemCue& cue = Record()->cue;
    const bool isSent = cue.IsSent();
    cue.ToWhereLeft([&](int64_t time) {
        if (const NestedList nested(this); nested && !IsInterrupted())
            return GoTo(isSent ? time : nested->position.WhereLeft());
        if (PlaysOtherObject()) {    // runs on, but what the transition has taken isn't of its time
            const ComPtr<IZFile> file = PositionedFilm();
            if (!file) return;
            live_.MarkGap();
            file->FilePosSet(ToSeconds(Position()), 0);
            return;
        }
        const auto film = PositionedFile().As<IZOwnFilm_I>();
        if (film && film->FilmGoBack_I(ToSeconds(time) + kMargin) == S_OK) ++Record()->seeks;
    });
}

void CCoZItem::GoTo(int64_t time) {
    const ComPtr<IZFile> file = PositionedFilm();
    if (!file || PlaysOtherObject()) return;                         // runs on
    if (IsPlaylistItem() && IsOutside(time, *file.Get())) return;    // it has ended by now, or does with its next frame
    ++Record()->seeks;
    file->FilePosSet(ToSeconds(time) + kMargin, 0);
    if (IsPlaylistItem()) file->FilePlayStart();    // it may have ended
}

bool CCoZItem::IsBehindRange() {
    const ComPtr<IZFile> file = IsPlaylistItem() ? nullptr : PositionedFilm();
    double position = 0;
    if (!file || FAILED(file->FilePosGet(&position))) return false;
    return IsOutside(ToRefTime(position + kMargin), *file.Get());
}

bool CCoZItem::HasFadedOut() {
    const ItemCue& cue = Record()->cue;
    if (!cue.HasLeft() || cue.IsSent() || HasWaitingTarget()) return false;    // that follows when it ends on air
    if (const NestedList nested(this); nested)
        return nested->owner.ListState() == eZS_Stopped && !nested->play.HasNeverPlayed();
    return IsBehindRange() || (!NeedsItemTime() && !PlaysOtherObject() && Phase() == ePP_Ended);
}

bool CCoZItem::IsCutShort() {
    const ComPtr<IZFile> file = IsPlaylistItem() ? nullptr : PositionedFilm();
    return file && IsOutside(Position() + ToRefTime(kMargin), *file.Get());
}

// Behind its end: before its start, if that has moved, it isn't over.
bool CCoZItem::IsOutside(int64_t time, IZFile& file) const {
    const PlayRange::Values range = range_.Get();
    double rate = 1;
    file.FileRateGet(&rate);
    return range.out > range.in && (rate < 0 ? time < range.in : time >= range.out);
}

void CCoZItem::StandBehindBreak(bool forward) {
    const BreakList::PlayPoint point = Breaks().BehindPlaying(forward);
    const int64_t position = range_.Get().in + point.inItem;
    const bool isAtEnd = forward && point.isOver;
    // The last picture was shown before the break.
    const int64_t shown = forward && point.inItem > 0 ? FpsToFrameDuration(range_.Get().inputRate, 0) : 0;
    const int64_t place = point.inItem - shown + Breaks().TimeBefore(position, true);
    SetPositions(position, isAtEnd ? GetItemPlayDuration() : place);
}

void CCoZItem::WaitAt(int64_t time) {
    if (FadesIntoBreak() && SendTo(ToSeconds(time))) return;
    const ComPtr<IZFile> file = PositionedFile();
    double last = 0;    // of its pictures that was shown: it waits with the next one, or with its first
    if (!file || FAILED(file->FilePosGet(&last))) return;
    if (time > range_.Get().in && std::abs(ToRefTime(last) - time) < kFewFrames) return;
    Record()->cue.LeaveAt(time);
    Record()->cue.ToWhereLeft([&](int64_t) { GoTo(time); });
}

HRESULT CCoZItem::SeekInner(double position, bool precise) {
    if (IsCommand()) return E_NOINTERFACE;
    HRESULT hr = S_OK;
    if (const auto film = inner_.Get().As<IZOwnFilm_I>()) {
        hr = film->FilmResume_I(false);
        if (FAILED(hr)) return hr;
        if (InterruptedAt()) position = -1;    // it begins with that
    }
    live_.SetPosition(ToRefTime(position));    // first: the next frame may come at once
    if (ComPtr<IZFile> file = PositionedFile()) {
        hr = file->FilePosSet(position, precise ? 0 : -1);
        if (position < 0) file->FilePosGet(&position);
    } else if (position < 0) {
        position = LiveRange().in;
    }
    // A film stands on its last picture there, which may come only after a start.
    if (const PlayRange::Values range = range_.Get(); !range.isLive && range.out > range.in)
        position = std::min(position, LastPlace(ToSeconds(range.in), ToSeconds(range.out)));
    if (SUCCEEDED(hr)) ++Record()->seeks;
    SetPositions(ToRefTime(position));
    return hr;
}

double CCoZItem::RateIn(const ListRate& listRate) {
    const double rate = listRate() * rateFactor_;
    const bool isForwardOnly =
        NeedsItemTime() || PlaysOtherObject() || (rate < 0 && PlaysThroughGraph(inner_.Get().Get()));
    return isForwardOnly ? std::abs(rate) : rate;
}

// Of two concurrent calls the one that sets it last may have read the older rate, and sets it again. Under a lock a
// nested list's step, for which this waits, couldn't come here.
bool CCoZItem::FollowRate(const ListRate& listRate) {
    const ComPtr<IZFile> file = InnerFile();
    if (!file) return false;
    double before = 1, rate = 0;
    file->FileRateGet(&before);
    do {
        rate = RateIn(listRate);
        file->FileRateSet(rate);
    } while (rate != RateIn(listRate));
    return std::signbit(rate) != std::signbit(before);
}

HRESULT CCoZItem::ItemPackerReceiverSet(IUnknown* receiver, bool quietly) {
    ComPtr<IZPacker_I> packer = inner_.Get().As<IZPacker_I>();
    return packer ? packer->PackerReceiverSet_I(receiver, quietly) : E_NOINTERFACE;
}

ComPtr<IUnknown> CCoZItem::ItemPackerReceiverGet() const {
    ComPtr<IUnknown> receiver;
    if (ComPtr<IZPacker_I> packer = inner_.Get().As<IZPacker_I>()) packer->PackerReceiverGet_I(nullptr, receiver.Put());
    return receiver;
}

HRESULT CCoZItem::CloseItem(bool full) { return CloseInner(full, times_->index < 0, true); }

HRESULT CCoZItem::CloseInner(bool full, bool hasLeft, bool pluginsLeave) {
    throughPictures_.Forget();
    if (ReadOption(Tree(), item_options::kExternalObject)) {
        if (full || hasLeft) ReplaceInner(nullptr);
        return S_FALSE;
    }

    ComPtr<IUnknown> inner = inner_.Get();
    if (inner_.IsUnboundList() && container_.Get()) return S_FALSE;    // it plays in another one
    const ComPtr<IUnknown> receiver = ItemPackerReceiverGet();
    const bool isOnAirElsewhere = receiver && Record()->Items().size() > 1 && !IsHeldBy(receiver.Get());
    const ComPtr<CCoZItem> heir = isOnAirElsewhere ? nullptr : inner_.FindHeir();
    if (heir) heir->TakeBack();
    if (isOnAirElsewhere || heir) {
        if (hasLeft) inner_.Unbind();
        return S_FALSE;
    }
    std::string feedsItem;
    const bool clearList = full && IsPlaylistItem() && !inner_.IsInOtherList() &&
                           PropsGetAny(inner.Get(), output_options::kInternalReceiver.path, &feedsItem) == S_OK;
    if (clearList)
        PropsSetAny(inner.Get(), output_options::kInternalReceiver.path, "0");    // or it would keep its entries
    HRESULT hr = E_NOINTERFACE;
    if (auto film = pluginsLeave ? nullptr : inner.As<IZOwnFilm_I>())
        hr = film->FilmRest_I();
    else if (auto object = inner.As<IZObject>())
        hr = object->ObjectClose();
    else if (auto packer = inner.As<IZPacker_I>())
        hr = packer->PackerClose_I();
    Record()->cue.MarkStale();
    // A film forgets it with its reader.
    if (Record()->cue.IsSeeked() && !IsPlaylistItem() && !IsTimedOnAir())
        if (const ComPtr<IZFile> film = PositionedFile()) film->FilePosSet(ToSeconds(Position()), 0);
    if (clearList) PropsSetAny(inner.Get(), output_options::kInternalReceiver.path, feedsItem);
    inner_.TakeOriginalBack();
    if (hasLeft) inner_.Unbind();
    return hr;
}

HRESULT CCoZItem::RestItem(bool pluginsLeave) {
    const bool isRemoved = times_->index < 0 && !isBackground_;    // while it was in use: nothing else closes it
    if (!IsLiveItem()) return CloseInner(false, false, pluginsLeave || isRemoved);
    throughPictures_.Forget();
    if (const ComPtr<IZFile> live = InnerFile()) live->FilePlayStop(0);
    return S_FALSE;
}

// ---- IZFile, for clients ----

HRESULT CCoZItem::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        if (ComPtr<IZFile> file = InnerFile()) {
            const ComPtr<IZContainer_I> list = container_.Get();
            if (WouldCloseRing(file.Get(), path, params, list.Get())) return E_INVALIDARG;
            if (list && ReadChangeType(params) == ChangeType::Break)
                if (const HRESULT hr = list->NewsSet_I(Identity(), path, params); hr != S_FALSE) return hr;
            auto change = [&] { return ChangeFilm(*this, [&] { return file->FileNameSet(path, params); }, true); };
            HRESULT hr = change();
            while (hr == Z_E_BUSY && TakePort(ToUtf8(path))) hr = change();
            if (FAILED(hr)) return hr;
            Record()->opening.Forget();
            // News don't move the film: it stands behind a break, or at its last picture on air.
            if (!IsInterrupted()) UpdateRange(PlayRange::Scope::WithPosition);
            RangeChanged();
            return S_OK;
        }
        if (HRESULT hr = ObjectNameSet(path); FAILED(hr)) return hr;
        XMLParse::ParseAttributes(Tree().GetPropsNode(), ToUtf8(params));
        return S_OK;
    });
}

HRESULT CCoZItem::FileNameGet(BSTR* path) {
    ComPtr<IZFile> file = InnerFile();
    return file ? file->FileNameGet(path) : ObjectNameGet(path);
}

HRESULT CCoZItem::FilePlayStart() {
    const ComPtr<IZContainer_I> list = container_.Get();
    return list ? list->ItemPlay_I(Identity(), false) : ItemFilePlayStart();
}

HRESULT CCoZItem::FilePlayPause(double seconds) {
    return container_.Get() ? PLAYLIST_E_NOT_ALONE : AskInner(inner_.Get(), &IZFile::FilePlayPause, seconds);
}

HRESULT CCoZItem::FilePlayStop(double seconds) {
    return container_.Get() ? PLAYLIST_E_NOT_ALONE : AskInner(inner_.Get(), &IZFile::FilePlayStop, seconds);
}

HRESULT CCoZItem::FileStateGet(eZState* state, double* remaining) {
    ComPtr<IZFile> file = InnerFile();
    return file ? file->FileStateGet(state, remaining) : ObjectStateGet(state);
}

HRESULT CCoZItem::FilePosSet(double position, double preroll) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    if (PlaysNews()) return AskInner(inner_.Get(), &IZFile::FilePosSet, position, preroll);
    const ComPtr<IZContainer_I> list = container_.Get();
    if (!list) return ItemFilePosSet(position);
    return list->ItemPosSet_I(Identity(), ToSeconds(GetBreakPosition(ToRefTime(position))), preroll);
}

HRESULT CCoZItem::FilePosGet(double* position) {
    if (!position) return E_POINTER;
    if (InterruptedAt()) return AskInner(inner_.Get(), &IZFile::FilePosGet, position);
    *position = ToSeconds(Position());
    return S_OK;
}

// Its list goes on from where the film stands: stopped in front of it, or with its first picture until its start time.
bool CCoZItem::IsToBegin() {
    if (PlaysBackwards(InnerFile().Get())) return false;
    const int64_t in = range_.Get().in, position = Position();
    if (IsStopped()) return position == in || Record()->cue.IsAtStart();
    return position <= in && !IsInterrupted() && NestedList::IsAwaited(*this);
}

// Under its break: it has yet to begin, or marks that are taken back now have sent it there.
bool CCoZItem::WaitsAtIn() {
    const ComPtr<IZFile> film = PositionedFile();
    double place = 0;
    return film && SUCCEEDED(film->FilePosGet(&place)) && ToRefTime(place - kMargin) <= range_.Get().in;
}

// Marks that leave out the place where a stop has left the film move it. It goes back there once they don't.
void CCoZItem::StayWhereStopped() {
    const ComPtr<IZFile> film = IsPlaylistItem() || !IsStopped() ? nullptr : PositionedFile();
    const ePlayPhase phase = Phase();
    if (!film || Record()->cue.HasLeft() || (phase != ePP_Stopped && phase != ePP_Running)) return;
    double place = 0;
    if (FAILED(film->FilePosGet(&place)) || ToRefTime(place) == Position()) return;
    const int64_t shown = Record()->cue.IsSeeked() ? 0 : FpsToFrameDuration(range_.Get().inputRate, 0);
    GoTo(Position() + (PlaysBackwards(film.Get()) ? -shown : shown));
}

// What stands at its in point follows that.
HRESULT CCoZItem::MoveMarks(const std::function<HRESULT()>& move) {
    return ComCall([&] {
        const bool isInBreak = IsInBreak() && !FadesIntoBreak();
        const bool isAtIn = !IsPlaylistItem() && (isInBreak ? WaitsAtIn() : IsToBegin());
        const HRESULT hr = move();
        if (FAILED(hr)) return hr;
        RangeChanged();
        if (!isAtIn) {
            if (!isInBreak) StayWhereStopped();
            return hr;
        }
        if (isInBreak) {
            const BreakList::PlayPoint behind = Breaks().BehindPlaying(!PlaysBackwards(InnerFile().Get()));
            if (!behind.isOver) WaitAt(range_.Get().in + behind.inItem);
            return hr;
        }
        auto begin = [this] { SeekInner(ToSeconds(range_.Get().in), true); };
        if (!Record()->cue.ToStart(begin)) begin();    // on air
        return hr;
    });
}

HRESULT CCoZItem::FileInOutSet(double in, double out) {
    if (std::isnan(in) || std::isnan(out)) return E_INVALIDARG;
    auto set = [&] {
        const ComPtr<IZFile> file = IsLiveItem() ? nullptr : InnerFile();
        if (file)
            if (HRESULT hr = ChangeFilm(*this, [&] { return file->FileInOutSet(in, out); }); FAILED(hr)) return hr;
        if (!file || IsTimedOnAir()) {    // where they stand for a stream too, they would win
            WriteOption(Tree(), list_options::kIn, file ? 0 : in);
            WriteOption(Tree(), list_options::kOut, file ? 0 : out);
        }
        return S_OK;
    };
    return MoveMarks(std::ref(set));    // a copy would take memory
}

HRESULT CCoZItem::FileInOutGet(double* in, double* out, double* duration) {
    if (ComPtr<IZFile> file = IsTimedOnAir() ? nullptr : InnerFile()) return file->FileInOutGet(in, out, duration);
    return ComCall([&] {
        const LiveItemTime::Range range = LiveRange();
        if (in) *in = range.in;
        if (out) *out = range.out;
        if (duration) *duration = range.duration;
        return S_OK;
    });
}

HRESULT CCoZItem::FileRateSet(double rate) {
    if (IsCommand() || NeedsItemTime()) return PLAYLIST_E_NOT_ALONE;
    if (!IsPlaybackRate(rate)) return E_INVALIDARG;
    SetOwnRate(rate);
    if (ComPtr<IZContainer_I> list = container_.Get()) list->ItemRateChanged_I(Identity(), rate);
    return S_OK;
}

void CCoZItem::SetOwnRate(double rate) {
    if (std::signbit(rateFactor_.exchange(rate)) != std::signbit(rate)) Record()->cue.MarkMoved();
}

HRESULT CCoZItem::FileRateGet(double* rate) {
    if (rate) *rate = rateFactor_;
    return S_OK;
}

HRESULT CCoZItem::FileFrameGet(double position, double preroll, IZFrame** frame) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    ComPtr<IZFile> file = InnerFile();
    return file ? file->FileFrameGet(position, preroll, frame)
                : AskInner(inner_.Get(), &IZObject::ObjectFrameGet, frame, u"pixel_format=ARGB32");
}

// As any other position it takes the list to this item.
HRESULT CCoZItem::FilePosSetTC(const Z_TIMECODE* position) {
    const auto film = PositionedFile().As<IZFilmTimecodes_I>();
    if (!film || !container_.Get() || PlaysNews() || !position || !IsValidTimecode(*position))
        return AskInner(inner_.Get(), &IZFile::FilePosSetTC, position);
    return ComCall([&] {
        double seconds = 0;
        HRESULT hr = film->FrameFind_I(position, &seconds);
        if (hr == FILE_E_WRONG_STATE) {    // only an open film knows it
            if (hr = ObjectStart(nullptr); FAILED(hr)) return hr;
            UpdateRange();
            hr = film->FrameFind_I(position, &seconds);
        }
        return FAILED(hr) ? hr : FilePosSet(seconds + kMargin, 0);
    });
}

// Of the item's own position: the inner object may be some frames ahead.
HRESULT CCoZItem::FilePosGetTC(Z_TIMECODE* position) {
    const auto film = InterruptedAt() ? nullptr : inner_.Get().As<IZFilmTimecodes_I>();
    return film && position ? film->TimecodeGet_I(ToSeconds(Position()), position)
                            : AskInner(inner_.Get(), &IZFile::FilePosGetTC, position);
}

HRESULT CCoZItem::FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) {
    auto set = [&] {
        return ChangeFilm(*this, [&] { return AskInner(inner_.Get(), &IZFile::FileInOutSetTC, in, out); });
    };
    return MoveMarks(std::ref(set));
}

HRESULT CCoZItem::FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) {
    return AskInner(inner_.Get(), &IZFile::FileInOutGetTC, in, out, outSpecified);
}

HRESULT CCoZItem::FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) {
    return AskInner(inner_.Get(), &IZFile::FileFrameGetByTC, position, frame);
}

// ---- Commands ----

HRESULT CCoZItem::ItemCommandSet(const char16_t* command, const char16_t* param, IUnknown* target) {
    if (!IsCommand()) return PLAYLIST_E_NOT_COMMAND;
    return ComCall([&] {
        command_.Set(ToUtf8(command), ToUtf8(param), TargetBelow(target));
        RangeChanged();
        return S_OK;
    });
}

void CCoZItem::SetCommandTarget(IUnknown* target) { command_.SetTarget(TargetBelow(target)); }

// A reference to a container above this item would be a cycle, and so would one to a command that leads back here.
IUnknown* CCoZItem::TargetBelow(IUnknown* target) {
    bool isCycle = IsHeldBy(target);
    for (ComPtr<CCoZItem> next = Of(target); next && !isCycle; next = Of(next->command_.Get().target.Get()))
        isCycle = next.Get() == this;
    const ComPtr<IZLink_I> above = isCycle ? QueryFor<IZLink_I>(target) : nullptr;
    targetAbove_ = above;
    return above ? nullptr : target;
}

ItemCommand::Values CCoZItem::Command() const {
    ItemCommand::Values command = command_.Get();
    if (ComPtr<IZLink_I> above = targetAbove_.Get()) command.target = ComPtr<IUnknown>::Attach(above->LinkedObject_I());
    if (!command.target && command.targetName) command.target = FindSender(FindList().Get(), *command.targetName);
    return command;
}

HRESULT CCoZItem::ItemCommandGet(BSTR* command, BSTR* param, IUnknown** target) {
    if (!IsCommand()) return PLAYLIST_E_NOT_COMMAND;
    return ComCall([&] {
        ItemCommand::Values values = Command();
        if (command) *command = BStr(values.name).Detach();
        if (param) *param = BStr(values.param).Detach();
        if (target) *target = values.target.Detach();
        return S_OK;
    });
}

HRESULT CCoZItem::ItemCommandExecute(IUnknown* source) {
    return ComCall([&] {
        const ItemCommand::Values command = Command();
        if (!IsCommand() || command.name.empty()) return PLAYLIST_E_NOT_COMMAND;
        const bool targetIsParam = Tree().Get("target", targetDefault_.load());
        ComPtr<IZObject> receiver = targetIsParam ? nullptr : command.target.As<IZObject>();
        if (!receiver && !targetIsParam && command.targetName) return Z_E_NO_ENTRY;    // it isn't meant for the list
        IUnknown* object = receiver ? source : targetIsParam ? command.target.Get() : nullptr;
        if (!receiver) receiver = QueryFor<IZObject>(source);
        if (!receiver) receiver = container_.Get().As<IZObject>();
        if (!receiver) return E_NOINTERFACE;
        return receiver->ObjectCommandExecute(BStr(command.name), BStr(command.param), object, nullptr);
    });
}

// ---- IZObject ----

HRESULT CCoZItem::ObjectNameSet(const char16_t* name) { return AskInner(inner_.Get(), &IZObject::ObjectNameSet, name); }

HRESULT CCoZItem::ObjectNameGet(BSTR* name) { return AskInner(inner_.Get(), &IZObject::ObjectNameGet, name); }

// Its list may be about to close it as unneeded, as when it has only learned its length.
HRESULT CCoZItem::ObjectStart(IUnknown* peer) {
    const std::shared_ptr<ObjectRecord> record = Record();
    const bool isInUse = record->use.Begin(true);
    const HRESULT hr = AskInner(inner_.Get(), &IZObject::ObjectStart, peer);
    if (isInUse) record->use.End();
    if (SUCCEEDED(hr)) ShareLength();
    return hr;
}

HRESULT CCoZItem::ObjectClose() {
    Breaks_Close(false, true);
    return AskInner(inner_.Get(), &IZObject::ObjectClose);
}

HRESULT CCoZItem::ObjectStateGet(eZState* state) { return AskInner(inner_.Get(), &IZObject::ObjectStateGet, state); }

HRESULT CCoZItem::ObjectCallbackSet(IZCallback* callback, int64_t userData) {
    return AskInner(inner_.Get(), &IZObject::ObjectCallbackSet, callback, userData);
}

HRESULT CCoZItem::ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    return AskInner(inner_.Get(), &IZObject::ObjectCallbackSetFunc, onEvent, onFrame, userData);
}

HRESULT CCoZItem::ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                       BSTR* result) {
    // As its FilePlayStop. A nested list halts by itself.
    const bool stops = EqualNoCase(TrimText(ToUtf8(command)), "stop");
    if (stops && container_.Get() && !IsPlaylistItem()) return PLAYLIST_E_NOT_ALONE;
    return AskInner(inner_.Get(), &IZObject::ObjectCommandExecute, command, param, paramObject, result);
}

HRESULT CCoZItem::ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) {
    return AskInner(inner_.Get(), &IZObject::ObjectVirtualSourceCreate, create, name, params);
}

HRESULT CCoZItem::ObjectFrameGet(IZFrame** frame, const char16_t* params) {
    return AskInner(inner_.Get(), &IZObject::ObjectFrameGet, frame, params);
}

HRESULT CCoZItem::ObjectGetInternal(const char16_t* classId, IUnknown** object) {
    return AskInner(inner_.Get(), &IZObject::ObjectGetInternal, classId, object);
}

// ---- IZProps ----

// Titles are elements, yet a client sets them like options: all of them as "cg", or one as "cg::name". True: it is
// done.
bool CCoZItem::SetTitles(const std::string& path, const std::string& value) {
    constexpr std::string_view kTitles = "cg", kOne = "cg::";
    if (IsCommand()) return false;    // its properties are parameters
    if (EqualNoCase(path, kTitles)) {
        const XMLParse::XMLNodePtr titles = XMLParse::CreateNode(kTitles);
        if (FAILED(XMLParse::ParseText(titles, value)) || !EqualNoCase(titles->GetName(), kTitles)) return false;
        LockGuard hold(PropsLock(), "SetTitles");
        Tree().GetPropsNode(kTitles)->TakeContent(*titles);
        return true;
    }
    const bool isOne = path.size() > kOne.size() && EqualNoCase(path.substr(0, kOne.size()), kOne);
    if (!isOne || path.find("::", kOne.size()) != path.npos) return false;
    LockGuard hold(PropsLock(), "SetTitles");
    Tree().GetPropsNode(path);    // takes the text, which would else be an attribute
    return false;
}

HRESULT CCoZItem::PropsSet(const char16_t* name, const char16_t* value) {
    HRESULT hr = ComCall([&] { return SetTitles(ToUtf8(name), ToUtf8(value)) ? S_FALSE : S_OK; });
    if (hr == S_OK) hr = IZPropsImpl::PropsSet(name, value);
    if (SUCCEEDED(hr)) ComCall([&] { return PropsChanged(ToUtf8(name)); });
    return FAILED(hr) ? hr : S_OK;
}

HRESULT CCoZItem::PropsGet(const char16_t* name, BSTR* value) {
    if (!value || !IsCommand()) return IZPropsImpl::PropsGet(name, value);
    return ComCall([&] {
        const std::optional<std::string> plain = command_.PlainValueOf(ToUtf8(name));
        if (!plain) return IZPropsImpl::PropsGet(name, value);
        *value = BStr(*plain).Detach();
        return S_OK;
    });
}

HRESULT CCoZItem::PropsRemove(const char16_t* name) {
    const HRESULT hr = IZPropsImpl::PropsRemove(name);
    if (hr == S_OK) ComCall([&] { return PropsChanged(ToUtf8(name)); });
    return hr;
}

HRESULT CCoZItem::PropsChanged(std::string_view path) {
    const bool isAll = path.empty() || EqualNoCase(path, "_all_props_");
    auto isOneOf = [&](const auto&... options) { return isAll || (NamesOption(path, options) || ...); };
    if (IsCommand()) {
        command_.PropsChanged();
        if (isAll || FindNameIndex({"time", "pos"}, path) >= 0) RangeChanged();
    } else if (isOneOf(item_options::kLiveDuration, list_options::kIn, list_options::kOut) ||
               NamesOption(path, output_options::kConvertInItem, "object") ||
               FindNameIndex({"file::in", "file::out", "file::duration", "file::tc_in", "file::tc_out"}, path) >= 0) {
        RangeChanged();
    }
    if (!IsCommand() && isOneOf(item_options::kRelativeBreaks)) BreakChanged();
    if (isAll || StartsWithNoCase(path, "transition_")) {
        CompletePicturePaths();
        throughPictures_.Update(Tree().GetPropsNode());
    }
    const ComPtr<IZContainer_I> list = container_.Get();
    return list && isOneOf(item_options::kSkip) ? list->ItemSkipped_I(Identity()) : S_OK;
}

}    // namespace nolvaret
