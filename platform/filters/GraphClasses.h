// The classes of this folder.
#pragma once

namespace nolvaret {

// Enters manager, device list, file source and the two renderers into the class table, the renderers also into the
// device list.
void RegisterGraphClasses();

}    // namespace nolvaret
