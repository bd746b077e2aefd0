/*
 * Feeds the conversion with audio through NextBlock, which picks the origin on each call: the
 * rendered file once OpenRendered has succeeded, otherwise raw standard input or the decoder.
 * LoadDecoder has to come before Open, and Open before the first block; standard input uses no
 * decoder, so loading and closing simply succeed there. Raw samples don't describe themselves, so
 * format_ holds their format and DescribeAudio copies it into each such block. Blocks from the
 * source also update how much was read and whether there was any audio.
 */
#include "engine/worker/block_source.h"

#include "core/byte_order.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/threads/descriptors.h"
#include "engine/join_list.h"
#include "engine/trace.h"
#include "net/media_file.h"

#include <algorithm>
#include <span>

#include <unistd.h>

static constexpr size_t MaxInputBytes = 64 * 1024;   // per block

bool BlockSource::LoadDecoder()
{
    if (options_.FromStandardInput || LoadDecoderForFile(options_.Source, Decoder, report_))
        return true;
    const XStr &source = options_.Source;
    StdReportError(XMediaFile::IsURL(source)
                       ? L"Error: cannot open source '" + source + L"' as audio."
                       : L"Error: Missing decoder for file type '" + GetFileExtension(source) + L"'.",
                   report_, "QxCoreConverter");
    return false;
}

bool BlockSource::Open(STDecoderOpenRequest &request)
{
    if (options_.FromStandardInput)
        return OpenStandardInput(request);
    request.FileName = options_.Source;
    // These settings are passed on before Decoder.Open, so that they can already affect how the
    // source is opened.
    for (const XListElementValue::Element &element : options_.Arguments)
        if (element.Name == L"DecoderSet")
            Decoder.Set(element.Value);
    if (!options_.QuitEvent.IsEmpty())
        Decoder.Set(Property::EventQuit, options_.QuitEvent);
    return Decoder.Open(request);
}

bool BlockSource::OpenStandardInput(STDecoderOpenRequest &request)
{
    const EntryTrace trace(report_, "OpenDecoder");
    // Without a rate, the bytes can't be converted to time, so this is refused before anything is
    // read.
    if (options_.InputRate == 0) {
        StdReportError(L"Error: RIFF WAVE StdInput not supported yet.", report_, "OpenDecoder");
        return false;
    }
    format_ = options_.GetInputFormat();
    request.FileName = L"-";
    request.Info.Lengthmsec = options_.InputLengthMs;
    // The size follows from the stated length, since a pipe has none: 10 s at 176,400 bytes per
    // second give 1,764,000 bytes.
    request.Info.FileSize = format_.MSToBytes(request.Info.Lengthmsec);
    request.Info.bps = static_cast<int32_t>(format_->nAvgBytesPerSec * 8);
    format_.CopyToExtensible(request.Info.WFXEx);
    const XStr &tags = options_.InputTags;
    if (!tags.IsEmpty() && !XFile::LoadExistingFile(tags, request.TagData)) {
        StdReportError(FormatOpenFileError(tags), report_, "OpenDecoder");
        return false;
    }
    StdReportDebug(L"Using StdInput WFX:" + format_.ToText(), report_);
    return true;
}

static constexpr size_t BytesPerStereoSample = 4;

// Returns the distance to the next frame of a DTS-CD, if one begins here: its length as stereo audio. Such
// frames have 16 or 14 bits in each sample. (ETSI TS 102 114, 5.3.1)
static size_t DistanceOfDTSFrames(std::span<const uint8_t, 8> start)
{
    const auto word = [start](size_t i) { return ReadLittleEndian<uint16_t>(&start[2 * i]); };
    constexpr size_t samplesPerUnit = 32;
    size_t units = 0;
    // With 14 bits per word, the length field is spread over two words, so the second case joins
    // its upper 3 and lower 4 bits.
    if (word(0) == 0x7FFE && word(1) == 0x8001 && word(2) >> 10 == 0x3F)   // a complete frame
        units = (word(2) >> 2 & 0x7F) + 1;
    else if (word(0) == 0x1FFF && word(1) == 0xE800 && word(2) >> 4 == 0x7F)
        units = ((word(2) & 7) << 4 | (word(3) >> 10 & 0xF)) + 1;
    // A field value of 15 gives 16 units, so 16 * 32 * 4 = 2048 bytes. Without a match, units
    // stays 0, which means that no frame begins here.
    return units * samplesPerUnit * BytesPerStereoSample;
}

