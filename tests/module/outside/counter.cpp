/*
 * Supplies the class that the client makes: the factory creates a counter, whose first Next gives
 * 1.
 */
#include "Counter.h"

using namespace nolvaret;

struct Counter : ClientObject<ICounter> {
    int Next() override { return ++count; }
    int count = 0;
};

struct Factory : ClientObject<IClassFactory> {
    HRESULT CreateInstance(IUnknown*, const GUID& id, void** object) override {
        // The new object survives this statement through the reference that QueryInterface hands
        // out.
        return MakeObject<Counter>()->QueryInterface(id, object);
    }
    HRESULT LockServer(int32_t) override { return S_OK; }
};

HRESULT DllGetClassObject(const GUID& classId, const GUID& id, void** object) {
    return classId == CLSID_Counter ? MakeObject<Factory>()->QueryInterface(id, object) : CLASS_E_CLASSNOTAVAILABLE;
}
