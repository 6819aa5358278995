#include "platform/system/ComCall.h"

#include <new>
#include <system_error>

#include "platform/system/File.h"

namespace nolvaret {

HRESULT ResultOfException() noexcept {
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (const std::system_error& error) {
        return ResultOfErrno(error.code().value()) == E_OUTOFMEMORY ? E_OUTOFMEMORY : E_FAIL;
    } catch (...) {
        return E_FAIL;
    }
}

}    // namespace nolvaret
