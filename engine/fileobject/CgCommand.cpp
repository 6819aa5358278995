/*
 * Carries out one graphics command, given as attributes of an XML node, on a character generator
 * engine that is a plug-in of an object. A caller finds the engine through the object's plug-ins,
 * can have work on it queued in their turn, and runs the command itself on the engine's two
 * interfaces. A command may load a project first and then does at most one more thing: show or
 * hide an item, change its content, or start a timeline.
 */
#include "fileobject/CgCommand.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "foundation/Paths.h"
#include "foundation/RefTime.h"
#include "framework/PluginsInterface.h"
#include "proptree/Merge.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// Lives for one call only: it keeps references and a view of the caller's arguments, so it must
// not outlive them.
class CgCommand {
public:
    CgCommand(ICgEngine& engine, ICgEngineTiming& timing, std::string_view basePath, const XMLNodePtr& params)
        : engine_(engine), timing_(timing), basePath_(basePath), params_(params) {}

    // A load goes on to the other commands; of those the first one present wins. An empty
    // "display" or "set" still counts as present, an empty "timeline-start" doesn't.
    void Execute() {
        if (const auto project = Text("load")) {
            // Must follow the reading of the path, since the same node is then written out as the
            // options of the load. This changes the caller's node.
            params_->SetAttributeT("load", 0);
            Load(*project, params_);
        }
        if (const auto shown = Text("display")) return Display(BStr(*shown));
        if (const auto element = Text("set")) return SetContent(BStr(*element));
        if (const std::string timeline = Text("timeline-start").value_or(""); !timeline.empty())
            StartTimeline(BStr(timeline));
    }

private:
    std::optional<std::string> Text(std::string_view key) const {
        std::string text;
        return params_->GetAttribute(key, &text) ? std::optional(text) : std::nullopt;
    }
    double Seconds(std::string_view key) const { return GetNodeAttribute(params_, key, 0.0); }
    bool Flag(std::string_view key) const { return GetNodeAttribute(params_, key, false); }

    // "clear" comes from the command itself, even where the options are a changed copy.
    void Load(const std::string& path, const XMLNodePtr& options) {
        engine_.CgLoad(BStr(MakeAbsolutePathText(basePath_, path)), Flag("clear"), BStr(SaveToStream(options)));
    }

    void Display(const BStr& name) {
        const auto param = Text("param");
        const BStr value = param ? BStr(*param) : BStr();
        const double in = Seconds(kCgTimeIn), ramp = Seconds(kCgTimeRamp), show = Seconds(kCgTimeShow);
        int32_t unused = 0;
        // Only S_OK counts, so a success code such as S_FALSE makes it an element, which always
        // goes through a timing record.
        const bool isComposition = engine_.CgCompositionCheck(name, &unused) == S_OK;
        if (isComposition && in <= 0) {
            if (GetNodeAttribute(params_, kCgShow, true))
                engine_.CgCompositionPlay(name, value, ramp, show, ramp);
            else
                engine_.CgCompositionPlay(name, value, ToCgRampOff(ramp), 0, 0);
            return;
        }
        // In a timing record -1 hides and 0 leaves it alone; in "cg-show" it is the other way round.
        const int32_t asked = PropsGetIntByName(params_, kCgShow, -1);
        // Without the attribute, asked is -1 and the record gets 0; an asked 0 becomes -1, and 1
        // stays 1.
        const CG_TIMING times{in, ramp, show, ramp, asked == -1 ? 0 : asked == 0 ? -1 : asked};
        timing_.CgItemTimingSet(name, isComposition ? kCgComposition : kCgElement, value, &times);
    }

    // Only the first change fades.
    void SetContent(const BStr& name) {
        const std::string value = Text("param").value_or(""), text = Text("text").value_or("");
        const int32_t rampMs = ToCgMilliseconds(Seconds(kCgTimeRamp));
        if (!value.empty()) engine_.CgItemSet(name, nullptr, BStr(value), nullptr, rampMs);
        // With a ramp of 0.5 s, text alone fades over 500 ms; after a value it gets 0.
        if (!text.empty()) engine_.CgItemSet(name, BStr("text"), BStr(text), nullptr, value.empty() ? rampMs : 0);
    }

    void StartTimeline(const BStr& name) {
        if (const std::string path = Text("timeline-path").value_or(""); !path.empty()) {
            const XMLNodePtr options = XMLParse::CreateNode("param");
            MergeAttributes(params_, options, eZUT_Update);
            // Set after the merge, so that these win over the same names in the command.
            options->SetAttributeT("load-items", false);
            options->SetAttributeT("load-compositions", false);
            options->SetAttributeT("load-schedule", true);
            Load(path, options);
        }
        timing_.CgTimelineStart(name, -Seconds(kCgTimeIn), Seconds("cg-time-cycle"), Flag("stop-other"));
    }

    ICgEngine& engine_;
    ICgEngineTiming& timing_;
    const std::string_view basePath_;
    const XMLNodePtr& params_;
};

}    // namespace

ComPtr<ICgEngine> FindCgEngine(IUnknown* object) {
    ComPtr<ICgEngine> engine;
    if (auto plugins = QueryFor<IZPlugins_I>(object)) plugins->PluginsQueryInterface_I(IID_ICgEngine, engine.PutVoid());
    return engine;
}

HRESULT TellCgEngine(IUnknown* object, const ComPtr<ICgEngine>& engine, std::function<void(ICgEngine&)> tell) {
    const auto plugins = QueryFor<IZPlugins_I>(object);
    if (!plugins || !engine) return S_FALSE;
    // The callable owns a reference to the engine and the function, so both last as long as it
    // does.
    return plugins->PluginsCallInTurn_I(engine.Get(), [engine, tell = std::move(tell)] { tell(*engine.Get()); });
}

// Stays below zero even without a ramp, as the sign marks hiding: 0.5 gives -0.5, 0 gives -0.0001.
double ToCgRampOff(double seconds) { return std::min(-seconds, -0.0001); }

int32_t ToCgMilliseconds(double seconds) {
    // Clamped while still 64 bits wide: 3,000,000 s would be 3,000,000,000 ms and becomes
    // INT32_MAX.
    return static_cast<int32_t>(std::clamp<int64_t>(RoundToInt64(seconds * 1000), INT32_MIN, INT32_MAX));
}

HRESULT CgCommandExecute(ICgEngine* engine, std::string_view basePath, const XMLNodePtr& params) {
    const ComPtr<ICgEngineTiming> timing = QueryFor<ICgEngineTiming>(engine);
    if (!timing) return E_ACCESSDENIED;
    CgCommand(*engine, *timing.Get(), basePath, params).Execute();
    // Tells that the command was passed on; the engine's own results aren't reported.
    return S_OK;
}

}    // namespace nolvaret
