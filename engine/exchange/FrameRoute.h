// The senders that a frame has passed on its way through lists that play each other, also in other programs.
#pragma once
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// The frame goes to a player as the output of this sender, whose identity is only compared. Its clones know that too,
// wherever they go.
void AddToRoute(IZFrame& frame, const IUnknown* sender);

// Whether the frame has been the output of this player, or of one that plays it. Lists that play each other by name
// would send it round for ever.
bool HasPassed(IZFrame& frame, IUnknown* player);

}    // namespace nolvaret
