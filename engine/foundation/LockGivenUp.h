// The result of a call that did nothing, because its wait for a lock would have been a deadlock.
#pragma once
#include <nolvaret/Results.h>

namespace nolvaret {

inline constexpr HRESULT Z_E_LOCK_GIVEN_UP = Z_E_INDEX;    // the name by which clients know the value

}    // namespace nolvaret
