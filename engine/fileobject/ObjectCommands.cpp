/*
 * Runs a text command such as "seek" or "gain" on an object, and tells ahead where some commands
 * would lead a list. A table ties each name to a method of Command and to the parameter that a
 * bare value stands for. A Command lives for one call: it asks the object for its interfaces and
 * takes the parameter as a bare value or as attributes, and methods that take numbers check them
 * before they touch the object. PLAYLIST_E_MOVED and PLAYLIST_S_STAY answer a list that runs the
 * command; FindListPlace uses the same class but moves nothing.
 */
#include "fileobject/ObjectCommands.h"

#include <nolvaret/BStr.h>
#include <nolvaret/Interfaces.h>

#include <algorithm>
#include <string>

#include "audio/AudioInterfaces.h"
#include "audio/AudioSettings.h"
#include "fileobject/CgCommand.h"
#include "fileobject/PlayRangeEnd.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlReader.h"

namespace nolvaret {
namespace {

constexpr double kPreroll = 1.0;    // seconds

// One command with its parameter, for a single call. An interface that the object doesn't offer
// leaves its pointer null, and that decides whether a method acts, answers E_NOINTERFACE or passes
// over the command with S_OK.
class Command {
public:
    Command(IUnknown* object, std::string_view name, std::string_view param, IUnknown* receiver)
        : name_(name),
          plain_(param),
          isPlain_(!XMLParse::IsAttributeList(param)),
          receiver_(receiver),
          file_(QueryFor<IZFile>(object)),
          object_(QueryFor<IZObject>(object)),
          list_(QueryFor<IZPlaylist>(object)),
          audio_(QueryFor<IZAudio_I>(object)) {
        if (!isPlain_) ParseAttributes(values_, param);
    }

    HRESULT Start() {
        return file_ ? file_->FilePlayStart() : object_ ? object_->ObjectStart(receiver_) : E_NOINTERFACE;
    }
    HRESULT Pause() {
        if (!IsTimeKnown()) return E_INVALIDARG;
        return file_ ? file_->FilePlayPause(Number("time")) : E_NOINTERFACE;
    }
    // Unlike Pause, it drops the result of FilePlayPause: the list is told to stay even if the
    // pause failed.
    HRESULT PauseLast() {
        if (!IsTimeKnown()) return E_INVALIDARG;
        if (!file_) return E_NOINTERFACE;
        file_->FilePlayPause(Number("time"));
        return PLAYLIST_S_STAY;
    }
    HRESULT Stop() {
        if (!IsTimeKnown()) return E_INVALIDARG;
        if (file_)
            file_->FilePlayStop(Number("time"));
        else if (object_)
            object_->ObjectClose();
        else
            return E_NOINTERFACE;
        return S_OK;
    }
    HRESULT Rate() {
        if (!AreNumbers({"rate"})) return E_INVALIDARG;
        return file_ ? file_->FileRateSet(Number("rate")) : E_NOINTERFACE;
    }

    // In a list it is a position in the item that plays.
    HRESULT Seek() {
        if (!AreNumbers({"pos", "preroll"})) return E_INVALIDARG;
        ComPtr<IZFile> target = file_;
        // Index -1 asks for the item that plays. Without one, target is null and nothing is set,
        // yet the answer is still PLAYLIST_E_MOVED.
        if (list_) {
            ComPtr<IZItem> current;
            list_->PlaylistGetByIndex(-1, nullptr, nullptr, current.Put());
            target = current;
        } else if (!file_) {
            return E_NOINTERFACE;
        }
        if (target) target->FilePosSet(Number("pos"), Preroll());
        return PLAYLIST_E_MOVED;
    }
    HRESULT Skip() {
        if (!AreNumbers({"time", "preroll"})) return E_INVALIDARG;
        if (!file_) return S_OK;
        if (Number("time") == 0) return PLAYLIST_E_MOVED;    // or a list would come to the same command for ever
        double position = 0;
        file_->FilePosGet(&position);
        // At position 3 a skip of -5 would give -2, so it goes to 0.
        file_->FilePosSet(std::max(position + Number("time"), 0.0), Preroll());    // below 0 means the end in a rewind
        return PLAYLIST_E_MOVED;
    }
    // Here the position goes to the list object itself, where Seek hands it to the item that
    // plays.
    HRESULT SeekList() {
        if (!AreNumbers({"pos", "preroll"})) return E_INVALIDARG;
        if (!list_ || !file_) return S_OK;
        file_->FilePosSet(Number("pos"), Preroll());
        return PLAYLIST_E_MOVED;
    }
    HRESULT Loop() {
        if (!AreNumbers({"files"})) return E_INVALIDARG;
        if (!list_) return S_OK;
        const ListPlace start = LoopStart();
        list_->PlaylistPosSet(start.index, start.time, kPreroll);
        return PLAYLIST_E_MOVED;
    }
    // Where the command would lead, without going there. `time` is the place that a skip counts
    // from: 20 with a skip of -5 gives 15. Commands that don't move a list, a skip by 0 and values
    // that aren't numbers give nothing.
    std::optional<ListPlace> FindPlace(double time) const {
        if (EqualNoCase(name_, "loop") && IsNumber("files")) return LoopStart();
        if (EqualNoCase(name_, "seek_list") && IsNumber("pos")) return ListPlace{.time = Number("pos")};
        if (EqualNoCase(name_, "skip") && Number("time") != 0 && IsNumber("time"))
            return ListPlace{.time = time + Number("time")};
        return std::nullopt;
    }

