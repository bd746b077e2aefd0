#include "engine/worker/wrong_extension.h"

#include "core/files/file.h"
#include "core/files/paths.h"
#include "core/text/text_tools.h"
#include "engine/join_list.h"
#include "engine/module_lookup.h"

#include <algorithm>

namespace
{

// Returns the extension of the format that seems to begin with these bytes, or null.
const wchar_t *FindExtension(std::string_view head)
{
    constexpr struct {
        std::string_view Signature;
        const wchar_t *Extension;
        size_t Offset = 0;
    } formats[] = {
        {"RIFF", L".wav"},          {"FORM", L".aif"},
        {"caff", L".caf"},          {"fLaC", L".flac"},
        {"OpusHead", L".opus", 28}, {"OggS", L".ogg"},
        {"wvpk", L".wv"},           {"MAC ", L".ape"},
        {"ftyp", L".m4a", 4},       {"\x30\x26\xB2\x75", L".wma"},
        {"ID3", L".mp3"},           {"\xFF\xFA", L".mp3"},
        {"\xFF\xFB", L".mp3"},      {"\xFF\xF2", L".mp3"},
        {"\xFF\xF3", L".mp3"},      {"\xFF\xF1", L".aac"},
        {"\xFF\xF9", L".aac"},
    };
    for (const auto &format : formats)
        if (head.substr(std::min(format.Offset, head.size())).starts_with(format.Signature))
            return format.Extension;
    return nullptr;
}

bool CanDecodeAs(const wchar_t *extension, const XStr &path, const XStr &refusingDecoder)
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    return LoadDecoderForFile(extension, decoder, {}) && decoder.GetName() != refusingDecoder &&
           decoder.Open(request);
}

}   // namespace

XStr ExplainWrongExtension(const XStr &path, const XStr &decoder)
{
    char bytes[512];
    bool failed = false;
    XFile file;
    if (IsJoinList(path) || !file.OpenReadMedia(path))
        return {};
    const std::string_view head(bytes, file.Read(bytes, sizeof bytes, XFile::Where::Start, &failed));
    if (failed)
        return {};
    if (head.empty())
        return L" The file is empty.";
    if (const wchar_t *const extension = FindExtension(head))
        return CanDecodeAs(extension, path, decoder)
                   ? L" Its extension is wrong: it is a file of the type '" + XStr(extension) +
                         L"'. Rename it to '" + GetFileTitle(path) + extension + L"', then choose it again."
                   : XStr();
    return IsPlainText(head) ? XStr(L" It contains text instead of audio, for example a web page.") : XStr();
}
