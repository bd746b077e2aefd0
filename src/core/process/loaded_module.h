#pragma once

// A shared library of ours that lies beside the program. It stays open once it was needed.
class LoadedModule
{
public:
    // Both throw when something is missing, with a message that calls it "The <purpose> module".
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