    // Its paths lie relative to the object's file, or to the document that a list came from.
    HRESULT Titles() {
        if (isPlain_) return S_OK;
        BStr base;
        if (file_) file_->FileNameGet(base.Put());
        // The lambda takes the path and the values by value, not through `this`, because the
        // Command is gone once the call returns.
        TellCgEngine(object_.Get(), FindCgEngine(object_.Get()),
                     [path = base.Utf8(), values = values_](ICgEngine& engine) {
                         CgCommandExecute(&engine, path, values);    // whatever it answers, we play on
                     });
        return S_OK;
    }

    // Serves "mute", "gain" and "audio"; IsGiven tells which of the two settings are meant. A
    // track or channel that isn't named goes on as -1.
    HRESULT Sound() {
        if (!AreNumbers({"gain", "track", "channel", "ramp"})) return E_INVALIDARG;
        const int32_t number = GetNodeAttribute(values_, "track", -1);
        const int32_t channel = GetNodeAttribute(values_, "channel", -1);
        const double ramp = GetNodeAttribute(values_, "ramp", kShortRamp);
        if (!audio_) return S_OK;
        if (IsGiven("mute")) {
            const bool mute = isPlain_ ? ParseBoolText(plain_) : GetNodeAttribute(values_, "mute", false);
            audio_->TracksMuteSet_I(number, channel, mute, ramp);
        }
        if (IsGiven("gain")) audio_->TracksGainSet_I(number, channel, Number("gain"), ramp);
        return S_OK;
    }
    HRESULT ChooseTrack() {
        if (!AreNumbers({"track", "add-to", "add-gain"})) return E_INVALIDARG;
        // A negative number changes nothing, while attributes without "track" mean track 0.
        const int32_t number = Integer("track");
        if (!audio_ || number < 0) return S_OK;
        audio_->NumberedModeSet_I(number, PropsGetEnum(values_, "mode", kTrackModeNames, eZAT_Exclusive),
                                  GetNodeAttribute(values_, "add-to", 0), GetNodeAttribute(values_, "add-gain", 0));
        return S_OK;
    }

private:
    // Where the last so many items began. Behind a stop the list stands on a command, and no more on the last of them.
    ListPlace LoopStart() const {
        double rate = 1, length = 0;
        int32_t current = 0, count = 0;
        file_->FileRateGet(&rate);
        list_->PlaylistGetCount(&count, nullptr);
        list_->PlaylistPosGet(&current, nullptr, nullptr, nullptr);
        // The way back to what has played: towards lower indexes, or higher ones in a rewind.
        const int32_t back = rate < 0 ? 1 : -1;
        int32_t last = current;
        while (last >= 0 && last < count && !IsFilm(last)) last += back;
        if (last < 0 || last >= count) last = current;    // the list begins with the command
        // With the command at 3, a film at 2 and files=2, first is 2 - 1 = 1. The count goes by
        // index, so commands in between count too. The clamp turns 0 into 1 and keeps a huge
        // number from overflowing; count + 1 leaves it a valid range in an empty list.
        const int32_t first = std::min(last + back * (std::clamp(Integer("files"), 1, count + 1) - 1), count - 1);
        ComPtr<IZItem> item;
        // A list of commands alone stands nowhere, and -1 would ask what it begins with: this command.
        if (rate < 0 && first >= 0 && SUCCEEDED(list_->PlaylistGetByIndex(first, nullptr, nullptr, item.Put())))
            item->ItemPlayTimeGet(&length);
        // Forwards, length is still 0 and the item begins at its start. In a rewind it begins just
        // before its end.
        return {first, std::max(length - kMargin, 0.0)};
    }
    bool IsFilm(int32_t index) const {
        ComPtr<IZItem> item;
        // Stands if ItemTypeGet fails, so that an item of unknown type doesn't count as a film.
        eZItemType type = eZPIT_Command;
        BStr skip;
        if (FAILED(list_->PlaylistGetByIndex(index, nullptr, nullptr, item.Put()))) return false;
        item->ItemTypeGet(&type);
        const bool isSkipped =
            QueryFor<IZProps>(item.Get())->PropsGet(u"skip", skip.Put()) == S_OK && ParseBoolText(skip.Utf8());
        return type != eZPIT_Command && !isSkipped;
    }
    // A bare value comes back whatever the key, so callers must know that the key is the one it
    // stands for.
    std::string Text(std::string_view key) const {
        return isPlain_ ? std::string(plain_) : GetNodeAttribute(values_, key, "");
    }
    double Number(std::string_view key) const {
        return isPlain_ ? ParseDouble(plain_) : GetNodeAttribute(values_, key, 0.0);
    }
    int32_t Integer(std::string_view key) const {
        return isPlain_ ? ParseInt(plain_) : GetNodeAttribute(values_, key, 0);
    }
    bool IsTimeKnown() const { return EqualNoCase(TrimText(Text("time")), "true") || IsNumber("time"); }
    // Else it would be 0: a halt without end, a place at the start, a film that stands. "1:30" isn't one second either,
    // nor "500ms" as many; "2 s", "2x" and "-6 dB" are what they say.
    bool IsNumber(std::string_view key) const {
        // In "seek" with "10", the 10 is "pos"; "preroll" passes unchecked.
        if (isPlain_ && !EqualNoCase(key, PlainParameterOf(name_))) return true;    // it is left out
        const std::string text = Text(key);
        std::string_view rest = TrimText(text);
        if (rest.empty()) return true;
        const size_t size = rest.size();
        ReadDouble(rest);
        if (rest.size() == size) return false;
        rest = TrimText(rest);
        if (rest.empty()) return true;
        const char next = FoldCase(rest.front());
        const char unit = EqualNoCase(key, "rate") ? 'x' : key.ends_with("gain") ? 'd' : 's';
        // One character decides: "10 sec" passes as seconds and "10%" passes too, but "1,5"
        // doesn't.
        return next == unit || !((next >= 'a' && next <= 'z') || next == ':' || next == ',');
    }
    bool AreNumbers(std::initializer_list<std::string_view> keys) const {
        return std::ranges::all_of(keys, [this](std::string_view key) { return IsNumber(key); });
    }
    // Not through Number, which would take the 10 of a bare "seek" for the preroll as well.
    double Preroll() const { return GetNodeAttribute(values_, "preroll", kPreroll); }

