#pragma once

#include "engine/bases/decoder.h"
#include "formats/chunks/chunk_file.h"

#include <functional>

// The base of the decoders that find samples in a chunk as they are. Local files are read wherever it is
// needed, streams once from front to back, up to the audio.
class clChunkDecoder : public clDecoder
{
protected:
    explicit clChunkDecoder(const ChunkLayout &layout) : layout_(layout), chunks_(layout, report_) {}

    // Makes stored_ out of the format chunk.
    virtual bool ReadFormat(const XMem &contents) = 0;
    // Changes samples from the file's form to the engine's.
    virtual void ConvertSamples(XMem &) {}

    bool ReadHeader() override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;

    // The next bytes of the sound chunk, most at the most; fewer only at its end.
    bool ReadAudio(XMem &bytes, int64_t most);
    bool SeekAudio(int64_t offset);
    bool IsAudioRead() const { return read_ >= audioBytes_; }

    // Opens the file, lets the change edit its chunks, and saves them. Files that are damaged or were not
    // understood to the last byte stay as they are, and that is a failure.
    bool EditFile(const XStr &path, const std::function<bool(ChunkFile &)> &change);

    // For an ID3 chunk that is not understood. Such a source is neither replaced nor deleted.
    void TellUnreadableID3() const { StdReportInfo(L"Error reading ID3v2 tag.", report_, "ReadIDTags"); }

    // The file's chunks with their sizes, for the properties.
    XStr ListChunks() const;
    virtual XStr ShowName(const Chunk &chunk) const { return L"'" + chunk.Name() + L"'"; }

    static constexpr int64_t PieceBytes = 256 << 10;   // with smaller ones the calls around a block tell

    const ChunkLayout &layout_;
    ChunkFile chunks_;
    XWaveFormat stored_;
    int64_t audioBegin_ = 0;
    int64_t audioBytes_ = 0;   // Chunk::Unknown in a stream that may have no end
    bool streamed_ = false;    // the tags and what follows the audio are out of reach

private:
    uint64_t ReadAudioOffset(const Chunk &audio);
    int64_t FrameBytes() const { return stored_->nBlockAlign ? stored_->nBlockAlign : 1; }   // a claim, too

    XMem buffer_;
    int64_t read_ = 0;   // offset in the audio at which the input stands
};
