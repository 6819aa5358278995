/*
 * Uses a class from another module beside the playlist's own, prints five checks as digits and
 * returns 0 if all hold.
 */
#include <iostream>

#include "Counter.h"

using namespace nolvaret;

int main() {
    ComPtr<IClassFactory> factory;
    ComPtr<ICounter> counter;
    bool refused = DllGetClassObject(CLSID_Counter, IID_IClassFactory, factory.PutVoid()) == CLASS_E_CLASSNOTAVAILABLE;
    bool made =
        CoCreateInstance(CLSID_Counter, nullptr, 0, IID_ICounter, counter.PutVoid()) == S_OK && counter->Next() == 1;
    // The counter is still held here, but it belongs to the other module and doesn't keep this one
    // in use.
    bool unloads = DllCanUnloadNow() == S_OK;
    DllGetClassObject(CLSID_ZPlaylist, IID_IClassFactory, factory.PutVoid());
    factory->LockServer(true);
    bool stays = DllCanUnloadNow() == S_FALSE;
    factory->LockServer(false);
    bool unloadsAgain = DllCanUnloadNow() == S_OK;
    std::cout << refused << made << unloads << stays << unloadsAgain << '\n';
    return refused && made && unloads && stays && unloadsAgain ? 0 : 1;
}
