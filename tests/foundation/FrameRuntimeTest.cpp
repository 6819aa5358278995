/*
 * The helpers for properties, side data and frames are tested here against a small object that
 * keeps its entries in two maps. A test fills the maps directly or through a helper, calls the
 * helper under test with the object's identity, and then looks at the maps or the result. No frame
 * factory exists in this process, so the calls that need one are tested for their error codes
 * only.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <map>

#include "foundation/FrameRuntime.h"
#include "platform/com/Object.h"
#include "tests/foundation/EmptyProps.h"

namespace nolvaret {
namespace {

// An object with properties and side data.
class Store final : public ComObject<Store, EmptyProps, IZFSideData> {
public:
    using Exposes = Interfaces<IZProps, IZFSideData>;

    HRESULT PropsSet(const char16_t* name, const char16_t* value) override {
        props[ToUtf8(name)] = ToUtf8(value);
        return S_OK;
    }
    // An unknown name gives S_FALSE, which still counts as success for SUCCEEDED, and leaves the
    // value alone. On S_OK the string is detached, so the caller owns it and must free it.
    HRESULT PropsGet(const char16_t* name, BSTR* value) override {
        auto found = props.find(ToUtf8(name));
        if (found == props.end()) return S_FALSE;
        *value = BStr(found->second).Detach();
        return S_OK;
    }
    HRESULT PropsGetCount(const char16_t*, int32_t* count) override {
        *count = static_cast<int32_t>(props.size());
        return S_OK;
    }
    HRESULT PropsGetByIndex(const char16_t*, int32_t index, BSTR* name, BSTR* value, int32_t* isNode) override {
        // The index must be below the count from PropsGetCount, as std::next doesn't check it. The
        // order is that of the map, sorted by name.
        auto found = std::next(props.begin(), index);
        *name = BStr(found->first).Detach();
        *value = BStr(found->second).Detach();
        *isNode = found->second == "node";
        return S_OK;
    }

    HRESULT ZFDataGet(const char16_t* name, int32_t* size, int64_t* value) override {
        auto found = data.find(ToUtf8(name));
        if (found == data.end()) return Z_E_NOT_FOUND;
        *size = found->second.size;
        *value = found->second.value;
        return S_OK;
    }
    HRESULT ZFDataSet(const char16_t* name, int32_t size, int64_t value) override {
        // A negative size removes the entry, while a size of 0 stores a value without a buffer
        // size.
        if (size < 0) {
            data.erase(ToUtf8(name));
        } else {
            // The braces take the value first, the other way round than the arguments.
            data[ToUtf8(name)] = {value, size};
        }
        return S_OK;
    }
    HRESULT ZFDataGetByIndex(int32_t, BSTR*, int32_t*, int64_t*) override { return E_NOTIMPL; }
    HRESULT ZFObjGetByIndex(int32_t, BSTR*, IUnknown**, int32_t) override { return E_NOTIMPL; }
    HRESULT ZFObjGet(const char16_t*, IUnknown**, int32_t) override { return E_NOTIMPL; }
    HRESULT ZFObjSet(const char16_t*, IUnknown*) override { return E_NOTIMPL; }
    HRESULT ZFStrGetByIndex(int32_t, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT ZFStrGet(const char16_t*, BSTR*) override { return E_NOTIMPL; }
    HRESULT ZFStrSet(const char16_t*, const char16_t*) override { return E_NOTIMPL; }

    std::map<std::string, std::string> props;
    std::map<std::string, SideData> data;
};

TEST(FrameRuntime, CopiesProperties) {
    auto source = MakeObject<Store>(), target = MakeObject<Store>();
    source->props = {{"a", "1"}, {"c", "node"}};
    constexpr std::string_view kNames[] = {"a", "b"};
    // The source has no "b", so one name is copied and the target gets no empty entry for the
    // other.
    EXPECT_EQ(CopyProps(source->Identity(), target->Identity(), kNames), 1);
    EXPECT_EQ(target->props, (std::map<std::string, std::string>{{"a", "1"}}));
    target->props.clear();
    // Without a list of names the properties are walked by index. "c" is left out because Store
    // reports it as a node, and the result is 0 although "a" was copied.
    EXPECT_EQ(CopyProps(source->Identity(), target->Identity()), 0);
    EXPECT_EQ(target->props, (std::map<std::string, std::string>{{"a", "1"}}));
    EXPECT_EQ(CopyProps(source->Identity(), nullptr, kNames), 0);
}

TEST(FrameRuntime, ReadsSideData) {
    auto object = MakeObject<Store>();
    EXPECT_EQ(SideDataSet(object->Identity(), "x", 5), S_OK);
    EXPECT_EQ(SideDataGet(object->Identity(), "x").value, 5);
    EXPECT_EQ(SideDataGet(object->Identity(), "x").size, 0);
    // A missing entry converts to false and has the value 0, so the value alone can't tell it from
    // a stored 0.
    EXPECT_FALSE(SideDataGet(object->Identity(), "y"));
    EXPECT_EQ(SideDataGet(object->Identity(), "y").value, 0);
}

TEST(FrameRuntime, FailsAsToldWithoutAFactory) {
    ComPtr<IZFFrame_I> frame;
    std::string value;
    auto object = MakeObject<Store>();
    // The error codes below depend on this: once a factory is set in the process, the creating
    // calls would take another path.
    EXPECT_EQ(GetZFFactory(), nullptr);
    EXPECT_EQ(GetRuntimeHelper(), nullptr);
    EXPECT_EQ(CreatePlainFrame(16, frame.Put()), CO_E_CLASS_CREATE_FAILED);
    EXPECT_EQ(FactoryCreateFrameFromMem({}, nullptr, 0, nullptr, frame.Put()), E_UNEXPECTED);
    // A null source is refused before the factory is needed. With an object given, the call gets
    // as far as creating the frame and fails there.
    EXPECT_EQ(CloneFrame(nullptr, frame.Put(), eZFC_Full), E_INVALIDARG);
    EXPECT_EQ(CloneFrame(object->Identity(), frame.Put(), eZFC_Full), CO_E_CLASS_CREATE_FAILED);
    EXPECT_EQ(PropsGetAny(nullptr, "x", &value), E_POINTER);
    EXPECT_EQ(SideDataGet(nullptr, "x").size, -1);
    EXPECT_EQ(SideDataSet(nullptr, "x", 1), E_NOINTERFACE);
}

}    // namespace
}    // namespace nolvaret
