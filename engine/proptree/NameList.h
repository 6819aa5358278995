// Named values in the order in which they were added, found by name in constant time. A to Z count as a to z; every
// other character counts as it is. No lock in it.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/TextTools.h"

namespace nolvaret {

size_t HashName(std::string_view name);    // A to Z as a to z

// A name that is kept once, however many lists have it: each object has a hundred options of the same names. Any thread
// may make, copy and end one.
class SharedName {
public:
    explicit SharedName(std::string_view name);
    ~SharedName() {
        if (known_) Leave(known_);
    }
    SharedName(const SharedName& other) : known_(other.known_) { known_->uses.fetch_add(1); }
    SharedName(SharedName&& other) noexcept : known_(std::exchange(other.known_, nullptr)) {}
    SharedName& operator=(SharedName other) noexcept {
        std::swap(known_, other.known_);
        return *this;
    }

    operator std::string_view() const { return known_->text; }
    uint32_t Hash() const { return known_->hash; }

private:
    struct Known {
        const std::string text;
        const uint32_t hash;
        std::atomic<uint32_t> uses{1};
    };
    struct Table;
    static void Leave(Known* known);

    Known* known_;    // null once it was moved
};

// Names handed to a call: {"a", "b"}, or a table of std::string_view. Lent for that call, so never a member or a
// variable. No names and no list are the same.
struct Names : std::span<const std::string_view> {
    using span::span;
    Names(std::initializer_list<std::string_view> names) : span(names.begin(), names.size()) {}

    int Find(std::string_view name) const;    // A to Z as a to z; -1 when it isn't there
    bool Has(std::string_view exactly) const;
};

template <class T>
class NameList {
public:
    struct Entry {
        SharedName name;
        [[no_unique_address]] T value;
        int32_t next = -1;    // the next one in its bucket
    };

    int Count() const { return static_cast<int>(entries_.size()); }
    Entry& operator[](int position) { return entries_[position]; }
    const Entry& operator[](int position) const { return entries_[position]; }
    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    // The position of the n-th entry of that name, or -1.
    int Find(std::string_view name, int n = 0) const {
        if (entries_.empty() || n < 0) return -1;
        const auto hash = uint32_t(HashName(name));
        const bool isIndexed = !buckets_.empty();
        int32_t at = isIndexed ? buckets_[hash % buckets_.size()].first : 0;
        for (; at >= 0 && at < Count(); at = isIndexed ? entries_[at].next : at + 1)
            if (entries_[at].name.Hash() == hash && EqualNoCase(entries_[at].name, name) && n-- == 0) return at;
        return -1;
    }

    // Before the entry at `position`; at the end when there is none.
    T& Insert(std::string_view name, T value, int position = -1) {
        // Each object has a hundred options and more, so there is little room to spare.
        if (entries_.size() == entries_.capacity()) entries_.reserve(entries_.size() + entries_.size() / 8 + 1);
        Entry entry{SharedName(name), std::move(value)};
        if (position < 0 || position >= Count()) {
            entries_.push_back(std::move(entry));
            if (entries_.size() > std::max(kFew, 2 * buckets_.size())) {
                Index();
            } else if (!buckets_.empty()) {
                Enter(Count() - 1);
            }
            return entries_.back().value;
        }
        entries_.insert(entries_.begin() + position, std::move(entry));
        Index();
        return entries_[position].value;
    }

    void Rename(int position, std::string_view name) {
        entries_[position].name = SharedName(name);
        Index();
    }

    T Remove(int position) {
        T value = std::move(entries_[position].value);
        entries_.erase(entries_.begin() + position);
        ShrinkAndIndex();
        return value;
    }

    // Takes out all entries for which `leaves` is true.
    template <class Test>
    std::vector<T> RemoveIf(Test leaves) {
        std::vector<T> gone;
        for (Entry& entry : entries_) {
            if (leaves(entry)) {
                // Or memory could run out halfway.
                if (gone.empty()) gone.reserve(entries_.size() - (&entry - entries_.data()));
                gone.push_back(std::move(entry.value));
            } else if (!gone.empty()) {
                *(&entry - gone.size()) = std::move(entry);
            }
        }
        if (gone.empty()) return gone;
        entries_.erase(entries_.end() - gone.size(), entries_.end());
        ShrinkAndIndex();
        return gone;
    }

private:
    static constexpr size_t kFew = 8;    // entries that are looked through, and need no index
    struct Bucket {
        int32_t first = -1, last = -1;
    };

    void ShrinkAndIndex() {
        if (entries_.size() < entries_.capacity() / 4 * 3) entries_.shrink_to_fit();
        Index();
    }
    void Index() {
        size_t size = entries_.size() > kFew ? kFew : 0;
        while (2 * size < entries_.size() && size > 0) size *= 2;
        try {
            buckets_.assign(size, Bucket());
        } catch (const std::bad_alloc&) {
            buckets_.clear();    // then all entries are looked through
        }
        buckets_.shrink_to_fit();
        for (int i = 0; i < Count() && !buckets_.empty(); ++i) Enter(i);
    }
    void Enter(int position) {
        Bucket& bucket = buckets_[entries_[position].name.Hash() % buckets_.size()];
        (bucket.last < 0 ? bucket.first : entries_[bucket.last].next) = position;
        bucket.last = position;
        entries_[position].next = -1;
    }

    std::vector<Entry> entries_;
    std::vector<Bucket> buckets_;
};

}    // namespace nolvaret
