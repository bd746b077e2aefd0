#include "formats/external/ffmpeg_process.h"

#include "core/byte_order.h"
#include "core/exceptions.h"
#include "net/media_file.h"
#include "net/net_stream.h"
#include "net/proxy_settings.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace
{

constexpr uint32_t LongestSilenceMs = 60000;

// ffmpeg goes by a file's contents, and some of its formats are scripts that name other files. Only these
// demuxers may take a source.
constexpr wchar_t Demuxers[] =
    L"aac,ac3,amr,amrnb,amrwb,asf,au,dts,dtshd,eac3,flac,matroska,mlp,mov,mp3,mpegts,"
    L"ogg,rm,shn,tak,truehd,tta,voc,vqf,wav";

XStrList AddressArguments(const XStr &url)
{
    XStrList arguments = {L"-protocol_whitelist", L"http,https,httpproxy,tcp,tls,crypto",
                          L"-format_whitelist"};
    arguments.Add(XStr(Demuxers) + L",hls");
    if (url.StartsWith(L"https:", true)) {
        arguments.Append(
            {L"-tls_verify", L"1"});   // against the system's certificates, unless others are named
        if (const char *const certificates = getenv("SSL_CERT_FILE"))
            arguments.Append({L"-ca_file", PathFromOS(certificates).c_str()});
    }
    const size_t colon = url.Text().find(L':');   // ffmpeg knows schemes in lower case only
    arguments.Append({L"-i", (XStr(url.Text().substr(0, colon)).Lower() + url.Text().substr(colon)).c_str()});
    return arguments;
}

XStrList FileArguments(const XStr &path)
{
    return {L"-protocol_whitelist",   L"file", L"-format_whitelist", Demuxers, L"-i",
            (L"file:" + path).c_str()};
}

XStrList MakeArguments(const FFmpegProcess::Setup &setup)
{
    XStrList arguments = {L"ffmpeg", L"-hide_banner", L"-nostats"};
    if (setup.StartSeconds > 0)
        arguments.Append({L"-ss", XStr::FromDouble(setup.StartSeconds, 6).c_str()});
    arguments.Append(XMediaFile::IsURL(setup.Source) ? AddressArguments(setup.Source)
                                                     : FileArguments(setup.Source));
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
    HelperSetup helper = {.CatchOutput = true,
                          .QuitDescriptor = setup.QuitDescriptor,
                          .LongestSilenceMs = LongestSilenceMs,
                          .Environment = {{"AV_LOG_FORCE_NOCOLOR", "1"}}};
    if (XMediaFile::IsURL(setup.Source)) {
        KL::checkInternetAccess();
        // Not as an argument, where every user could read the password.
        const XProxySettings proxy = XProxySettings::Load();
        helper.Environment["http_proxy"] = proxy.URL();
        helper.Environment["no_proxy"] = proxy.Exceptions();
    }
    if (!program_.Start(MakeArguments(setup), helper))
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
    if (program_.WasStopped() || program_.WasTooSlow())
        ThrowFailure();
    throw KL::invalid_input(PathToOS(program_.GetFailureText()));
}

void FFmpegProcess::ParseDiagnostics()
{
    for (const XStr &line : program_.TakeErrorLines())
        diagnostics_.parse(line);
}

XStr FFmpegProcess::ExactSampleCodec() const
{
    const ffmpegInputParser::Stream *const stream = diagnostics_.decodedStream();
    if (!stream)
        return {};
    // Lossy codecs decode to floating point, too.
    const bool storesFloat = stream->codec.StartsWith(L"pcm_") || stream->codec.StartsWith(L"wavpack");
    for (const XStr &parameter : stream->parameters) {
        if (parameter.StartsWith(L"s32")) {
            const size_t bracket = parameter.Text().find(L'(');   // "s32p (24 bit)"
            const long bits =
                bracket == std::wstring::npos ? 0 : wcstol(parameter.c_str() + bracket + 1, nullptr, 10);
            return bits == 0 || bits > 24 ? L"pcm_s32le" : bits > 16 ? L"pcm_s24le" : L"";
        }
        if (storesFloat && parameter.StartsWith(L"flt"))
            return L"pcm_f32le";
        if (storesFloat && parameter.StartsWith(L"dbl"))
            return L"pcm_f64le";
    }
    return {};
}

size_t FFmpegProcess::Read(uint8_t *buffer, size_t count)
{
    const size_t received = program_.Read(buffer, std::min<uint64_t>(count, bytesLeft_));
    bytesLeft_ -= received;
    if (received < count)
        Finish();
    return received;
}

void FFmpegProcess::Finish()
{
    const bool isComplete = program_.Finish(LongestSilenceMs);
    ParseDiagnostics();
    if (!isComplete)
        ThrowFailure();
    if (!diagnostics_.transferFailure.IsEmpty())
        throw std::runtime_error(PathToOS(diagnostics_.transferFailure));
}

void FFmpegProcess::ThrowFailure() const
{
    if (program_.WasStopped())
        throw KL::user_abort();
    throw std::runtime_error(PathToOS(program_.GetFailureText()));
}
