/*
 * Explains a refused file by its content instead of its name. The first 512 bytes are compared
 * with known audio signatures, and a match counts only if another decoder can really open the
 * file. Whatever stays uncertain gives an empty text, so that the user gets no wrong advice.
 */
#include "engine/worker/wrong_extension.h"

#include "core/files/file.h"
#include "core/files/paths.h"
#include "core/text/text_tools.h"
#include "engine/audio_signatures.h"
#include "engine/join_list.h"
#include "engine/module_lookup.h"

namespace
{

bool CanDecodeAs(const wchar_t *extension, const XStr &path, const XStr &refusingDecoder)
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    // The decoder that has just refused the file is ruled out by name, since suggesting its own
    // type would not help.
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
    // For "song.mp3" with the signature of ".flac", the advice is to rename it to "song.flac". A
    // signature without a decoder that opens the file gives no sentence.
    if (const wchar_t *const extension = FindAudioExtension(head))
        return CanDecodeAs(extension, path, decoder)
                   ? L" Its extension is wrong: it is a file of the type '" + XStr(extension) +
                         L"'. Rename it to '" + GetFileTitle(path) + extension + L"', then choose it again."
                   : XStr();
    return IsPlainText(head) ? XStr(L" It contains text instead of audio, for example a web page.") : XStr();
}
