// The filter that stands for a file. It only checks that the file can be read: splitters open files themselves, so no
// filter takes its pin.
#pragma once
#include <string>

#include "platform/filters/BasePin.h"
#include "platform/filters/GraphInterfaces.h"

namespace nolvaret {

class FileSource final : public ComObject<FileSource, BaseFilter, IFileSourceFilter> {
public:
    using Exposes = Interfaces<IBaseFilter, IMediaFilter, IPersist, IFileSourceFilter>;

    HRESULT Load(const char16_t* path, const AM_MEDIA_TYPE* type) override;
    HRESULT GetCurFile(char16_t** path, AM_MEDIA_TYPE* type) override;    // E_FAIL before a Load

private:
    class Output final : public PinObject<Output, OutputPin> {
    public:
        using PinObject::PinObject;
        using Exposes = Interfaces<IPin>;

    private:
        std::vector<CAMMediaType> OfferedTypes() override { return {CAMMediaType(MEDIATYPE_Stream)}; }
    };

    GUID ClassId() const override { return CLSID_AsyncReader; }
    IPin* PinAt(size_t index) override { return index == 0 ? &output_ : nullptr; }

    Output output_{*this, "Output"};
    Lock lock_;
    std::string path_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
