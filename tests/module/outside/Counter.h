// A class of somebody else's.
#pragma once
#include <nolvaret/nolvaret.h>

inline constexpr GUID CLSID_Counter = Guid("0D0C3F5B-50F2-4B4B-8E0A-2A3C0C2D7E01");
Z_INTERFACE(ICounter, "0D0C3F5B-50F2-4B4B-8E0A-2A3C0C2D7E02")
struct ICounter : IUnknown {
    virtual int Next() = 0;
};
