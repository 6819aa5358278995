/*
 * Everything here starts from one factory, made on first use and shared by the whole process.
 * Creating and cloning go to it and pass through HandOut, which turns the factory's general
 * interface into the one the caller wants. The local variants first ask which process an object
 * belongs to, and copy only what is foreign or what the caller insists on. Properties and side
 * data are reached by querying the object, and a null object mostly means the factory itself.
 */
#include "foundation/FrameRuntime.h"

#include <nolvaret/BStr.h>
#include <nolvaret/Ids.h>
#include <unistd.h>

#include <atomic>
#include <mutex>

#include "platform/com/ClassTable.h"

namespace nolvaret {
namespace {

// The process's only pointer to one interface, made on first use and never released.
template <class Interface, class Make>
Interface* Once(std::atomic<Interface*>& slot, std::mutex& lock, Make make) {
    // The path without the lock: acquire pairs with the release below, so a thread that sees the
    // pointer also sees the finished object.
    if (Interface* known = slot.load(std::memory_order_acquire)) return known;
    std::lock_guard hold(lock);
    // Looked at again under the lock, since another thread may have filled the slot meanwhile.
    // Detach hands the reference to the slot. When making fails, null is stored, which is the same
    // as untouched, so the next call tries again.
    if (!slot.load(std::memory_order_relaxed)) slot.store(make().Detach(), std::memory_order_release);
    return slot.load(std::memory_order_relaxed);
}

IUnknown* ObjectOrFactory(IUnknown* object) { return object ? object : GetZFFactory(); }

// A new frame or packet under the interface that the caller wants. A success without an object is none.
template <class Wanted, class Made>
HRESULT HandOut(HRESULT made, const ComPtr<Made>& object, Wanted** wanted) {
    // The caller's pointer gets a reference of its own by QueryInterface; the one in `object` goes
    // when its holder ends.
    if (FAILED(made)) return made;
    if (!object) return E_UNEXPECTED;
    return object->QueryInterface(IdOf<Wanted>(), reinterpret_cast<void**>(wanted));
}

// Tells by process id whether an object lives here. The id stays 0 when it can't be read, which
// matches no process of ours, so such an object is treated as foreign and gets copied.
bool IsObjectInProcess(IUnknown* object) {
    uint32_t process = 0;
    if (auto frame = QueryFor<IZFFrame>(object)) {
        frame->ZFGetProcessID(&process);
    } else if (auto buffer = QueryFor<IZFBuffer>(object)) {
        int64_t id = 0;
        uint32_t flags = 0;
        buffer->BufferSharedIdGet(&id, &process, &flags);
    } else if (QueryFor<IZFSideData>(object)) {
        process = static_cast<uint32_t>(SideDataGet(object, "_process_pid_").value);
    } else {
        // With none of the three interfaces there is nothing to copy. Counting as local, it goes
        // on to the caller's QueryInterface, which gives the fitting error.
        return true;
    }
    return process == static_cast<uint32_t>(getpid());
}

// Calls `use` with the object's properties, whichever of the two interfaces it has.
template <class Use>
HRESULT WithProps(IUnknown* object, Use use) {
    // A null object means the factory's properties here. Only if those can't be had does the next
    // line answer E_POINTER.
    if (auto props = QueryFor<IZFProps>(ObjectOrFactory(object))) return use(static_cast<IZProps&>(*props));
    if (!object) return E_POINTER;
    auto props = QueryFor<IZProps>(object);
    return props ? use(*props) : E_NOINTERFACE;
}

// Unlike WithProps, this has no factory to fall back on: CopyProps needs two real objects.
ComPtr<IZProps> PropsOf(IUnknown* object) {
    if (auto props = QueryFor<IZProps>(object)) return props;
    return QueryFor<IZFProps>(object);
}

int CopyNamedProps(IZProps& source, IZProps& target, std::span<const std::string_view> names) {
    int copied = 0;
    for (std::string_view name : names) {
        BStr key(name), value;
        // S_OK exactly: a property that is missing is neither written nor counted, and the target
        // keeps its own value.
        if (source.PropsGet(key, value.Put()) != S_OK) continue;
        target.PropsSet(key, value);
        ++copied;
    }
    return copied;
}

void CopyAllProps(IZProps& source, IZProps& target) {
    // Stays 0 if the count can't be read, and then nothing is copied.
    int32_t count = 0;
    source.PropsGetCount(nullptr, &count);
    for (int32_t i = 0; i < count; ++i) {
        BStr name, value;
        int32_t isNode = 0;
        if (source.PropsGetByIndex(nullptr, i, name.Put(), value.Put(), &isNode) == S_OK && !isNode)
            target.PropsSet(name, value);
    }
}

// Size 0 means that `value` is the number itself; above 0 it is the address of that many bytes.
HRESULT SetSideData(IUnknown* object, std::string_view name, int32_t size, int64_t value) {
    auto data = QueryFor<IZFSideData>(ObjectOrFactory(object));
    return data ? data->ZFDataSet(BStr(name), size, value) : E_NOINTERFACE;
}

std::mutex& OnceLock() {
    // Made with new and never deleted, so that calls from destructors at the end of the process
    // still find a living mutex.
    static std::mutex& lock = *new std::mutex;
    return lock;
}

}    // namespace

IZFFactory* GetZFFactory() {
    static std::atomic<IZFFactory*> factory{nullptr};
    return Once(factory, OnceLock(), [] { return CreateClass<IZFFactory>(CLSID_ZFFactory); });
}

IZFHelper_I* GetRuntimeHelper() {
    static std::atomic<IZFHelper_I*> helper{nullptr};
    // Fetched before Once, not inside its lambda: both use the same lock, which isn't recursive,
    // so a nested call would block itself.
    IZFFactory* factory = GetZFFactory();
    return Once(helper, OnceLock(), [factory] { return QueryFor<IZFHelper_I>(factory); });
}

HRESULT FactoryCreateFrameFromMem(const Z_AV_PROPS& props, const void* video, int32_t audioSamples, const void* audio,
                                  IZFFrame_I** frame, const char16_t* params) {
    IZFFactory* factory = GetZFFactory();
    if (!factory) return E_UNEXPECTED;
    ComPtr<IZFFrame> made;
    HRESULT hr = factory->ZFFrameCreateFromMem(&props, video, audioSamples, audio, made.Put(), params);
    return HandOut(hr, made, frame);
}

HRESULT CreatePlainFrame(int32_t videoSize, IZFFrame_I** frame) {
    IZFFactory* factory = GetZFFactory();
    if (!factory) return CO_E_CLASS_CREATE_FAILED;
    ComPtr<IZFFrame> made;
    HRESULT hr = factory->ZFFrameCreatePlain(videoSize, made.Put());
    return HandOut(hr, made, frame);
}

HRESULT FactoryAllocPacket(const Z_STREAM_INFO& stream, const Z_PACKET_INFO& packet, IZFPacket** result) {
    auto allocator = QueryFor<IZFBuffersAllocator>(GetZFFactory());
    if (!allocator) return E_NOINTERFACE;
    return allocator->ZFBufferAllocPacket(&stream, &packet, result);
}

// Hands on the factory's own interface. The overload below builds on it and asks the clone for
// IZFFrame_I.
HRESULT CloneFrame(IUnknown* frame, IZFFrame** clone, uint32_t kind, eZFCC format) {
    if (!frame) return E_INVALIDARG;
    IZFFactory* factory = GetZFFactory();
    return factory ? factory->ZFFrameClone(frame, clone, kind, format) : CO_E_CLASS_CREATE_FAILED;
}

HRESULT CloneFrame(IUnknown* frame, IZFFrame_I** clone, uint32_t kind, eZFCC format) {
    ComPtr<IZFFrame> made;
    HRESULT hr = CloneFrame(frame, made.Put(), kind, format);
    return HandOut(hr, made, clone);
}

// An object of this process comes back with one more reference, so the caller releases it in the
// same way as a copy. It is then the shared object itself, and changes show to its other holders;
// alwaysClone avoids that.
HRESULT MakeFrameLocal(IUnknown* object, IZFFrame** frame, bool alwaysClone) {
    if (!object) return E_INVALIDARG;
    if (!alwaysClone && IsObjectInProcess(object))
        return object->QueryInterface(IID_IZFFrame, reinterpret_cast<void**>(frame));
    // Tested before the factory is asked, so that a buffer gets E_NOINTERFACE.
    if (!QueryFor<IZFFrame>(object)) return E_NOINTERFACE;
    IZFFactory* factory = GetZFFactory();
    return factory ? factory->ZFFrameMakeLocal(object, frame, alwaysClone) : E_UNEXPECTED;
}

HRESULT MakeBufferLocal(IUnknown* object, IZFBuffer** buffer, bool alwaysClone) {
    if (!object) return E_INVALIDARG;
    if (!alwaysClone && IsObjectInProcess(object))
        return object->QueryInterface(IID_IZFBuffer, reinterpret_cast<void**>(buffer));
    auto remote = QueryFor<IZFBuffer>(object);
    if (!remote) return E_NOINTERFACE;
    auto allocator = QueryFor<IZFBuffersAllocator>(GetZFFactory());
    if (!allocator) return E_UNEXPECTED;
    // Side data goes along in both cases; eZFTF_CopyLocal is added only where a copy is wanted
    // even of an object that is local already.
    const uint32_t flags = alwaysClone ? eZFTF_SideDataCopy | eZFTF_CopyLocal : eZFTF_SideDataCopy;
    return allocator->ZFBufferTransferIPC(remote.Get(), buffer, flags);
}

HRESULT MakeLocalFrameObject(IUnknown* object, IZFFrame_I** frame, bool alwaysClone) {
    ComPtr<IZFFrame> local;
    // Any failure as a frame leads to the attempt as a buffer, so the error that the caller sees
    // in the end is the buffer's. A buffer that was made local must still answer to IZFFrame_I in
    // HandOut.
    if (HRESULT hr = MakeFrameLocal(object, local.Put(), alwaysClone); SUCCEEDED(hr)) return HandOut(hr, local, frame);
    ComPtr<IZFBuffer> buffer;
    const HRESULT hr = MakeBufferLocal(object, buffer.Put(), alwaysClone);
    return HandOut(hr, buffer, frame);
}

HRESULT PropsGetAny(IUnknown* object, std::string_view name, std::string* value) {
    BStr text;
    // The text is written on failure too, so what the caller had in `value` before is lost; the
    // result tells whether it counts.
    HRESULT hr = WithProps(object, [&](IZProps& props) { return props.PropsGet(BStr(name), text.Put()); });
    *value = text.Utf8();
    return hr;
}

HRESULT PropsSetAny(IUnknown* object, std::string_view name, std::string_view value) {
    return WithProps(object, [&](IZProps& props) { return props.PropsSet(BStr(name), BStr(value)); });
}

int CopyProps(IUnknown* source, IUnknown* target, std::span<const std::string_view> names) {
    ComPtr<IZProps> from = PropsOf(source), to = PropsOf(target);
    if (!from || !to) return 0;
    // An empty list of names means everything, not nothing. That way gives no count, hence the 0
    // below, which is also the answer when either object has no properties.
    if (!names.empty()) return CopyNamedProps(*from, *to, names);
    CopyAllProps(*from, *to);
    return 0;
}

SideData SideDataGet(IUnknown* object, std::string_view name) {
    SideData found;
    // Without side data the defaults stay: size -1, which reads as false, and value 0.
    if (auto data = QueryFor<IZFSideData>(ObjectOrFactory(object)))
        data->ZFDataGet(BStr(name), &found.size, &found.value);
    return found;
}

HRESULT SideDataSet(IUnknown* object, std::string_view name, int64_t value) {
    return SetSideData(object, name, 0, value);
}

// The size has to be above 0: with 0 the address itself would be stored as a plain value, and -1
// stands for no item.
HRESULT SideDataSet(IUnknown* object, std::string_view name, const void* data, int32_t size) {
    return SetSideData(object, name, size, reinterpret_cast<int64_t>(data));
}

HRESULT SideObjSet(IUnknown* object, std::string_view name, IUnknown* attached) {
    auto data = QueryFor<IZFSideData>(ObjectOrFactory(object));
    return data ? data->ZFObjSet(BStr(name), attached) : E_NOINTERFACE;
}

}    // namespace nolvaret
