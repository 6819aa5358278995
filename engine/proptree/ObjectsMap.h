// Objects of any kind under names: what a property node or a playlist item carries beside its properties.
#pragma once
#include <any>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/system/Lock.h"
#include "proptree/NameList.h"

namespace nolvaret {

// Any thread may call. T is a counted pointer. What leaves the map is given to the caller, so that it ends with the
// map's lock free.
class ObjectsMap {
public:
    // Empty when there is none of that name, or one of another type.
    template <class T>
    T Get(std::string_view name) const {
        Hold hold(lock_);
        int at = values_.Find(name);
        const T* value = at < 0 ? nullptr : std::any_cast<T>(&values_[at].value);
        return value ? *value : T();
    }

    // False when that very object is there already.
    template <class T>
    bool Set(std::string_view name, T object, std::any* replaced = nullptr) {
        std::any value = object;
        Hold hold(lock_);
        int at = values_.Find(name);
        if (at < 0) {
            values_.Insert(name, std::move(value));
            return true;
        }
        const T* old = std::any_cast<T>(&values_[at].value);
        if (old && *old == object) return false;
        values_[at].value.swap(value);
        hold.unlock();
        if (replaced) *replaced = std::move(value);
        return true;
    }

    // False when there is one of that name.
    bool Add(std::string_view name, std::any object);

    std::any Remove(std::string_view name);    // without a value when there is none
    std::vector<std::any> RemoveAll();

private:
    mutable Lock lock_;
    NameList<std::any> values_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
