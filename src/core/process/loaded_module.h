#pragma once

// A shared library that belongs to the application and lies in its folder. It is loaded on first use and
// never unloaded.
class LoadedModule
{
public:
    // Both throw if the library or the function is missing. The message calls it "The <purpose> module".
    LoadedModule(const char *fileName, const char *purpose);
    template <class Function>
    Function *Find(const char *name) const
    {
        return reinterpret_cast<Function *>(FindSymbol(name));
    }

private:
    void *FindSymbol(const char *name) const;
    void *Require(void *found) const;

    const char *purpose_;
    void *handle_;
};
