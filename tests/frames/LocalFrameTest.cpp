// What a client may hand in as a frame, and what the players make of it.
#include <unistd.h>

#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

// A buffer that is no frame, as another runtime might bring it.
class Buffer final : public ComObject<Buffer, IZFBuffer> {
public:
    using Exposes = Interfaces<IZFBuffer>;
    explicit Buffer(pid_t process) : process_(process) {}

    // Answers just the question of the owner's process; the other two values are left untouched.
    HRESULT BufferSharedIdGet(int64_t*, uint32_t* process, uint32_t*) override {
        *process = static_cast<uint32_t>(process_);
        return S_OK;
    }

private:
    const pid_t process_;
};

TEST(LocalFrames, OursPassAsTheyAreAndBuffersOfOtherProcessesAreRefused) {
    // The calls below belong to the client's side and reach the factory by its class id, so it has
    // to be registered before them.
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}});
    const FramePtr frame = MakeFrame(Props(eZFCC_UYVY, 16, 8));
    // Both live in this process. The foreign one merely reports another id, which is enough to be
    // refused.
    const ComPtr<IZFBuffer> ours = MakeObject<Buffer>(getpid()), foreign = MakeObject<Buffer>(getpid() + 1);
    // Each object is tried as a buffer and as a frame. A frame isn't taken for a buffer, nor a
    // plain buffer for a frame, but a foreign owner or a copy of a buffer gives E_NOTIMPL both
    // ways.
    const struct {
        const char* name;
        IUnknown* object;
        bool alwaysClone;
        HRESULT asBuffer, asFrame;
    } cases[] = {{"nothing", nullptr, false, E_INVALIDARG, E_INVALIDARG},
                 {"frame", frame.Get(), false, E_NOINTERFACE, S_OK},
                 {"copy of a frame", frame.Get(), true, E_NOINTERFACE, S_OK},
                 {"buffer", ours.Get(), false, S_OK, E_NOINTERFACE},
                 {"copy of a buffer", ours.Get(), true, E_NOTIMPL, E_NOTIMPL},    // the factory's answer
                 {"foreign buffer", foreign.Get(), false, E_NOTIMPL, E_NOTIMPL}};
    for (const auto& c : cases) {
        ComPtr<IZFBuffer> buffer;
        EXPECT_EQ(MakeBufferLocal(c.object, buffer.Put(), c.alwaysClone), c.asBuffer) << c.name;
        // Success hands back the very object that came in, and a refusal leaves the pointer null.
        EXPECT_EQ(buffer.Get(), c.asBuffer == S_OK ? ours.Get() : nullptr) << c.name;
        FramePtr local;
        EXPECT_EQ(MakeLocalFrameObject(c.object, local.Put(), c.alwaysClone), c.asFrame) << c.name;
        EXPECT_EQ(bool(local), c.asFrame == S_OK) << c.name;
        // The same frame comes back unless a copy was demanded; with alwaysClone it has to be
        // another object.
        EXPECT_EQ(local == frame, c.asFrame == S_OK && !c.alwaysClone) << c.name;
    }
}

}    // namespace
}    // namespace nolvaret::test
