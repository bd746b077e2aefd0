#include "engine/worker/block_source.h"

#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/text/text_tools.h"
#include "core/threads/descriptors.h"
#include "engine/join_list.h"
#include "engine/trace.h"
#include "net/media_file.h"

#include <algorithm>

#include <unistd.h>

using std::string_view_literals::operator""sv;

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
    if (options_.InputRate == 0) {
        StdReportError(L"Error: RIFF WAVE StdInput not supported yet.", report_, "OpenDecoder");
        return false;
    }
    format_ = options_.GetInputFormat();
    request.FileName = L"-";
    request.Info.Lengthmsec = options_.InputLengthMs;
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

// Whether these are the samples of a DTS-CD, by the words with which its frames begin. Players pass them on
// to an amplifier unchanged.
static bool HoldsDTS(const STQxAudioBlock &block)
{
    constexpr std::string_view words[] = {"\xFE\x7F\x01\x80", "\xFF\x1F\0\xE8"sv};
    constexpr int surely = 3;
    const std::string_view audio = AsText({block.Data, block.Length});
    return block.Info.WFXEx.wBitsPerSample == 16 &&
           std::ranges::any_of(words, [audio](std::string_view word) {
               int count = 0;
               for (size_t at = 0; count < surely && (at = audio.find(word, at)) != audio.npos;
                    at += word.size())
                   ++count;
               return count == surely;
           });
}

bool BlockSource::NextBlock(STQxAudioBlock &block)
{
    block = {};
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
    const size_t rest = block.Last ? 0 : buffer_.size() % std::max<size_t>(format_->nBlockAlign, 1);
    incompleteFrame_.assign(buffer_.end() - static_cast<std::ptrdiff_t>(rest), buffer_.end());
    buffer_.resize(buffer_.size() - rest);
    block.Data = buffer_.data();
    block.Length = static_cast<uint32_t>(buffer_.size());
    block.PositionMs = format_.BytesToMS(bytesRead_);
    bytesRead_ += block.Length;
    DescribeAudio(block);
    return true;
}

bool BlockSource::OpenRendered(const XStr &path, const XWaveFormat &format)
{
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
