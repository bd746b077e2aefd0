#include "formats/external/ffmpeg_process.h"

#include "core/byte_order.h"
#include "core/exceptions.h"
#include "net/media_file.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t LongestSilenceMs = 60000;

// ffmpeg goes by a file's contents, and some of its formats are scripts that name other files. Only these
// demuxers may take a source.
constexpr wchar_t Demuxers[] =
    L"aac,ac3,amr,amrnb,amrwb,asf,au,dts,dtshd,eac3,flac,matroska,mlp,mov,mp3,mpegts,"
    L"ogg,rm,shn,tak,truehd,tta,voc,vqf,wav";

// TLS is left out, so that secure addresses are reached through the relay only.
XStrList AddressArguments(const XStr &localURL)
{
    return {L"-protocol_whitelist",
            L"http,tcp,crypto",
            L"-format_whitelist",
            (XStr(Demuxers) + L",hls").c_str(),
            L"-i",
            localURL.c_str()};
}

XStrList FileArguments(const XStr &path)
{
    return {L"-protocol_whitelist",   L"file", L"-format_whitelist", Demuxers, L"-i",
            (L"file:" + path).c_str()};
}

XStrList MakeArguments(const FFmpegProcess::Setup &setup, const XStrList &input)
{
    // Without the last option checksums in the file are not looked at.
    XStrList arguments = {L"ffmpeg", L"-hide_banner", L"-nostats", L"-err_detect", L"crccheck"};
    if (setup.StartSeconds > 0)
        arguments.Append({L"-ss", XStr::FromDouble(setup.StartSeconds, 6).c_str()});
    if (setup.StaysClose)
        arguments.Append({L"-threads", L"1"});
    arguments.Append(input);
    if (!setup.SampleCodec.IsEmpty())
        arguments.Append({L"-c:a", setup.SampleCodec.c_str()});
    // Without the option every packet, which may be 40 samples, is a write of its own.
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
                                .MayRunAhead = !setup.StaysClose,
                                .QuitDescriptor = setup.QuitDescriptor,
                                .LongestSilenceMs = LongestSilenceMs,
                                .Environment = {{"AV_LOG_FORCE_NOCOLOR", "1"}, {"no_proxy", "*"}}};
    const XStrList input =
        XMediaFile::IsURL(setup.Source)
            ? AddressArguments(PathFromOS(relay_.emplace().LocalURL(PathToOS(setup.Source))))
            : FileArguments(setup.Source);
    if (!program_.Start(MakeArguments(setup, input), helper))
        ThrowFailure();
    ReadHeader();
    ParseDiagnostics();   // the input is described before any output is written
}

void FFmpegProcess::ReadHeader()
{
    constexpr size_t IdSize = 16, ChunkHeaderSize = 24, ShortestFormat = 16, LongestPayload = 65536;
    if (!IsChunk(ReadHeaderBytes(ChunkHeaderSize), "riff") || !IsChunk(ReadHeaderBytes(IdSize), "wave"))
        throw KL::invalid_input();
    for (;;) {
        const XMem header = ReadHeaderBytes(ChunkHeaderSize);
        const uint64_t size = ReadLittleEndian<uint64_t>(&header[IdSize]);
        if (size < ChunkHeaderSize)
            throw KL::invalid_input();
        bytesLeft_ = size - ChunkHeaderSize;
        if (IsChunk(header, "data"))
            break;
        if (bytesLeft_ > LongestPayload)
            throw KL::invalid_input();
        const XMem payload = ReadHeaderBytes((bytesLeft_ + 7) / 8 * 8);
        if (IsChunk(header, "fmt ") && bytesLeft_ >= ShortestFormat)
            format_.SetSized(payload.data(), bytesLeft_);
    }
    if (format_->nBlockAlign == 0 || format_->nSamplesPerSec == 0)
        throw KL::invalid_input();
}

XMem FFmpegProcess::ReadHeaderBytes(size_t count)
{
    XMem bytes(count);
    if (program_.Read(bytes.data(), count) == count)
        return bytes;
    program_.Finish(LongestSilenceMs);
    if (program_.WasStopped() || program_.WasTooSlow() || !TransferFailure().empty())
        ThrowFailure();
    throw KL::invalid_input(PathToOS(program_.GetFailureText()));
}

void FFmpegProcess::ParseDiagnostics()
{
    constexpr size_t noOutput = 0;   // what is said about audio far ahead can wait
    for (const XStr &line : program_.TakeErrorLines(noOutput))
        diagnostics_.parse(line);
}

size_t FFmpegProcess::Read(uint8_t *buffer, size_t count)
{
    const size_t received = program_.Read(buffer, std::min<uint64_t>(count, bytesLeft_));
    bytesLeft_ -= received;
    bytesRead_ += received;
    if (received < count)
        Finish();
    else
        ParseDiagnostics();
    return received;
}

void FFmpegProcess::Finish()
{
    const bool isComplete = program_.Finish(LongestSilenceMs);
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
