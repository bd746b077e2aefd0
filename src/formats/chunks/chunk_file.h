#pragma once

#include "core/report.h"
#include "formats/chunks/chunk_layout.h"
#include "net/media_file.h"
#include "tags/replace_bytes.h"

#include <vector>

struct Chunk {
    static constexpr uint64_t Unknown = INT64_MAX;   // length of the audio in a stream that may have no end

    std::string Id;
    uint64_t Length = 0;     // of the contents, without the header and the zeros behind them
    int64_t Position = -1;   // of the contents in the file; -1: they are in Data
    XMem Data = {};

    XStr Name() const;   // four characters
};

// What an edit does with the room that it gains or needs in front of the audio: chunks called Filler take it
// up, so that hours of audio need not be moved for a few bytes.
struct ChunkPadding {
    std::string_view Filler = {};   // "JUNK" or "PAD "; empty: always move
    uint64_t Bytes = 0;             // of a new filler, its header included; 0: 2 KiB
};

// The chunks of a file. Scan reads a file's list; Insert, Replace and Remove change the list alone; Save
// changes the file. It works out all sizes before it touches anything, takes the space that it needs, and
// leaves the file as it was when something fails.
class ChunkFile
{
public:
    ChunkFile(const ChunkLayout &layout, const STNStdReport &report)
        : FormType(layout.MakeId(layout.FormType)), layout_(layout), report_(report)
    {
    }

    std::vector<Chunk> Chunks;
    std::string FormType;
    bool MayGrowLarge = false;   // past 4 GiB, where the layout knows how

    // A source that is read from front to back ends for us where the audio begins, with the format chunk in
    // memory. False when it is no file of the layout; damage is told and read around.
    enum class Extent { Whole, UpToAudio };
    bool Scan(XMediaFile &file, Extent extent = Extent::Whole);
    // Whether the scan understood the file to its last byte. Any other must not be changed.
    bool IsWhole() const;

    int64_t IndexOf(std::string_view name) const;   // of the first; -1: there is none
    const Chunk *Find(std::string_view name) const;
    bool Is(const Chunk &chunk, std::string_view name) const { return layout_.IsId(chunk.Id, name); }
    bool IsFiller(const Chunk &chunk) const { return Is(chunk, "JUNK") || Is(chunk, "PAD "); }
    bool Read(const Chunk &chunk, XMem &contents) const;

    Chunk Make(std::string_view name, XMem contents) const;
    void Insert(size_t index, Chunk chunk, const ChunkPadding &padding = {});   // behind the last: appends
    void Replace(size_t index, Chunk chunk, const ChunkPadding &padding = {});
    void Remove(size_t index, const ChunkPadding &padding = {});

    bool Save(XFile &file);

private:
    bool ReadForm(XMediaFile &file);
    void TellWrongSizes() const;
    bool IsPiped(const Chunk &audio) const;
    bool ReachesToTheEnd(const Chunk &audio) const;
    void FitLength(Chunk &chunk);
    bool ReadOver(XMediaFile &file, Chunk &chunk);
    void ReadLargeSizes(const Chunk &chunk);

    uint64_t Span(const Chunk &chunk) const { return layout_.HeaderBytes() + layout_.Align(chunk.Length); }
    bool IsFillerAt(size_t index) const;
    void ResizeFiller(size_t index, int64_t change);
    void InsertFiller(size_t index, const ChunkPadding &padding);
    bool AudioFollows(size_t index) const;

    bool HoldSmallChunks(XFile &file);
    uint64_t FormLength() const;
    bool FitSizes();
    bool MakeRoomForLargeSizes();
    bool WriteLargeSizes();
    std::vector<ByteReplacement> Render(int64_t end) const;
    void LocateChunks();

    XStr CannotRead(const Chunk &chunk, const wchar_t *otherChunks) const;
    bool Fail(std::wstring_view message, const char *function) const;
    void Tell(std::wstring_view message) const;

    const ChunkLayout &layout_;
    const STNStdReport &report_;
    XMediaFile *source_ = nullptr;
    std::string form_ = layout_.MakeId(layout_.Form);
    int64_t fileSize_ = 0;
    int64_t statedEnd_ = 0;   // of the form, as its header says
    int64_t formEnd_ = 0;     // where it ends for us
    int64_t end_ = 0;         // of the last chunk
    uint64_t largeAudio_ = 0;
    bool damaged_ = false;
    bool isPiped_ = false;
};
