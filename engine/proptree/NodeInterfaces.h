// What a node answers as a COM object. Each method checks its arguments and calls one operation of the tree.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

namespace nolvaret::XMLParse {

// CoXMLNode derives from the class below, so it can only be announced here, which is enough for
// the pointer that Self() returns.
class CoXMLNode;

// The interface part of a node: it has no data of its own and gets everything through Self(). In a
// path given to an attribute method the last segment is the attribute, so "a::b::c" means c of the
// node b below a. In the node methods the last segment is a node as well.
class IZNodeImpl : public IZNode {
public:
    HRESULT AttributesGetCount(int32_t* count) override;
    HRESULT AttributesGetByIndex(int32_t index, BSTR* name, BSTR* value) override;
    HRESULT AttributesRemove(const char16_t* path) override;
    HRESULT AttributesRemoveAll() override;
    HRESULT AttributesStringSet(const char16_t* path, const char16_t* value) override;
    HRESULT AttributesBoolSet(const char16_t* path, int32_t value) override;
    HRESULT AttributesIntSet(const char16_t* path, int32_t value) override;
    HRESULT AttributesDoubleSet(const char16_t* path, double value) override;
    // S_OK when the attribute is set, S_FALSE when it is not. Both out pointers may be null.
    HRESULT AttributesHave(const char16_t* path, int32_t* have, BSTR* valueOrDefault) override;
    HRESULT AttributesStringGet(const char16_t* path, BSTR* value) override;
    HRESULT AttributesIntGet(const char16_t* path, int32_t* value) override;
    HRESULT AttributesBoolGet(const char16_t* path, int32_t* value) override;
    HRESULT AttributesDoubleGet(const char16_t* path, double* value) override;
    HRESULT AttributesMultipleSet(const char16_t* list, eZUpdateType type) override;
    HRESULT AttributesSave(BSTR* list) override;
    HRESULT AttributesClone(IZAttributes** clone) override;
    HRESULT AttributesSet(IZAttributes* source, eZUpdateType type) override;
    HRESULT AttributesInfoGetCount(int32_t* count) override;
    HRESULT AttributesInfoGetByIndex(int32_t index, BSTR* name) override;
    HRESULT AttributesInfoGet(const char16_t* path, eZInfoType type, BSTR* info) override;
    HRESULT AttributesValuesInfoGet(const char16_t* path, const char16_t* value, const char16_t* type,
                                    BSTR* info) override;

    HRESULT NodeNameGet(BSTR* name) override;
    HRESULT NodeNameSet(const char16_t* name) override;
    HRESULT NodeValueGet(BSTR* value) override;
    HRESULT NodeValueSet(const char16_t* value) override;
    // The path leaves out `root` itself. If `root` is not an ancestor, it starts below the topmost
    // node.
    HRESULT NodePathGet(BSTR* path, IZNode* root) override;
    HRESULT NodeParentGet(IZNode** parent) override;
    HRESULT NodeDetach() override;
    HRESULT NodeGetCount(int32_t* count) override;
    HRESULT NodeGetByIndex(int32_t index, BSTR* name, IZNode** node) override;
    HRESULT NodeAdd(const char16_t* path, const char16_t* value, IZNode** node) override;
    // Even with `create` set this can fail, as a path that would go too deep is refused.
    HRESULT NodeGet(const char16_t* path, int32_t create, IZNode** node) override;
    HRESULT NodeRemove(const char16_t* path) override;
    HRESULT NodeRemoveAll(int32_t removeAttributes) override;
    // Replaces the content only after the whole text has been parsed.
    HRESULT NodeParse(const char16_t* xml, int32_t updateName) override;
    HRESULT NodeSave(BSTR* xml) override;
    HRESULT NodeClone(IZNode** clone) override;
    HRESULT NodeSet(IZNode* source, eZUpdateType type) override;
    HRESULT NodeInfoGet(const char16_t* infoType, BSTR* description) override;

private:
    // Defined in the .cpp, since the downcast needs the complete CoXMLNode.
    ComPtr<CoXMLNode> Self();
};

}    // namespace nolvaret::XMLParse
