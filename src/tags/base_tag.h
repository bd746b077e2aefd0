#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

class PendingEdit;
class XMediaFile;

// A tag that is stored as a separate block in an audio file. Derived classes find, read, write and remove
// their block, and never change the audio. If an edit fails, the file stays unchanged.
class BaseTag
{
public:
    explicit BaseTag(int descriptor) { file_.Attach(descriptor); }   // the caller still has to close it
    explicit BaseTag(const XFile &file) { file_.Attach(file); }
    explicit BaseTag(XMediaFile &source) : source_(&source) {}   // read-only
    explicit BaseTag(PendingEdit &edit) : pending_(&edit) {}     // for changes that are saved with others
    BaseTag(std::wstring_view path, bool writable);
    virtual ~BaseTag() = default;

    virtual XStr GetTypeName() const = 0;
    // Enables an option for writing. Options that a format doesn't know are ignored.
    virtual void SetOption(std::wstring_view) {}

    virtual bool IsPresent() = 0;
    // Replaces the contents of tag. With addTagVersion, the field "TagVersion" is added. A file without this
    // tag returns no fields.
    virtual bool Read(NTag &tag, bool addTagVersion) = 0;
    // Writes fields to the file's tag and replaces those with the same names.
    virtual bool Merge(const NTag &tag) = 0;
    virtual bool RemoveFields(const XStrList &names) = 0;
    virtual bool Remove() = 0;   // also true if there was no tag
    // Calls RemoveFields, then Merge.
    virtual bool Change(const NTag &tag, const XStrList &removed);

protected:
    int64_t FileSize() const;
    bool ReadAt(int64_t offset, void *buffer, size_t length);
    // Every change of the file uses this function.
    bool Replace(int64_t offset, int64_t length, XMem bytes);
    // Reads the 128 bytes of the ID3v1 tag at the end of the file; none if there is no such tag. Then,
    // isTruncated is set if the file seems to end within one.
    bool ReadID3v1Block(XMem &block, bool *isTruncated = nullptr);
    // Returns the size of the Lyrics3 tag that ends at this offset, or 0 if there is none.
    int64_t GetLyrics3Size(int64_t end);

private:
    XFile file_;
    XMediaFile *source_ = nullptr;     // if set, this is read instead of the file
    PendingEdit *pending_ = nullptr;   // if set, this is read and changed instead of the file
};
