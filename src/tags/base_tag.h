#pragma once

#include "core/files/file.h"
#include "tags/tag.h"

class PendingEdit;
class XMediaFile;

// A tag that lives in an audio file as a block of its own. A handler finds, reads, writes and cuts off its
// block, never the audio beside it. An edit that fails leaves the file as it was.
class BaseTag
{
public:
    explicit BaseTag(int descriptor) { file_.Attach(descriptor); }   // stays the caller's
    explicit BaseTag(const XFile &file) { file_.Attach(file); }
    explicit BaseTag(XMediaFile &source) : source_(&source) {}   // for reading only
    explicit BaseTag(PendingEdit &edit) : pending_(&edit) {}     // for changes that go with others
    BaseTag(std::wstring_view path, bool writable);
    virtual ~BaseTag() = default;

    virtual XStr GetTypeName() const = 0;
    // Turns one writing option on; a format ignores the names that it does not know.
    virtual void SetOption(std::wstring_view) {}

    virtual bool IsPresent() = 0;
    // Empties the container, then fills it; "TagVersion" names the version on demand. A file without the tag
    // reads as an empty one.
    virtual bool Read(NTag &tag, bool addTagVersion) = 0;
    // Puts the fields into the file's tag, where they replace those of the same name.
    virtual bool Merge(const NTag &tag) = 0;
    virtual bool RemoveFields(const XStrList &names) = 0;
    virtual bool Remove() = 0;   // true also when there was none
    // RemoveFields, then Merge.
    virtual bool Change(const NTag &tag, const XStrList &removed);

protected:
    int64_t FileSize() const;
    bool ReadAt(int64_t offset, void *buffer, size_t length);
    // Every change of the file goes through this.
    bool Replace(int64_t offset, int64_t length, const XMem &bytes);
    // The 128 bytes of an ID3v1 tag, which is always the last thing in a file; none when it has no such tag.
    bool ReadID3v1Block(XMem &block);

private:
    XFile file_;
    XMediaFile *source_ = nullptr;     // read in place of the file
    PendingEdit *pending_ = nullptr;   // read and changed in place of the file
};

// The fields in which ID3v1 and APE tags keep several values.
bool KeepsSeveralValues(std::wstring_view name);
