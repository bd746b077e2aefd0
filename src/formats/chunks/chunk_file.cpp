#include "formats/chunks/chunk_file.h"

#include "engine/bases/decoder.h"
#include "engine/bases/trailing_audio.h"

#include <algorithm>
#include <cstring>

namespace
{

// Real files have fewer. The limit prevents a crafted file from exhausting the memory.
constexpr size_t MaxChunks = 1000;
constexpr uint64_t MaxReadBytes = 256 << 20;       // the largest possible ID3v2 tag
constexpr uint64_t MaxSkippedBytes = 10'000'000;   // length of a chunk before the audio of a stream
// Some programs leave a few bytes after the form. More may be the audio of an interrupted recording.
constexpr int64_t MaxTrailingBytes = 65536;
// The lengths that some programs write when the audio comes through a pipe, so that its length is unknown.
// Others write the largest possible number.
constexpr uint64_t PipedLengths[] = {0x7FFFF000, 0x7FFFFFFF, 0x7F000008};
// Some programs include the form's header in its size, or omit the alignment of the last chunk.
constexpr int64_t StatedEndTolerance = 8;
constexpr wchar_t ExtraData[] = L"Warning 'RiffSizeLeft != FileSizeLeft' must be extra data on end of file.";

XStr NameOf(const std::string &id)
{
    return XStr::FromAnsi(std::string_view(id).substr(0, 4));
}

}   // namespace

XStr Chunk::Name() const
{
    return NameOf(Id);
}

bool ChunkFile::Fail(std::wstring_view message, const char *function) const
{
    StdReportError(message, report_, function);
    return false;
}

void ChunkFile::ReportDamage(std::wstring_view message) const
{
    StdReportDamage(message, report_, "ScanFile");
}

void ChunkFile::Warn(std::wstring_view message) const
{
    StdReportInfo(message, report_, "ScanFile");
}

bool ChunkFile::ReadForm(XMediaFile &file)
{
    bool error = false;
    fileSize_ = file.GetSize(&error);
    if (!file.CanSeek())
        fileSize_ = Chunk::Unknown;   // a stream
    else if (error)
        return Fail(L"Error reading File Size.", "ScanFile");
    if (file.CanSeek() && !file.Seek(0))
        return Fail(L"Error Setting File Position to 0.", "ScanFile");
    XMem header(layout_.FormHeaderBytes());
    if (!file.ReadExactly(header.data(), header.size()))
        return Fail(XStr::Printf(L"Error: File too small for %s.", layout_.Name), "ScanFile");

    form_ = layout_.ReadId(header.data());
    FormType = layout_.ReadId(header.data() + layout_.HeaderBytes());
    if (!layout_.IsId(form_, layout_.Form) && (layout_.LargeForm.empty() || form_ != layout_.LargeForm))
        return Fail(XStr::Printf(layout_.UnknownForm, NameOf(form_)), "ScanFile");
    if (!layout_.IsId(FormType, layout_.FormType) && !layout_.IsId(FormType, layout_.OtherFormType))
        return Fail(XStr::Printf(L"Error %s form chunk unknown '%s'", layout_.Name, NameOf(FormType)),
                    "ScanFile");
    const uint64_t length = layout_.ReadLength(header.data());
    StdReportDebug(XStr::Printf(L"  %s Header '%s'  Length: %llu  FormType '%s'", layout_.Name, NameOf(form_),
                                length, NameOf(FormType)),
                   report_);
    statedEnd_ = static_cast<int64_t>(std::min<uint64_t>(length, INT64_MAX / 2) + layout_.HeaderBytes());
    return true;
}

