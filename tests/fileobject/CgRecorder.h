// A character generator that notes what it is told.
#pragma once
#include <nolvaret/CharacterGenerator.h>
#include <nolvaret/ClientObjects.h>

#include <functional>
#include <mutex>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "framework/PluginList.h"
#include "tests/framework/Gate.h"

namespace nolvaret {

// Tests allow for a slow machine; those of this limit put it back.
inline const std::chrono::milliseconds kLongestTurn = PluginList::longestTurn.exchange(std::chrono::seconds(120));

using Calls = std::vector<std::string>;    // "Hide(Lower, 0, 500)"

// Each command that is noted goes through Note, which turns it into one line of text, so a test
// can compare whole lists of calls. The public fields script the answers, and Take hands over what
// has come so far.
class CgRecorder final : public Plugin, public ICgEngine, public ICgEngineTiming {
public:
    CgRecorder() : Plugin(Events) {}
    static ComPtr<CgRecorder> Make() { return ComPtr<CgRecorder>::Attach(new CgRecorder); }
    // Three bases lead to IUnknown, so the cast has to name one of them.
    IUnknown* AsPlugin() { return static_cast<Plugin*>(this); }

    Calls Take() {
        // Calls may come from another thread than the one that asks for them.
        std::lock_guard hold(lock_);
        return std::exchange(calls_, {});
    }

    // Before its first call.
    std::set<std::string> onScreen, unknown, compositions;
    // While hasTiming is false, QueryInterface passes the question on to Plugin, as for a
    // generator of a simpler kind.
    bool hasTiming = true, notesResets = false;
    std::string throwsAt, hangsAt;    // the names of calls
    Gate gate;                        // there it hangs
    std::function<void(const std::string& call)> onCall;

    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (id == IID_ICgEngine)
            *object = static_cast<ICgEngine*>(this);
        else if (id == IID_ICgEngineTiming && hasTiming)
            *object = static_cast<ICgEngineTiming*>(this);
        else
            return Plugin::QueryInterface(id, object);
        // The caller gets a reference of its own. The branch through Plugin returns earlier and
        // does not come here.
        AddRef();
        return S_OK;
    }
    // Both interfaces share the one count in Plugin.
    uint32_t AddRef() override { return Plugin::AddRef(); }
    uint32_t Release() override { return Plugin::Release(); }

    HRESULT CgItemInfoGet(const char16_t* item, int32_t, CG_ITEM_INFO* info) override {
        std::lock_guard hold(lock_);
        info->bOnScreen = onScreen.contains(ToUtf8(item));
        return S_OK;
    }
    HRESULT CgItemSet(const char16_t* item, const char16_t* type, const char16_t* content, void*,
                      int32_t rampMs) override {
        Note("Set", item, type, content, rampMs);
        // The call is noted even when the item is unknown, so a test sees the attempt as well as
        // what follows the failure.
        return unknown.contains(ToUtf8(item)) ? Z_E_NO_ENTRY : S_OK;
    }
    HRESULT CgItemHide(const char16_t* item, int32_t delayMs, int32_t rampMs) override {
        {
            // The block ends before Note, which takes the same lock; a std::mutex must not be
            // locked twice by one thread.
            std::lock_guard hold(lock_);
            onScreen.erase(ToUtf8(item));
        }
        return Note("Hide", item, delayMs, rampMs);
    }
    HRESULT CgItemShow(const char16_t* item, int32_t show, int32_t delayMs, int32_t rampMs) override {
        return Note("Show", item, show, delayMs, rampMs);
    }
    HRESULT CgCompositionPlay(const char16_t* name, const char16_t* values, double rampIn, double show,
                              double rampOut) override {
        return Note("Play", name, values, rampIn, show, rampOut);
    }
    HRESULT CgCompositionCheck(const char16_t* name, int32_t*) override {
        // Questions are answered but not noted, so they don't show up among the expected calls.
        return compositions.contains(ToUtf8(name)) ? S_OK : S_FALSE;
    }
    HRESULT CgLoad(const char16_t* path, int32_t clear, const char16_t* params) override {
        return Note("Load", path, clear, params);
    }
    HRESULT CgFileTimeSet(double position, int32_t) override { return Note("FileTime", position); }
    HRESULT CgTimelineStart(const char16_t* timeline, double offset, double cycle, int32_t stopOthers) override {
        return Note("Timeline", timeline, offset, cycle, stopOthers);
    }
    HRESULT CgItemTimingSet(const char16_t* name, int32_t kind, const char16_t* value, const CG_TIMING* t) override {
        // Only the five values that the tests compare are written, in this order: in, ramp in,
        // show, ramp out, mode.
        return Note("Timing", name, kind, value, t->dblTimeIn, t->dblRampIn, t->dblShowTime, t->dblRampOut, t->nMode);
    }
    HRESULT CgItemTimingReset(const char16_t* name, int32_t kind, int32_t) override {
        // Resets stay out of the list unless a test asks for them.
        return notesResets ? Note("Reset", name, kind) : S_OK;
    }

private:
    static std::string Shown(const char16_t* text) { return text ? ToUtf8(text) : "null"; }
    // Adding 0.0 turns -0.0 into 0.0 and changes no other number. Integers come here too, so 500
    // is written as "500".
    static double Shown(double number) { return number + 0.0; }    // no "-0"

    // The first argument stands apart so that a comma goes only before those that follow.
    template <class First, class... More>
    HRESULT Note(const char* call, First first, More... more) {
        // A call that throws leaves no entry, and one that hangs gets its entry only after the
        // gate has let it pass.
        if (throwsAt == call) throw std::runtime_error(call);
        if (hangsAt == call) gate.Pass();
        // Runs without the lock, so it may call Take. The call itself is not in the list yet at
        // that point.
        if (onCall) onCall(call);
        std::ostringstream text;
        text << call << '(' << Shown(first);
        ((text << ", " << Shown(more)), ...);
        // The text is built beforehand, so the lock is held just for adding it.
        std::lock_guard hold(lock_);
        calls_.push_back(text.str() + ')');
        return S_OK;
    }

    std::mutex lock_;
    Calls calls_;
};

}    // namespace nolvaret
