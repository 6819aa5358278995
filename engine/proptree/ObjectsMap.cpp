/*
 * Adds and removes entries, with look-up and change under one hold of the lock, so that of two
 * threads adding the same name just one succeeds.
 */
#include "proptree/ObjectsMap.h"

namespace nolvaret {

bool ObjectsMap::Add(std::string_view name, std::any object) {
    Hold hold(lock_);
    if (values_.Find(name) >= 0) return false;
    values_.Insert(name, std::move(object));
    return true;
}

std::any ObjectsMap::Remove(std::string_view name) {
    Hold hold(lock_);
    int at = values_.Find(name);
    return at < 0 ? std::any() : values_.Remove(at);
}

std::vector<std::any> ObjectsMap::RemoveAll() {
    Hold hold(lock_);
    return values_.RemoveIf([](auto&) { return true; });
}

}    // namespace nolvaret
