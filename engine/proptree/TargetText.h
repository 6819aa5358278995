// What a target names before its "://".
#pragma once
#include <string>
#include <string_view>

namespace nolvaret {

// Takes "UDP://host:1234" apart into the scheme, in lower case, and the rest. False when the text has none, as
// "D:/clip", or another one than `expected`; scheme and rest are given for another one too.
bool SplitAndMatchKey(std::string_view text, std::string_view expected = {}, std::string* scheme = nullptr,
                      std::string* rest = nullptr);

}    // namespace nolvaret
