#pragma once

#include "core/text/text.h"
#include "platform/descriptor_owners.h"

#include <dirent.h>
#include <sys/stat.h>

// Lists the entries of a folder that match a pattern ("*.*" matches all), in the order of the file system.
// The object is the path of the current entry. An empty pattern finds the folder itself.
class XFindFile : public XFileName
{
public:
    XFindFile(std::wstring_view pattern, std::wstring_view folder);
    ~XFindFile();
    XFindFile(const XFindFile &) = delete;
    XFindFile &operator=(const XFindFile &) = delete;

    bool FindNext();
    bool HasFailed() const { return hasFailed_; }   // to read all entries, after FindNext has returned false
    // Symbolic links are followed. Entries with broken links are skipped.
    bool IsDirectory() const { return S_ISDIR(status_.st_mode); }
    const struct stat &Status() const { return status_; }
    uint64_t GetModifiedTime() const;

private:
    XStr folder_;
    XStr pattern_;
    DIR *entries_ = nullptr;
    struct stat status_ = {};
    bool hasFailed_ = false;
};

// Returns the folder for all temporary files of the application and its workers, with a trailing "/". It lies
// in the TemporaryFolder() of platform/folders.h, which all applications of the user share.
XStr GetTempFolder();
// Returns a folder for large temporary files. It is always on a disk, even if the folder above is in memory.
XStr GetLargeTempFolder();
// Returns a text for the names of temporary files. No other call in any process returns the same.
XStr MakeUniqueTag();

// The path of a file that is deleted together with the object.
class XTempFileNoCreate : public XFileName
{
public:
    XTempFileNoCreate() = default;
    explicit XTempFileNoCreate(XStr path) : XFileName(std::move(path)) {}
    ~XTempFileNoCreate() { Assign({}); }
    XTempFileNoCreate(const XTempFileNoCreate &) = delete;
    XTempFileNoCreate &operator=(const XTempFileNoCreate &) = delete;

    void Assign(XStr path);               // deletes the previous file
    void Keep() { XFileName::Clear(); }   // leaves the file on the disk; the object becomes empty
    void Clear() = delete;                // callers could expect it to delete the file
};

// Creates an empty file in the temporary folder. The path is empty on failure.
class XTempFile : public XTempFileNoCreate
{
public:
    explicit XTempFile(const char *prefix = nullptr, const char *extension = nullptr)
    {
        Create(prefix, extension);
    }
    bool Create(const char *prefix = nullptr, const char *extension = nullptr);
};

// Creates an empty temporary folder, whose path has a trailing "/". It is deleted with all its contents.
class XTempFolder : public XFileName
{
public:
    explicit XTempFolder(const char *prefix = nullptr) { Create(prefix); }
    ~XTempFolder();
    XTempFolder(const XTempFolder &) = delete;
    XTempFolder &operator=(const XTempFolder &) = delete;

    bool Create(const char *prefix = nullptr);
    void Keep() { XFileName::Clear(); }   // as in XTempFileNoCreate
    void Clear() = delete;
};

// Another process's temporary folder disappears when that process ends. One that may run longer calls this
// first.
void IgnoreInheritedTempFolder();

// The temporary folder of a running application, which GetTempFolder returns: a new one, or the one that the
// parent process passed on. With nest, a new one is created inside that of the parent process.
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
    clFD lock_;
};