// Whether these are the samples of a DTS-CD, which players pass on to an amplifier unchanged. Music can
// contain the words with which a frame begins, but not again where the next one has to be.
static bool HoldsDTS(const STQxAudioBlock &block)
{
    if (block.Info.WFXEx.wBitsPerSample != 16 || block.Info.WFXEx.nChannels != 2)
        return false;
    const std::span<const uint8_t> audio(block.Data, block.Length);
    // Eight bytes are needed to examine a start. Closer to the end the distance is 0, so a frame
    // whose successor begins beyond this block doesn't count.
    const auto distanceAt = [audio](size_t at) {
        return at + 8 <= audio.size() ? DistanceOfDTSFrames(audio.subspan(at).first<8>()) : 0;
    };
    // Two starts must agree: if the one at offset 0 gives 2048, another one at offset 2048 has to
    // give 2048 too.
    for (size_t at = 0; at < audio.size(); at += BytesPerStereoSample)
        if (const size_t distance = distanceAt(at); distance > 0 && distanceAt(at + distance) == distance)
            return true;
    return false;
}

bool BlockSource::NextBlock(STQxAudioBlock &block)
{
    block = {};
    // Rendered blocks leave decodedMs_ and hadAudio_ untouched, so both still describe the source
    // and not what the effects made of it.
    if (rendered_.IsOpen())
        return NextRendered(block);
    if (!(options_.FromStandardInput ? NextFromStandardInput(block) : Decoder.DecodeBlock(block)))
        return false;
    constexpr int64_t checkedMs = 20000;   // there may be silence first
    if (refusesDTS_ && block.PositionMs < checkedMs && HoldsDTS(block)) {
        StdReportError(L"This is DTS audio, which would become noise. Only lossless formats can hold it, "
                       L"without effects.",
                       report_, "DecodeAudioBlock");
        return false;
    }
    // This is the end of the latest block and not a sum, so it follows the positions that the
    // block states.
    decodedMs_ = block.PositionMs + block.Info.Lengthmsec;
    hadAudio_ = hadAudio_ || block.Length > 0;
    return true;
}

// Returns whole frames, and keeps the bytes of an incomplete one for the next call.
bool BlockSource::NextFromStandardInput(STQxAudioBlock &block)
{
    buffer_.assign(incompleteFrame_.begin(), incompleteFrame_.end());
    const size_t oldBytes = buffer_.size();
    buffer_.resize(oldBytes + MaxInputBytes);
    ssize_t count;
    do
        count = read(STDIN_FILENO, buffer_.data() + oldBytes, MaxInputBytes);
    while (count < 0 && errno == EINTR);
    if (count < 0) {
        StdReportError(L"Error reading from StdInput: " + GetLastErrorText(), report_, "DecodeAudioBlock");
        return false;
    }
    buffer_.resize(oldBytes + static_cast<size_t>(count));
    block.Last = count == 0;
    // With frames of 4 bytes, 3 kept bytes and 10 new ones make 13: 12 are returned and 1 waits.
    // At the end of the input nothing can complete a frame, so the kept bytes go out with the last
    // block. The maximum avoids a division by zero.
    const size_t rest = block.Last ? 0 : buffer_.size() % std::max<size_t>(format_->nBlockAlign, 1);
    incompleteFrame_.assign(buffer_.end() - static_cast<std::ptrdiff_t>(rest), buffer_.end());
    buffer_.resize(buffer_.size() - rest);
    // The block only points into buffer_, so its data is valid until the next call refills that.
    block.Data = buffer_.data();
    block.Length = static_cast<uint32_t>(buffer_.size());
    // Taken before bytesRead_ grows, since the position is that of the block's first byte.
    block.PositionMs = format_.BytesToMS(bytesRead_);
    bytesRead_ += block.Length;
    DescribeAudio(block);
    return true;
}

bool BlockSource::OpenRendered(const XStr &path, const XWaveFormat &format)
{
    // From here on, DescribeAudio has to describe the rendered samples, whose format the effects
    // may have changed.
    format_ = format;
    if (rendered_.Open(path, format))
        return true;
    StdReportError(FormatOpenFileError(path), report_, "DecodeAudioBlock");
    return false;
}

bool BlockSource::NextRendered(STQxAudioBlock &block)
{
    if (!rendered_.ReadBlock(block)) {
        StdReportError(L"Error reading back from temporary DSP file.", report_, "DecodeAudioBlock");
        return false;
    }
    DescribeAudio(block);
    return true;
}

void BlockSource::DescribeAudio(STQxAudioBlock &block) const
{
    format_.CopyToExtensible(block.Info.WFXEx);
    block.Info.bps = static_cast<int32_t>(format_->nAvgBytesPerSec * 8);
    block.Info.Lengthmsec = format_.BytesToMS(block.Length);
}

bool BlockSource::Close(STQxEncoderFluid *conversion)
{
    return options_.FromStandardInput || Decoder.Close(conversion);
}

bool BlockSource::Reads(const XStr &path) const
{
    XStrList files = {options_.Source.c_str()};
    if (IsJoinList(options_.Source) && !LoadJoinList(options_.Source, files))
        return true;   // the caller must not replace a file that may be a source
    return std::ranges::any_of(files, [&](const XStr &file) { return IsSameFile(file, path); });
}
