// How clients and documents name the files that an item needs.
#pragma once
#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// With the present folder, which the program may leave before the file is opened. URLs, colours and documents that are
// given as a text stay.
std::string WholePath(const std::string& path);

// As the document is to name it: relative to that, if its own path is given. It is read wherever it then is, so a file
// in it can't be one "of the present folder". The disk isn't asked: it may not answer, and a step of a list may wait.
std::string PathForDocument(const std::string& document, const std::string& path);
// The same for a path that is whole. A film without extension may be called "red", which alone would be the colour.
std::string RelativePathForDocument(const std::string& document, const std::string& path);
// Which file that is. Colours and colour bars are none.
std::string PathFromDocument(const std::string& document, const std::string& path);

// The same for a text that may as well name no file, as that of a title. A whole path with an extension becomes
// "./logo.png", and comes back whole; other texts stay.
std::string TextForDocument(const std::string& document, const std::string& text);
std::string TextFromDocument(const std::string& document, const std::string& text);

using PathChange = std::string(const std::string& document, const std::string& path);
// Of the files that belong to a film: its options that name one.
void ChangeCompanionPaths(const XMLParse::XMLNodePtr& film, const std::string& document, PathChange change);

}    // namespace nolvaret
