// Texts, data and objects by name: what a frame carries besides picture and sound, and the process-wide store.
#pragma once
#include <nolvaret/Com.h>
#include <nolvaret/ComPtr.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "family/frames/Pool.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. An absent name, or an index past the end, gives Z_E_NOT_FOUND. Names that go out may be null.
class Attachments {
public:
    struct Data {
        int32_t size = -1;    // 0: `value` itself is meant, above: it is the address of so many bytes
        int64_t value = 0;
    };
    struct Counts {
        int32_t data, objects, texts;
    };

    // Copies the bytes. Size -1 removes.
    HRESULT DataSet(std::u16string_view name, Data data);
    // The bytes stay where they are as long as this store, also when the name gets new ones.
    HRESULT DataGet(std::u16string_view name, Data* data) const;
    HRESULT DataGetAt(int index, std::u16string* name, Data* data) const;
    HRESULT TagGetAt(int index, std::u16string* name, Data* data) const;    // among the tags that have bytes

    HRESULT ObjectSet(std::u16string_view name, IUnknown* object);    // null removes
    HRESULT ObjectGet(std::u16string_view name, ComPtr<IUnknown>* object) const;
    HRESULT ObjectGetAt(int index, std::u16string* name, ComPtr<IUnknown>* object) const;

    HRESULT TextSet(std::u16string_view name, const char16_t* text);    // null removes
    HRESULT TextGet(std::u16string_view name, std::u16string* text) const;
    HRESULT TextGetAt(int index, std::u16string* name, std::u16string* text) const;

    // What a clone takes along, into a store that is still empty. Data under a four-character name, a tag, always
    // comes.
    void TakeFrom(const Attachments& from, bool textsAndData, bool objects);
    // Adds what this store lacks and overwrites nothing.
    void TakeMissing(const Attachments& from, bool onlyTags = false);
    void RemoveAll();

    Counts Count() const;

private:
    enum Kind { kData, kObject, kText };

    // Never changed once it is in a store, so that clones share it.
    struct Item {
        using String = std::basic_string<char16_t, std::char_traits<char16_t>, PoolAllocator<char16_t>>;
        Item(Kind kind, std::u16string_view name) : kind(kind), name(name) {}
        bool IsTag() const { return kind == kData && name.size() == 4; }
        Data Lend() const;

        const Kind kind;
        const String name;
        Data data;
        std::vector<uint8_t, PoolAllocator<uint8_t>> bytes;
        ComPtr<IUnknown> object;
        String text;
        mutable std::atomic<bool> lent{false};    // a caller was given the address of the bytes
    };
    using ItemRef = std::shared_ptr<const Item>;
    using Items = std::vector<ItemRef, PoolAllocator<ItemRef>>;

    static std::shared_ptr<Item> MakeItem(Kind kind, std::u16string_view name);
    static ItemRef Find(const Items& items, Kind kind, std::u16string_view name);
    template <class Wanted>
    static ItemRef FindAt(const Items& items, int index, Wanted wanted);
    HRESULT Replace(Kind kind, std::u16string_view name, ItemRef item);

    mutable Lock lock_;
    Items items_ GUARDED_BY(lock_);
    Items lent_ GUARDED_BY(lock_);    // replaced, but their bytes may still be read
};

}    // namespace nolvaret
