#include "formats/external/ffmpeg_process.h"

#include "core/byte_order.h"
#include "core/exceptions.h"
#include "net/media_file.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t MaxSilenceMs = 60000;   // ffmpeg is ended if it writes nothing for a minute

// ffmpeg recognises formats by the contents of a file. Some of its formats are scripts that can include any
// other file, so only these demuxers are allowed.
constexpr wchar_t Demuxers[] =
    L"aac,ac3,amr,amrnb,amrwb,asf,au,dts,dtshd,eac3,flac,matroska,mlp,mov,mp3,mpegts,"
    L"ogg,rm,shn,tak,truehd,tta,voc,vqf,wav";

// TLS is not in the list, so that ffmpeg can open secure addresses only through the relay.
XStrList AddressArguments(const XStr &localURL)
{
    return {L"-protocol_whitelist",
            L"http,tcp,crypto",
            L"-format_whitelist",
            (XStr(Demuxers) + L",hls").c_str(),
            L"-i",
            localURL.c_str()};
}

XStrList FileArguments(const XStr &path, int64_t end)
{
    const XStr part = end ? L"subfile,,start,0,end," + XStr::FromInt64(end) + L",,:" : XStr();
    return {L"-protocol_whitelist",
            end ? L"file,subfile" : L"file",
            L"-format_whitelist",
            Demuxers,
            L"-i",
            (part + L"file:" + path).c_str()};
}

// Fills the gaps before, between and after the decoded frames.
XStr PauseFilter(const FFmpegProcess::Setup &setup)
{
    const auto startMs = static_cast<int64_t>(setup.StartSeconds * 1000);
    return L"aresample=async=1:min_hard_comp=0.01:first_pts=0,apad=whole_dur=" +
           XStr::FromInt64(std::max<int64_t>(setup.LengthWithPausesMs - startMs, 0)) + L"ms,";
}

XStrList MakeArguments(const FFmpegProcess::Setup &setup, const XStrList &input)
{
    // -err_detect crccheck is needed for ffmpeg to check the checksums in the file.
    XStrList arguments = {L"ffmpeg", L"-hide_banner", L"-nostats", L"-err_detect", L"crccheck"};
    if (setup.StartSeconds > 0)
        arguments.Append({L"-ss", XStr::FromDouble(setup.StartSeconds, 6).c_str()});
    if (setup.LimitsReadAhead)
        arguments.Append({L"-threads", L"1"});
    arguments.Append(input);
    // ffmpeg converts the audio to the format of its start, without a message. But it builds its filters anew
    // whenever the format changes, so these describe the first frame of each format.
    XStr filters = L"asplit[a],aselect=eq(n\\,0),ashowinfo,anullsink;[a]anull";
    if (setup.LengthWithPausesMs > 0) {
        filters = PauseFilter(setup) + filters;
        arguments.Append({L"-max_error_rate", L"1"});   // a recording may have more pauses than speech
    }
    arguments.Append({L"-af", filters.c_str()});
    if (!setup.SampleCodec.IsEmpty())
        arguments.Append({L"-c:a", setup.SampleCodec.c_str()});
    // -flush_packets 0 avoids a separate write for each packet, which may have as few as 40 samples.
    arguments.Append({L"-flush_packets", L"0", L"-f", L"w64", L"-"});
    return arguments;
}

bool IsChunk(const XMem &header, const char *name)
{
    return std::memcmp(header.data(), name, 4) == 0;
}

}   // namespace

FFmpegProcess::FFmpegProcess(const Setup &setup)
{
    const HelperSetup helper = {.CatchOutput = true,
                                .MayRunAhead = !setup.LimitsReadAhead,
                                .QuitDescriptor = setup.QuitDescriptor,
                                .OutputTimeoutMs = MaxSilenceMs,
                                .Environment = {{"AV_LOG_FORCE_NOCOLOR", "1"}, {"no_proxy", "*"}}};
    const XStrList input =
        XMediaFile::IsURL(setup.Source)
            ? AddressArguments(PathFromOS(relay_.emplace().LocalURL(PathToOS(setup.Source))))
            : FileArguments(setup.Source, setup.End);
    if (!program_.Start(MakeArguments(setup, input), helper))
        ThrowFailure();
    ReadHeader();
    ParseDiagnostics();   // ffmpeg describes the input before it writes any output
}

void FFmpegProcess::ReadHeader()
{
    constexpr size_t idSize = 16, chunkHeaderSize = 24, minFormatSize = 16, maxPayloadSize = 65536;
    if (!IsChunk(ReadHeaderBytes(chunkHeaderSize), "riff") || !IsChunk(ReadHeaderBytes(idSize), "wave"))
        throw KL::invalid_input();
    for (;;) {
        const XMem header = ReadHeaderBytes(chunkHeaderSize);
        const uint64_t size = ReadLittleEndian<uint64_t>(&header[idSize]);
        if (size < chunkHeaderSize)
            throw KL::invalid_input();
        remainingBytes_ = size - chunkHeaderSize;
        if (IsChunk(header, "data"))
            break;
        if (remainingBytes_ > maxPayloadSize)
            throw KL::invalid_input();
        const XMem payload = ReadHeaderBytes((remainingBytes_ + 7) / 8 * 8);
        if (IsChunk(header, "fmt ") && remainingBytes_ >= minFormatSize)
            format_.SetSized(payload.data(), remainingBytes_);
    }
    if (format_->nBlockAlign == 0 || format_->nSamplesPerSec == 0)
        throw KL::invalid_input();
}

XMem FFmpegProcess::ReadHeaderBytes(size_t count)
{
    XMem bytes(count);
    if (program_.Read(bytes.data(), count) == count)
        return bytes;
    (void)program_.Finish(MaxSilenceMs);   // its failure is reported below
    if (program_.WasStopped() || program_.WasTooSlow() || !TransferFailure().empty())
        ThrowFailure();
    throw KL::invalid_input(PathToOS(program_.GetFailureText()));
}

void FFmpegProcess::ParseDiagnostics()
{
    constexpr size_t noOutput = 0;   // does not wait for messages that come later
    for (const XStr &line : program_.TakeErrorLines(noOutput))
        diagnostics_.parse(line);
}

size_t FFmpegProcess::Read(uint8_t *buffer, size_t count)
{
    const size_t received = program_.Read(buffer, std::min<uint64_t>(count, remainingBytes_));
    remainingBytes_ -= received;
    bytesRead_ += received;
    if (received < count)
        Finish();
    else
        ParseDiagnostics();
    return received;
}

void FFmpegProcess::Finish()
{
    const bool isComplete = program_.Finish(MaxSilenceMs);
    ParseDiagnostics();
    if (!isComplete || !TransferFailure().empty())
        ThrowFailure();
}

std::string FFmpegProcess::TransferFailure() const
{
    const std::string failure = relay_ ? relay_->Failure() : "";
    return failure.empty() ? PathToOS(diagnostics_.transferFailure) : failure;
}

void FFmpegProcess::ThrowFailure() const
{
    if (program_.WasStopped())
        throw KL::user_abort();
    const std::string failure = TransferFailure();
    throw std::runtime_error(failure.empty() ? PathToOS(program_.GetFailureText()) : failure);
}