bool ChunkFile::Scan(XMediaFile &file, Extent extent)
{
    source_ = &file;
    Chunks.clear();
    damaged_ = false;
    isPiped_ = false;
    largeAudio_ = 0;
    if (!ReadForm(file))
        return false;
    const auto headerBytes = static_cast<int64_t>(layout_.HeaderBytes());
    end_ = static_cast<int64_t>(layout_.FormHeaderBytes());
    formEnd_ = statedEnd_ > end_ && statedEnd_ <= fileSize_ ? statedEnd_ : fileSize_;
    while (end_ < formEnd_ && end_ + headerBytes <= fileSize_) {
        XMem header(layout_.HeaderBytes());
        if (Chunks.size() == MaxChunks || !file.ReadExactly(header.data(), header.size())) {
            ReportDamage(L"File error reading chunk.");
            damaged_ = true;
            break;
        }
        Chunk chunk{layout_.ReadId(header.data()), layout_.ReadLength(header.data()), end_ + headerBytes};
        CorrectLength(chunk);
        StdReportDebug(XStr::Printf(L"  Got Chunk '%s'  Length: %llu  ChunkPosition: %lld", chunk.Name(),
                                    chunk.Length, end_),
                       report_);
        // Downloads that were not finished end in zeros. Some programs pad files with a few.
        if (chunk.Id.find_first_not_of('\0') == chunk.Id.npos && formEnd_ - end_ > StatedEndTolerance) {
            ReportDamage(L"Warning: zeros take the place of a part of the file.");
            damaged_ = true;
        }
        const auto maxLength = static_cast<uint64_t>(fileSize_ - chunk.Position);
        end_ = chunk.Position + static_cast<int64_t>(std::min(layout_.Align(chunk.Length), maxLength));
        const bool done = extent == Extent::UpToAudio && Is(chunk, layout_.SoundChunk);
        if (extent == Extent::Whole && !file.Seek(end_))
            return Fail(L"Error Setting Position.", "ScanFile");
        if (extent == Extent::UpToAudio && !done && !SkipInStream(file, chunk))
            return false;
        ReadLargeSizes(chunk);
        Chunks.push_back(std::move(chunk));
        if (done)
            return Find(layout_.FormatChunk) || Fail(layout_.AudioBeforeFormat, "ScanFile");
    }
    if (extent == Extent::Whole && LacksPadding())
        end_ = Chunks.back().Position + static_cast<int64_t>(Chunks.back().Length);
    if (!isPiped_ && form_ != layout_.LargeForm)
        WarnWrongSizes();
    return true;
}

// Whether other data, such as a tag, take the place of the padding after the last chunk: some programs omit
// it, above all when they write to a pipe. Programs may also fill it with other bytes than zeros.
bool ChunkFile::LacksPadding() const
{
    if (Chunks.empty())
        return false;
    const int64_t chunkEnd = Chunks.back().Position + static_cast<int64_t>(Chunks.back().Length);
    XMem padding(static_cast<size_t>(end_ - chunkEnd));
    return source_->ReadAt(chunkEnd, padding.data(), padding.size()) &&
           std::ranges::count(padding, 0) < std::ssize(padding) &&
           (isPiped_ || statedEnd_ < end_ || HasOnlyTagsAfter(*source_, chunkEnd));
}

void ChunkFile::WarnWrongSizes() const
{
    const auto headerBytes = static_cast<int64_t>(layout_.HeaderBytes());
    const auto length = static_cast<uint64_t>(statedEnd_ - headerBytes);
    if (length < layout_.MaxLength() && length % layout_.Alignment)
        Warn(XStr::Printf(L"Warning: %s chunk has uneven databytes, is non-compliant %s.", layout_.Name,
                          layout_.Name));
    if (statedEnd_ - fileSize_ > StatedEndTolerance)
        ReportDamage(EndIsMissing);
    else if (statedEnd_ > fileSize_)
        Warn(ExtraData);
    else if (statedEnd_ < fileSize_ && !HasOnlyTagsAfter(*source_, statedEnd_))
        ReportDamage(ExtraData);
    if (layout_.SizeBytes == 4 && statedEnd_ % 2 == 0 &&
        statedEnd_ != static_cast<int64_t>(FormLength()) + headerBytes)
        Warn(XStr::Printf(L"Error calculated total %s chunk size differs from file.", layout_.Name));
}

// Whether the header has a length that programs write to a pipe, since they don't know the real one.
bool ChunkFile::HasPipedLength(const Chunk &audio) const
{
    // Audio may really have one of these lengths. In that case the form ends at the end of the file.
    return audio.Length >= layout_.MaxLength() - layout_.HeaderBytes() ||
           (std::ranges::find(PipedLengths, audio.Length) != std::end(PipedLengths) &&
            std::abs(statedEnd_ - fileSize_) > StatedEndTolerance);
}

// Whether the audio continues to the end of the file, since its header was never completed: the file was
// written to a pipe, or the recording was interrupted.
bool ChunkFile::HasUnknownLength(const Chunk &audio) const
{
    if (isPiped_)
        return true;
    if (audio.Length > layout_.AudioPrefix || fileSize_ == Chunk::Unknown)
        return audio.Length <= layout_.AudioPrefix;
    const int64_t audioEnd = audio.Position + static_cast<int64_t>(audio.Length);
    return audioEnd < fileSize_ && (audioEnd >= formEnd_ || statedEnd_ != formEnd_);
}

