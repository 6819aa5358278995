/*
 * Changes attributes as counters and reads them as numbers or listed words. Both counters go
 * through Increment, which finds the node and leaves the reading and writing to ChangeAttribute,
 * so the sum is formed inside that one call. The readers fetch the text once and then interpret
 * it.
 */
#include "proptree/TypedAccess.h"

#include "foundation/ValueText.h"

namespace nolvaret {

using XMLParse::FromBits;
using XMLParse::PathSegment;
using XMLParse::ToBits;
using XMLParse::XMLNodePtr;

namespace {

template <class T, class Add>
T Increment(const XMLNodePtr& root, std::string_view path, T delta, bool create, Add add) {
    PathSegment last;
    XMLNodePtr node = XMLParse::FindNode(root, path, &last);
    if (!node) return create ? delta : T(-1);
    // Stays -1 when ChangeAttribute doesn't call the function below, as for a missing counter that
    // may not be made.
    T sum = T(-1);
    node->ChangeAttribute(last.name, XMLParse::kTypeOf<T>, create, [&](uint64_t bits) {
        sum = add(FromBits<T>(bits));
        return ToBits(sum);
    });
    return sum;
}

}    // namespace

int32_t IncrementNodeAttribute(const XMLNodePtr& root, std::string_view path, int32_t delta, bool create,
                               int32_t modulus) {
    return Increment(root, path, delta, create, [&](int32_t count) {
        // Added as unsigned, because signed overflow is undefined: 2147483647 + 1 wraps to
        // -2147483648. With modulus 10, 9 + 1 gives 0.
        auto sum = static_cast<int32_t>(static_cast<uint32_t>(count) + static_cast<uint32_t>(delta));
        return modulus > 0 ? sum % modulus : sum;
    });
}

double IncrementNodeAttribute(const XMLNodePtr& root, std::string_view path, double delta, bool create) {
    return Increment(root, path, delta, create, [&](double sum) { return sum + delta; });
}

int32_t PropsGetIntByName(const XMLNodePtr& root, std::string_view path, int32_t fallback, bool* found) {
    bool there = false;
    std::string text = GetNodeAttribute(root, path, {}, &there);
    if (found) *found = there;
    return there ? ParseIntOrBool(text, -1) : fallback;
}

// Both a missing attribute and an unlisted word give -1; `found` tells them apart.
int GetOptionIndex(const XMLNodePtr& root, std::string_view path, Names words, bool* found) {
    bool there = false;
    std::string text = GetNodeAttribute(root, path, {}, &there);
    if (found) *found = there;
    return there ? words.Find(text) : -1;
}

}    // namespace nolvaret
