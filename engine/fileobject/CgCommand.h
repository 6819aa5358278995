// The character generator of a player object, and the command "cg" that drives it.
#pragma once
#include <nolvaret/CharacterGenerator.h>
#include <nolvaret/ComPtr.h>

#include <cstdint>
#include <functional>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// The first plug-in of the object that is a character generator; empty when it has none.
ComPtr<ICgEngine> FindCgEngine(IUnknown* object);
// Tells it something, behind what it was told before. One that hangs hears it later: `tell` owns all that it touches.
HRESULT TellCgEngine(IUnknown* object, const ComPtr<ICgEngine>& engine, std::function<void(ICgEngine&)> tell);

// What a name in ICgEngineTiming stands for. A block counts as an element.
enum CgKind : int32_t { kCgComposition = 0, kCgElement = 1 };

// Timing keys, the same in the command and in an item's titles. Seconds.
inline constexpr std::string_view kCgTimeIn = "cg-time-in", kCgTimeShow = "cg-time-show", kCgTimeRamp = "cg-time-ramp";
inline constexpr std::string_view kCgShow = "cg-show";

int32_t ToCgMilliseconds(double seconds);
double ToCgRampOff(double seconds);    // takes a composition off: 0 would play it

// Loads a project, then displays an element, sets its content or starts a timeline, as the attributes of `params` say;
// it may change them. Relative paths are those beside the file `basePath`.
// E_ACCESSDENIED without an engine that has ICgEngineTiming; else S_OK, whatever the engine answers.
HRESULT CgCommandExecute(ICgEngine* engine, std::string_view basePath, const XMLParse::XMLNodePtr& params);

}    // namespace nolvaret
