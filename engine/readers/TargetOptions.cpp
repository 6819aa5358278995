/*
 * Looks a target up by exact comparison with the "path" of "next"; any other target gets the node
 * "file".
 */
#include "readers/TargetOptions.h"

namespace nolvaret {

XMLParse::XMLNodePtr FindTargetOptions(const XMLParse::XMLNodePtr& root, std::string_view target) {
    XMLParse::XMLNodePtr file = GetNode(root, "file");
    if (!file) return file;
    XMLParse::XMLNodePtr next = file->PropsNodeGetOrCreate("next", false);
    return next && GetNodeAttribute(next, "path", "") == target ? next : file;
}

}    // namespace nolvaret
