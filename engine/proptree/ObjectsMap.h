// Objects of any kind under names: what a property node or a playlist item carries beside its properties.
#pragma once
#include <any>
#include <string_view>
#include <utility>

#include "platform/system/Lock.h"
#include "proptree/NameList.h"

namespace nolvaret {

// Any thread may call. T is a counted pointer; the pointers that leave the map are released with its lock free.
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
    bool Set(std::string_view name, T value) {
        std::any next = std::move(value);
        Hold hold(lock_);
        int at = values_.Find(name);
        if (at < 0) {
            values_.Insert(name, std::move(next));
            return true;
        }
        const T* old = std::any_cast<T>(&values_[at].value);
        if (old && *old == *std::any_cast<T>(&next)) return false;
        values_[at].value.swap(next);
        return true;
    }

    bool Remove(std::string_view name);
    void Clear();

private:
    mutable Lock lock_;
    NameList<std::any> values_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
