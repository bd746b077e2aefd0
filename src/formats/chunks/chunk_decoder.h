#pragma once

#include "engine/bases/decoder.h"
#include "formats/chunks/chunk_file.h"

#include <algorithm>
#include <functional>

// The base of the decoders for uncompressed samples in a chunk. Local files are read in any order. Streams
// are read once from the start, so only what precedes the audio is known of them.
class clChunkDecoder : public clDecoder
{
protected:
    explicit clChunkDecoder(const ChunkLayout &layout) : layout_(layout), chunks_(layout, report_) {}

    // Sets stored_ from the contents of the format chunk.
    virtual bool ReadFormat(const XMem &contents) = 0;
    // Converts samples from the representation in the file to that of the engine.
    virtual void ConvertSamples(XMem &) {}

    bool ReadHeader() override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    XStrList ListFurtherContents() const override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;

    // Reads the next bytes of the sound chunk; fewer than maxBytes only at its end.
    bool ReadAudio(XMem &bytes, int64_t maxBytes);
    bool SeekAudio(int64_t offset);
    bool IsAudioRead() const { return position_ >= audioBytes_; }

    // Opens the file, lets "change" edit its chunks, then "changeAfter" the tags that other programs have
    // written after them, and saves both together. Fails without any change when the file is damaged.
    bool EditFile(const XStr &path, const std::function<bool(ChunkFile &)> &change,
                  const std::function<bool(PendingEdit &)> &changeAfter);

    // For edits of a file whose headers did not state the length of the audio: corrects the chunks that also
    // state it. Returns false if that is impossible.
    virtual bool StateLength(ChunkFile &chunks) const = 0;

    // For an ID3 chunk that can't be read.
    void ReportUnreadableID3() const { ReportDamage(L"Error reading ID3v2 tag.", "ReadIDTags"); }

    // Lists the file's chunks with their sizes, for the properties.
    XStr ListChunks() const;
    virtual XStr ShowName(const Chunk &chunk) const { return L"'" + chunk.Name() + L"'"; }

    static constexpr int64_t BlockBytes = 256 << 10;   // smaller blocks make decoding slower

    const ChunkLayout &layout_;
    ChunkFile chunks_;
    XWaveFormat stored_;
    int64_t audioStart_ = 0;   // offset in the file
    int64_t audioBytes_ = 0;   // Chunk::Unknown for an endless stream
    bool streamed_ = false;    // the input can't seek, so chunks after the audio can't be read

private:
    uint64_t ReadAudioOffset(const Chunk &audio);
    // At least 1, since files may state 0.
    int64_t FrameBytes() const { return std::max<int64_t>(stored_->nBlockAlign, 1); }

    XMem buffer_;
    int64_t position_ = 0;   // of the input, in bytes from the start of the audio
};
