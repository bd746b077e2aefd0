#pragma once

#include "core/memory.h"
#include "core/text/text.h"

// An open file that other processes of the system respect: opened under an advisory lock, closed on exec.
// The object is the file's path, too.
class XFile : public XFileName
{
public:
    enum class Access { Read, ReadWrite };
    enum class Disposition { CreateNew = 1, CreateAlways, OpenExisting, OpenAlways, TruncateExisting };
    enum class Locking { Try, Wait, Optional, None };   // Optional: stay open when another holds the lock
    enum class Where { Start, End, Current };

    XFile() = default;
    explicit XFile(int descriptor) { Attach(descriptor); }
    ~XFile() { Close(); }
    XFile(const XFile &) = delete;
    XFile &operator=(const XFile &) = delete;
    XFile(XFile &&other) noexcept;
    XFile &operator=(XFile &&other) noexcept;

    bool Open(std::wstring_view path, Access access, Disposition disposition, Locking locking = Locking::Try,
              bool sharedLock = true, int mode = 0666);
    bool OpenRead(std::wstring_view path);
    bool Create(std::wstring_view path);
    bool OpenAlways(std::wstring_view path);
    // Media files may be busy for a while: these two try again every 100 ms for up to 60 s, or until
    // the thread is aborted. Only one can update a file at a time; readers of media files don't mind.
    bool OpenReadMedia(std::wstring_view path);
    // Where a file can't be written in its place, it is opened to be read; ReplaceFile changes it.
    bool OpenUpdateMedia(std::wstring_view path);

    bool HasPath() const { return !XFileName::IsEmpty(); }
    bool IsEmpty() const = delete;   // would be taken for a question about the contents
    bool IsOpen() const { return descriptor_ >= 0; }
    int Descriptor() const { return descriptor_; }
    bool IsWritable() const;
    bool Close();   // false when the file system reports, only now, that it could not keep what was written
    void Attach(int descriptor);      // stays the caller's
    void Attach(const XFile &file);   // with its path
    bool AttachDup(int descriptor);
    // From now on the descriptor stands for the other's file, for everybody who holds it.
    bool RedirectTo(const XFile &other);
    bool Reopen();   // to read what has its path now
    bool Lock(bool exclusive, bool noWait);

    // Up to length bytes; fewer only at the end of the file or after an error.
    [[nodiscard]] size_t Read(void *buffer, size_t length, Where where = Where::Current,
                              bool *error = nullptr);
    [[nodiscard]] bool ReadExactly(void *buffer, size_t length) { return Read(buffer, length) == length; }
    [[nodiscard]] bool ReadAt(int64_t offset, void *buffer, size_t length);   // exactly; the position stays
    [[nodiscard]] bool Write(const void *buffer, size_t length, Where where = Where::Current);
    [[nodiscard]] bool WriteAt(int64_t offset, const void *buffer, size_t length);   // the position stays
    bool Seek(int64_t offset, Where origin = Where::Start);
    int64_t Tell() const;
    int64_t GetSize(bool *error = nullptr) const;
    uint64_t GetModifiedTime(bool *error = nullptr) const;
    [[nodiscard]] bool SetSize(int64_t size);
    // Takes the space on the disk now, so that a full disk shows before anything is moved or written. The
    // length of the file stays. What lies before from is not going to be written.
    [[nodiscard]] bool Reserve(int64_t size, int64_t from = 0);
    [[nodiscard]] bool Sync();
    bool IsTemporary = false;   // nobody misses it after a crash

    // Moves what lies from offset to the end by delta bytes, in place: opens a gap at the offset, or removes
    // what stands before it. What was moved before a failure goes back. The position stays.
    [[nodiscard]] bool ShiftData(int64_t offset, int64_t delta, bool zeroFill);

    [[nodiscard]] bool WriteLine(std::string_view text, bool crlf);
    [[nodiscard]] bool WriteLineUTF16(std::wstring_view text, bool crlf);
    [[nodiscard]] bool WriteUTF16BOM();
    bool HasUTF16BOM();   // the position stays
    bool ReadLine(XStr &line, bool utf16, bool utf8);

    // A missing file reads as an empty one.
    [[nodiscard]] static bool LoadFile(std::wstring_view path, XMem &out);
    // Replaces the file as a whole, or leaves it as it was.
    [[nodiscard]] static bool WriteFileAtomic(std::wstring_view path, const void *buffer, size_t length,
                                              int newFileMode = 0666);

private:
    int64_t CopyInside(int64_t from, int64_t to, int64_t count);

    int descriptor_ = -1;
    bool owned_ = false;
};
