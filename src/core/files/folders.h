#pragma once

#include "core/text/text.h"

#include <dirent.h>
#include <sys/stat.h>

// Walks the entries of a folder that match a pattern ("*.*": all), in the order of the file system. The
// object is the path of the current entry. An empty pattern stands for the folder itself.
class XFindFile : public XFileName
{
public:
    XFindFile(std::wstring_view pattern, std::wstring_view folder);
    ~XFindFile();
    XFindFile(const XFindFile &) = delete;
    XFindFile &operator=(const XFindFile &) = delete;

    bool FindNext();
    // Of what a link points to. Entries whose links point nowhere are passed over.
    bool IsDirectory() const { return S_ISDIR(status_.st_mode); }
    const struct stat &Status() const { return status_; }
    uint64_t GetModifiedTime() const;

private:
    XStr folder_;
    XStr pattern_;
    DIR *entries_ = nullptr;
    struct stat status_ = {};
};

// The folder of all temporary files of the application and its workers, with a "/" at its end.
XStr GetTempFolder();
// The same for large files: on a disk, also where that folder is in memory.
XStr GetLargeTempFolder();
// A text that no other call gives, in any process.
XStr MakeUniqueTag();

// The path of a file that is deleted together with the object. Clear lets the file live on.
class XTempFileNoCreate : public XFileName
{
public:
    XTempFileNoCreate() = default;
    explicit XTempFileNoCreate(XStr path) : XFileName(std::move(path)) {}
    ~XTempFileNoCreate() { Assign({}); }
    XTempFileNoCreate(const XTempFileNoCreate &) = delete;
    XTempFileNoCreate &operator=(const XTempFileNoCreate &) = delete;

    void Assign(XStr path);   // deletes the file named before
};

// A new empty file in the temporary folder; without a path when there can be none.
class XTempFile : public XTempFileNoCreate
{
public:
    explicit XTempFile(const char *prefix = nullptr, const char *extension = nullptr)
    {
        Create(prefix, extension);
    }
    bool Create(const char *prefix = nullptr, const char *extension = nullptr);
};

// A new empty folder in the temporary folder, its path with a "/" at its end. Goes with all it holds.
class XTempFolder : public XFileName
{
public:
    explicit XTempFolder(const char *prefix = nullptr) { Create(prefix); }
    ~XTempFolder();
    XTempFolder(const XTempFolder &) = delete;
    XTempFolder &operator=(const XTempFolder &) = delete;

    bool Create(const char *prefix = nullptr);
};

// The temporary folder of an application while it runs: its own, or the one that its parent process gave it.
class XTempFolderScope
{
public:
    explicit XTempFolderScope(std::wstring_view name = {}, bool nest = false);
    ~XTempFolderScope();
    XTempFolderScope(const XTempFolderScope &) = delete;
    XTempFolderScope &operator=(const XTempFolderScope &) = delete;

private:
    XFileName previous_;
    XFileName ownFolder_;
    int lock_ = -1;
};
