#pragma once

#include "core/report.h"
#include "formats/chunks/chunk_layout.h"
#include "net/media_file.h"
#include "tags/pending_edit.h"

#include <vector>

struct Chunk {
    static constexpr uint64_t Unknown = INT64_MAX;   // length of the audio in an endless stream

    std::string Id;
    uint64_t Length = 0;     // of the contents, without header and alignment
    int64_t Position = -1;   // offset of the contents in the file; -1: they are in Data
    XMem Data = {};

    XStr Name() const;   // four characters
};

// Unused space before the audio is kept in filler chunks, so that an edit need not move the audio. These are
// the properties of new fillers.
struct ChunkPadding {
    std::string_view Filler = {};   // "JUNK" or "PAD "; empty: no fillers, the audio is moved
    uint64_t Bytes = 0;             // size including the header; 0: 2 KiB
};

// The chunks of a file. Scan reads them; Insert, Replace and Remove change only the list; Save changes the
// file. Save computes all sizes and reserves the disk space first. When it fails, the file is unchanged.
class ChunkFile
{
public:
    ChunkFile(const ChunkLayout &layout, const STNStdReport &report)
        : FormType(layout.MakeId(layout.FormType)), layout_(layout), report_(report)
    {
    }

    std::vector<Chunk> Chunks;
    std::string FormType;
    bool MayGrowLarge = false;   // may exceed 4 GiB, if the layout supports that

    // Reads the list of chunks. UpToAudio is for streams that can't seek: it stops at the audio and keeps the
    // chunks before it in memory. Reports damage and continues after it. Returns false when the file has
    // another format.
    enum class Extent { Whole, UpToAudio };
    bool Scan(XMediaFile &file, Extent extent = Extent::Whole);
    // Whether the file consists of intact chunks up to its end. Only such files may be changed.
    bool IsIntact() const;
    // Whether the headers did not state the length of the audio, since the file was written to a pipe, or the
    // recording was interrupted. Save writes the real sizes.
    bool IsPiped() const { return isPiped_; }

    int64_t IndexOf(std::string_view name) const;   // the first with that name; -1: none
    const Chunk *Find(std::string_view name) const;
    bool Is(const Chunk &chunk, std::string_view name) const { return layout_.IsId(chunk.Id, name); }
    bool IsFiller(const Chunk &chunk) const { return Is(chunk, "JUNK") || Is(chunk, "PAD "); }
    bool Read(const Chunk &chunk, XMem &contents) const;

    Chunk Make(std::string_view name, XMem contents) const;
    void Insert(size_t index, Chunk chunk,
                const ChunkPadding &padding = {});   // appends if index is too large
    void Replace(size_t index, Chunk chunk, const ChunkPadding &padding = {});
    void Remove(size_t index, const ChunkPadding &padding = {});

    bool Save(XFile &file);
    bool Save(PendingEdit &edit);   // with other changes of the file, which the caller commits

private:
    bool ReadForm(XMediaFile &file);
    bool LacksPadding() const;
    void WarnWrongSizes() const;
    bool HasPipedLength(const Chunk &audio) const;
    bool HasUnknownLength(const Chunk &audio) const;
    void CorrectLength(Chunk &chunk);
    bool SkipInStream(XMediaFile &file, Chunk &chunk);
    void ReadLargeSizes(const Chunk &chunk);

    // The size in the file, with header and alignment.
    uint64_t TotalSize(const Chunk &chunk) const
    {
        return layout_.HeaderBytes() + layout_.Align(chunk.Length);
    }
    bool IsFillerAt(size_t index) const;
    void ResizeFiller(size_t index, int64_t change);
    void InsertFiller(size_t index, const ChunkPadding &padding);
    bool AudioFollows(size_t index) const;

    bool LoadSmallChunks(const PendingEdit &edit);
    uint64_t FormLength() const;
    bool UpdateSizes();
    bool InsertLargeSizes();
    bool WriteLargeSizes();
    std::vector<ByteReplacement> MakeReplacements(int64_t end) const;
    void UpdatePositions();

    XStr ReadError(const Chunk &chunk, const wchar_t *otherChunks) const;
    bool Fail(std::wstring_view message, const char *function) const;
    void ReportDamage(std::wstring_view message) const;   // audio or tags may be lost
    void Warn(std::wstring_view message) const;           // the file is unusual, but read completely

    const ChunkLayout &layout_;
    const STNStdReport &report_;
    XMediaFile *source_ = nullptr;
    std::string form_ = layout_.MakeId(layout_.Form);
    int64_t fileSize_ = 0;
    int64_t statedEnd_ = 0;     // end of the form, by its header
    int64_t formEnd_ = 0;       // the same, corrected if the header is wrong
    int64_t end_ = 0;           // end of the last chunk
    uint64_t largeAudio_ = 0;   // length of the audio by the chunk with the large sizes; 0: none
    bool damaged_ = false;
    bool isPiped_ = false;
};
