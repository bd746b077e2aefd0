#pragma once

#include "core/memory.h"
#include "core/text/text.h"
#include "platform/descriptor_owners.h"

// An open file. It is opened under an advisory lock, which other processes respect, and is closed on exec.
class XFile
{
public:
    enum class Access { Read, ReadWrite };
    enum class Disposition { CreateNew = 1, CreateAlways, OpenExisting, OpenAlways, TruncateExisting };
    // What Open does if another process has locked the file. Try: fails with EWOULDBLOCK; Wait: waits;
    // Optional: opens it all the same, without a lock. None: never locks.
    enum class Locking { Try, Wait, Optional, None };
    enum class Where { Start, End, Current };

    XFile() = default;
    explicit XFile(int descriptor) { Attach(descriptor); }
    XFile(const XFile &) = delete;
    XFile &operator=(const XFile &) = delete;
    XFile(XFile &&other) noexcept;
    XFile &operator=(XFile &&other) noexcept;

    // Readers and writers share the lock, so they don't keep each other out. Only an exclusive lock does,
    // such as that of OpenUpdateMedia.
    bool Open(std::wstring_view path, Access access, Disposition disposition, Locking locking = Locking::Try,
              bool sharedLock = true, int mode = 0666);
    bool OpenRead(std::wstring_view path);
    bool Create(std::wstring_view path);
    bool OpenAlways(std::wstring_view path);
    // Other programs may hold a media file for a while. These two try again every 100 ms for up to 60 s, or
    // until the thread is aborted. Only one process can open a file for an update; reading needs no lock.
    bool OpenReadMedia(std::wstring_view path);
    // Opens read-only if the file system allows no changes within files; ReplaceFile can still change them.
    bool OpenUpdateMedia(std::wstring_view path);

    const XFileName &Path() const { return path_; }   // empty if only a descriptor was attached
    bool IsOpen() const { return descriptor_ >= 0; }
    int Descriptor() const { return descriptor_; }
    bool IsWritable() const;
    bool Close();                     // false if the file system reports only now that written data was lost
    void Attach(int descriptor);      // the caller still has to close it
    void Attach(const XFile &file);   // takes over the path, too
    bool Attach(clFD file);           // false if there is none
    bool AttachDup(int descriptor) { return Attach(clFD::dupOf(descriptor)); }
    // Makes this object's descriptor refer to the file of the other. Libraries that were given the descriptor
    // then use that file, too.
    bool RedirectTo(const XFile &other);
    bool Reopen();   // opens the file that has the path now, for reading
    bool Lock(bool exclusive, bool noWait);

    // Reads up to length bytes. It returns fewer only at the end of the file or after an error.
    [[nodiscard]] size_t Read(void *buffer, size_t length, Where where = Where::Current,
                              bool *error = nullptr);
    // These two fail with EIO if the file ends before.
    [[nodiscard]] bool ReadExactly(void *buffer, size_t length);
    [[nodiscard]] bool ReadAt(int64_t offset, void *buffer, size_t length);   // keeps the position
    [[nodiscard]] bool Write(const void *buffer, size_t length, Where where = Where::Current);
    [[nodiscard]] bool WriteAt(int64_t offset, const void *buffer, size_t length);   // keeps the position
    bool Seek(int64_t offset, Where origin = Where::Start);
    int64_t Tell() const;
    int64_t GetSize(bool *error = nullptr) const;   // -1 on failure
    uint64_t GetModifiedTime(bool *error = nullptr) const;
    [[nodiscard]] bool SetSize(int64_t size);
    // Allocates disk space up to size, so that a full disk is noticed before data is moved or written. Keeps
    // the length of the file. Bytes before `from` need no space, because the caller won't write there.
    [[nodiscard]] bool Reserve(int64_t size, int64_t from = 0);
    [[nodiscard]] bool Sync();
    bool IsTemporary = false;   // may be lost in a crash, so that nothing has to be synced

    // Moves the data from offset to the end by delta bytes, in place: opens a gap at the offset, or removes
    // the bytes before it if delta is negative. After a failure the data is moved back. Keeps the position. A
    // negative offset changes nothing.
    [[nodiscard]] bool ShiftData(int64_t offset, int64_t delta, bool zeroFill);

    // These write a line end only if crlf is set.
    [[nodiscard]] bool WriteLine(std::string_view text, bool crlf);
    [[nodiscard]] bool WriteLineUTF16(std::wstring_view text, bool crlf);
    [[nodiscard]] bool WriteUTF16BOM();
    bool HasUTF16BOM();                                 // keeps the position
    bool ReadLine(XStr &line, bool utf16, bool utf8);   // without either flag, the text is Windows-1252

    // Both read the whole file. LoadFile reads a missing file as an empty one.
    [[nodiscard]] static bool LoadFile(std::wstring_view path, XMem &out);
    [[nodiscard]] static bool LoadExistingFile(std::wstring_view path, XMem &out);
    // Creates the file. A crash could lose its old contents, for which WriteFileAtomic is meant.
    [[nodiscard]] static bool WriteTemporaryFile(std::wstring_view path, const void *buffer, size_t length);
    // Replaces the whole file, or leaves it unchanged on failure. Unlike ReplaceFile, it also replaces what
    // another program has saved there in the meantime.
    [[nodiscard]] static bool WriteFileAtomic(std::wstring_view path, const void *buffer, size_t length,
                                              int newFileMode = 0666);

private:
    XFileName path_;
    int descriptor_ = -1;
    clFD owner_;   // none if another object has to close the descriptor
};