// Corrects the length if it is wrong or exceeds the file.
void ChunkFile::CorrectLength(Chunk &chunk)
{
    const auto maxLength = static_cast<uint64_t>(fileSize_ - chunk.Position);
    const auto maxInForm = static_cast<uint64_t>(std::max<int64_t>(formEnd_ - chunk.Position, 0));
    const bool isAudio = Is(chunk, layout_.SoundChunk);
    isPiped_ |= isAudio && largeAudio_ == 0 && HasPipedLength(chunk);
    if (isAudio && largeAudio_ != 0) {
        chunk.Length = largeAudio_;
    } else if (isAudio && HasUnknownLength(chunk)) {
        if (!isPiped_)
            Warn(L"Warning: the file does not say how long its audio is, so it is read up to the end.");
        chunk.Length = fileSize_ == Chunk::Unknown
                           ? Chunk::Unknown
                           : maxLength - static_cast<uint64_t>(SizeOfTagsAtEnd(*source_));
        formEnd_ = chunk.Position + static_cast<int64_t>(chunk.Length);
        isPiped_ = true;   // the size of the form is unknown, too
        damaged_ |= std::abs(statedEnd_ - fileSize_) <= StatedEndTolerance;   // it contradicts that
        return;
    } else if (isAudio && layout_.SizeBytes == 4 && fileSize_ != Chunk::Unknown && chunk.Length < maxLength) {
        // For audio of more than 4 GiB, some programs write the lowest 32 bits of the length. Files never
        // have 4 GiB of other data after the audio.
        chunk.Length += (maxLength - chunk.Length) >> 32 << 32;
    }
    if (chunk.Length > maxLength) {
        ReportDamage(
            XStr::Printf(chunk.Id == "ID3 " ? layout_.ID3OutOfFile : layout_.ChunkOutOfFile, chunk.Name()));
        chunk.Length = maxLength;
        damaged_ = true;
    } else if (chunk.Length > maxInForm) {
        Warn(XStr::Printf(L"Warning Chunk is out of %s area (but still inside file).", layout_.Name));
        formEnd_ = fileSize_;   // the stated size of the form is wrong
    }
}

// Since a stream can't seek back, the chunks before the audio are kept in memory.
bool ChunkFile::SkipInStream(XMediaFile &file, Chunk &chunk)
{
    if (chunk.Length > MaxSkippedBytes)
        return Fail(L"Error unknown Chunk too large for streaming.", "ScanFile");
    XMem contents(end_ - chunk.Position);
    if (!file.ReadExactly(contents.data(), contents.size()))
        return Fail(ReadError(chunk, L"Error cannot read unknown chunk from file."), "ScanFile");
    if (!IsFiller(chunk)) {
        contents.resize(chunk.Length);
        chunk.Data = std::move(contents);
        chunk.Position = -1;
    }
    return true;
}

void ChunkFile::ReadLargeSizes(const Chunk &chunk)
{
    uint64_t sizes[2];   // of the form's contents and of the audio
    XMem contents;
    if (form_ != layout_.LargeForm || chunk.Id != layout_.LargeSizesChunk || chunk.Length < 24 ||
        !Read(chunk, contents))
        return;
    std::memcpy(sizes, contents.data(), sizeof sizes);
    largeAudio_ = sizes[1];
    statedEnd_ = static_cast<int64_t>(std::min<uint64_t>(sizes[0], INT64_MAX / 2) + layout_.HeaderBytes());
    formEnd_ = statedEnd_ > end_ && statedEnd_ <= fileSize_ ? statedEnd_ : fileSize_;
}

bool ChunkFile::IsIntact() const
{
    return !damaged_ && Find(layout_.FormatChunk) && Find(layout_.SoundChunk) &&
           (isPiped_ || std::abs(statedEnd_ - end_) <= StatedEndTolerance) &&
           (fileSize_ - end_ <= MaxTrailingBytes || HasOnlyTagsAfter(*source_, end_));
}

int64_t ChunkFile::IndexOf(std::string_view name) const
{
    const auto found = std::ranges::find_if(Chunks, [&](const Chunk &chunk) { return Is(chunk, name); });
    return found == Chunks.end() ? -1 : found - Chunks.begin();
}

const Chunk *ChunkFile::Find(std::string_view name) const
{
    const int64_t index = IndexOf(name);
    return index < 0 ? nullptr : &Chunks[index];
}

bool ChunkFile::Read(const Chunk &chunk, XMem &contents) const
{
    contents = chunk.Data;
    if (chunk.Position < 0)
        return true;
    if (chunk.Length > MaxReadBytes) {
        ReportDamage(XStr::Printf(L"The chunk '%s' is too large to be read.", chunk.Name()));
        return false;
    }
    contents.resize(chunk.Length);
    return source_->ReadAt(chunk.Position, contents.data(), contents.size()) ||
           Fail(ReadError(chunk, L"Error cannot read chunk from file."), "Read");
}

XStr ChunkFile::ReadError(const Chunk &chunk, const wchar_t *otherChunks) const
{
    return Is(chunk, layout_.FormatChunk) || Is(chunk, "fact")
               ? L"Error cannot read '" + chunk.Name() + L"' chunk from file."
               : XStr(otherChunks);
}
