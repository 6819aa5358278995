/*
 * Tries at each look until a picture is there, then reloads once two looks running find the same
 * new stamp.
 */
#include "fileobject/StubPicture.h"

#include <nolvaret/BStr.h>

#include <utility>

#include "foundation/FrameRuntime.h"

namespace nolvaret {

void StubPicture::Look() {
    const std::optional<FileStamp> last = std::exchange(found, StampFile(path));
    const bool isWhole = found && found == last;
    if (IsRead() && (!isWhole || found == read)) return;
    // Noted before reading, so a failed reload isn't repeated until the stamp changes.
    read = found;
    ComPtr<IZFFrame> fresh;
    if (IZFFactory* factory = GetZFFactory()) factory->ZFFrameCreateFromFile(BStr(path), fresh.Put(), nullptr);
    if (fresh) picture = fresh;
}

}    // namespace nolvaret
