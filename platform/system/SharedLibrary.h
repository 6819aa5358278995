// A library that is opened at its first use, because linking it would slow down every start of the host program.
#pragma once

namespace nolvaret {

// It stays loaded for the life of the process.
class SharedLibrary {
public:
    SharedLibrary(const char* name, int majorVersion);    // "libz", 1

    // Null when the library or the function is missing.
    template <class Function>
    Function* Find(const char* name) {
        return reinterpret_cast<Function*>(FindSymbol(name));
    }
    // The library is there, with all that was looked for.
    bool IsComplete() const { return isComplete_; }

private:
    void* FindSymbol(const char* name);

    void* const handle_;
    bool isComplete_;
};

// A member that points to the function of its name, with the type that the library's header declares.
#define LIBRARY_FUNCTION(library, name) decltype(::name)* const name = (library).Find<decltype(::name)>(#name)

}    // namespace nolvaret
