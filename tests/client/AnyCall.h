// Calls any method of a client's interfaces, with arguments that it makes by their types.
#pragma once
#include <nolvaret/nolvaret.h>

#include <cstddef>
#include <deque>
#include <functional>
#include <random>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

namespace nolvaret {

// What a call may be given, and what the last one has given out.
class Arguments {
public:
    // None of these four lists may be empty when a call draws from it, as the draw takes a
    // remainder by its size.
    std::vector<ComPtr<IUnknown>> objects;
    std::vector<std::u16string> words{u""};
    std::vector<double> numbers{0};    // a call's first takes the first, and so on
    std::vector<int64_t> indexes{0};
    bool omits = false;    // some pointers are null

    explicit Arguments(uint64_t seed) : random_(seed) {}
    ~Arguments() { Clear(); }

    // The compiler reads the parameter types off the method pointer, and Make produces a value for
    // each. What the call gives out stays until the next Call clears it.
    template <class Interface, class... Types>
    HRESULT Call(IUnknown* object, HRESULT (Interface::*method)(Types...)) {
        Clear();
        const ComPtr<Interface> asked = QueryFor<Interface>(object);
        if (!asked) return E_NOINTERFACE;
        // Braces fix the order from left to right, so the first double gets numbers[0]; the
        // arguments of a function call have no such order.
        const std::tuple<Types...> made{Make<Types>()...};
        return std::apply([&](auto... arguments) { return (asked.Get()->*method)(arguments...); }, made);
    }

    // Compares pointers, not texts: a null counts as written, and only an untouched placeholder
    // doesn't.
    bool HasWrittenTexts() const {
        for (const Text& text : texts_)
            if (text.place == text.before) return false;
        return true;
    }
    const std::deque<ComPtr<IUnknown>>& Given() const { return given_; }

    template <class List>
    auto& Any(List& list) {
        return list[random_() % list.size()];
    }

private:
    struct Text {
        BSTR before = SysAllocString(u"not written"), place = before;
    };

    template <class T>
    T Make() {
        using Target = std::remove_cv_t<std::remove_pointer_t<T>>;
        if constexpr (std::is_same_v<T, double>) {
            return numbers[numbersMade_++ % numbers.size()];
        } else if constexpr (std::is_same_v<T, int64_t>) {    // a wait of a second at most, or the client's own data
            // The remainder keeps a wait below a second in units of 100 ns: 25'000'000 becomes
            // 5'000'000. This branch has to come before the one for all integral types, which
            // would take int64_t as well.
            return Any(indexes) % 10'000'000;
        } else if constexpr (std::is_enum_v<T> || std::is_integral_v<T>) {
            return static_cast<T>(Any(indexes));
        } else if constexpr (!std::is_pointer_v<T> || std::is_function_v<Target>) {
            return T{};
        } else if constexpr (std::is_same_v<T, const char16_t*>) {
            const std::u16string& word = Any(words);
            return IsOmitted() ? nullptr : word.c_str();
        } else if constexpr (std::is_base_of_v<IUnknown, Target>) {
            // lent_ holds the object until the next Clear, since the ComPtr below lets go on
            // return and the bare pointer owns nothing.
            lent_.push_back(Any(objects));
            const ComPtr<Target> object = QueryFor<Target>(lent_.back().Get());
            return IsOmitted() ? nullptr : object.Get();
        } else if (IsOmitted()) {
            return nullptr;
        } else if constexpr (std::is_same_v<T, BSTR*>) {
            // A deque leaves its elements in place as it grows at the end, so addresses made for
            // earlier arguments stay good.
            return &texts_.emplace_back().place;
        } else if constexpr (std::is_pointer_v<Target>) {    // an object that comes out
            return reinterpret_cast<T>(given_.emplace_back().Put());
        } else {    // a number or a record, in or out
            // A record has 576 * 4 = 2304 bytes; a larger type stops the build instead of being
            // written past the end.
            static_assert(sizeof(Target) <= sizeof(Record));
            Record& record = records_.emplace_back();
            for (int32_t& field : record.fields) field = static_cast<int32_t>(Any(indexes));
            return reinterpret_cast<T>(&record);
        }
    }
    // Without omits nothing is drawn here, so the other draws keep their sequence.
    bool IsOmitted() { return omits && random_() % 4 == 0; }

    void Clear() {
        for (const Text& text : texts_) {
            SysFreeString(text.before);
            // A method overwrites the placeholder without freeing it, so both have to be freed,
            // but an unchanged pointer just once.
            if (text.place != text.before) SysFreeString(text.place);
        }
        texts_.clear();
        given_.clear();
        records_.clear();
        lent_.clear();
        numbersMade_ = 0;
    }

    struct Record {
        alignas(std::max_align_t) int32_t fields[576];
    };
    std::mt19937_64 random_;
    size_t numbersMade_ = 0;
    std::deque<Text> texts_;
    std::deque<ComPtr<IUnknown>> given_, lent_;
    std::deque<Record> records_;
};

struct Method {
    const char* name;
    size_t numbers, texts;    // how many it takes, and gives out
    std::function<HRESULT(Arguments&, IUnknown*)> call;
};

template <class Interface, class... Types>
Method Describe(const char* name, HRESULT (Interface::*method)(Types...)) {
    // Counts by type: a method that takes (double, BSTR*, double) has 2 numbers and 1 text.
    return {name, (size_t(std::is_same_v<Types, double>) + ... + 0), (size_t(std::is_same_v<Types, BSTR*>) + ... + 0),
            [method](Arguments& arguments, IUnknown* object) { return arguments.Call(object, method); }};
}

// All of Interfaces.h.
inline const std::vector<Method> kMethods{
#define METHOD(Interface, Name) Describe(#Interface "::" #Name, &Interface::Name),
#include "Methods.inc"
#undef METHOD
};

}    // namespace nolvaret