    // "audio" takes both, each only as a named value.
    bool IsGiven(std::string_view key) const {
        bool isNamed = false;
        GetNodeAttribute(values_, key, "", &isNamed);
        return isNamed || (isPlain_ && EqualNoCase(name_, key));
    }

    // Views of the caller's strings, which must outlive the Command.
    const std::string_view name_, plain_;
    const bool isPlain_;
    IUnknown* const receiver_;
    // Stays empty for a bare value, so that reading an attribute gives its default.
    const XMLParse::XMLNodePtr values_ = XMLParse::CreateNode("props");
    const ComPtr<IZFile> file_;
    const ComPtr<IZObject> object_;
    const ComPtr<IZPlaylist> list_;
    const ComPtr<IZAudio_I> audio_;
};

constexpr struct {
    std::string_view name;
    // Empty where a bare value has no meaning; IsNumber then checks none of the keys.
    std::string_view plain;    // the parameter that is meant by a value alone
    HRESULT (Command::*run)();
} kCommands[] = {
    {"start", "", &Command::Start},
    {"pause", "time", &Command::Pause},
    {"pause_last", "time", &Command::PauseLast},
    {"pause-out", "time", &Command::PauseLast},
    {"stop", "time", &Command::Stop},
    {"rate", "rate", &Command::Rate},
    {"seek", "pos", &Command::Seek},
    {"skip", "time", &Command::Skip},
    {"seek_list", "pos", &Command::SeekList},
    {"loop", "files", &Command::Loop},
    {"mute", "mute", &Command::Sound},
    {"gain", "gain", &Command::Sound},
    {"audio", "", &Command::Sound},
    {"audio-track", "track", &Command::ChooseTrack},
    {"cg", "", &Command::Titles},
};

}    // namespace

HRESULT ExecuteObjectCommand(IUnknown* object, std::string_view command, std::string_view param, IUnknown* receiver) {
    for (const auto& entry : kCommands)
        if (EqualNoCase(entry.name, TrimText(command))) return (Command(object, command, param, receiver).*entry.run)();
    // An unknown command counts as done, so it doesn't look like a failure to the caller.
    return S_OK;
}

std::string_view PlainParameterOf(std::string_view command) {
    const auto entry = std::ranges::find_if(
        kCommands, [name = TrimText(command)](const auto& known) { return EqualNoCase(known.name, name); });
    return entry == std::end(kCommands) ? std::string_view() : entry->plain;
}

// No receiver is needed, since FindPlace starts nothing.
std::optional<ListPlace> FindListPlace(IUnknown* list, std::string_view command, std::string_view param, double time) {
    return Command(list, TrimText(command), param, nullptr).FindPlace(time);
}

}    // namespace nolvaret
