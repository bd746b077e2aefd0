/*
 * Reads what a media file contains through the decoder of its format, and keeps the result as a
 * snapshot. infoForFile does the full reading, and the lite variants call it and then drop the
 * binary fields. A stamp of size and time is kept beside the data, so that isCurrent can compare
 * it with the file on disk later. An audio CD track has no file to read, so its info is computed
 * from its number of frames.
 */
#include "engine/queries/media_file_info.h"

#include "core/files/files.h"
#include "engine/listed_types.h"
#include "engine/module_lookup.h"

#include <algorithm>

QXMediaFileInfo QXMediaFileInfo::infoForFile(const XStr &path)
{
    QXMediaFileInfo info;
    info.url = path;
    info.lastModified = GetFileModificationTime(path);
    // The stamp is taken before the decoder reads the file. A change during the reading then makes
    // isCurrent return false, rather than going unnoticed.
    info.stamp_ = stampOf(path);
    info.readAudioInfo();
    return info;
}

QXMediaFileInfo::Stamp QXMediaFileInfo::stampOf(const XStr &path)
{
    // If the times can't be read, the stamp is a pair of zeros.
    FileTimes times = {};
    return GetFileTimes(path, times)
               ? Stamp(GetFileSize(path), times.Modified.tv_sec * 1'000'000'000 + times.Modified.tv_nsec)
               : Stamp();
}

bool QXMediaFileInfo::isCurrent() const
{
    return stampOf(url) == stamp_;
}

QXMediaFileInfo QXMediaFileInfo::readLiteInfoFromFile(const XStr &path)
{
    // pictureSize is already summed up here, so it survives the removal of the pictures.
    QXMediaFileInfo info = infoForFile(path);
    info.IDTags.RemoveInternal(0);
    info.IDTags.RemoveDataElements();
    return info;
}

QXMediaFileInfo QXMediaFileInfo::readLiteInfoFromOutput(const XStr &output, const XStr &source)
{
    QXMediaFileInfo info = readLiteInfoFromFile(output);
    const auto hasSeveralValues = [](const STInternalTag &field) { return field.Value.Contains(L"\r"); };
    // The source is opened only if some field of the output has several values, which saves a
    // second decoding in the usual case.
    if (std::ranges::none_of(info.IDTags.Tags, hasSeveralValues) || !FileExists(source))
        return info;
    const QXTag original = readLiteInfoFromFile(source).IDTags;
    for (STInternalTag &field : info.IDTags.Tags) {
        XStr joined = field.Value;
        joined.Replace(L"\r", L"/");
        // If the output reads as the two values A and B but the source has the single value "A/B",
        // the slash belongs to the name and is put back. If the source has two values as well,
        // they stay separate.
        if (original.GetValue(field.Name) == joined)
            field.Value = joined;
    }
    return info;
}

QXMediaFileInfo QXMediaFileInfo::cddaInfoWithLengthFrames(int64_t frames, const NTag &tags)
{
    constexpr int64_t frameBytes = 2352;
    XWaveFormat format(2, 44100, 16);
    // The channel mask exists only in the extensible format, so the conversion comes first.
    format.MakeExtensible();
    format.SetChannelMask(DefaultChannelMask(2));
    QXMediaFileInfo info;
    format.CopyToExtensible(info.AudioInfo.WFXEx);
    info.AudioInfo.bps = static_cast<int32_t>(format->nAvgBytesPerSec * 8);
    // For 75 frames this gives 1000 ms, and 75 * 2352 = 176400 bytes, which is one second of
    // 16-bit stereo at 44100 Hz.
    info.AudioInfo.Lengthmsec = frames * 1000 / 75;
    info.AudioInfo.FileSize = frames * frameBytes;
    info.IDTags = QXTag(tags);
    info.MediaProps.Add(L"codec", L"CDDA");
    return info;
}

void QXMediaFileInfo::readAudioInfo()
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = url;
    request.Flags =
        STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!LoadDecoderForFile(url, decoder, {}) || !decoder.Open(request))
        return;
    AudioInfo = request.Info;
    IDTags.FromRaw(request.TagData);
    MediaProps.FromRaw(request.PropsData);
    for (const STInternalTag &element : IDTags.Tags)
        if (IsAlbumArtName(element.Name))
            pictureSize += std::ssize(element.Data);

    const XStr extension = GetFileExtension(url);
    // The first type with the extension of the file wins, as formatName is no longer empty after
    // it.
    for (const ListedType &type : ListTypes(decoder))
        if (formatName.IsEmpty() && type.Extension.Equals(extension, true))
            formatName = type.Description;
}

std::set<XStr> QXMediaFileInfo::metaFilterValues(const XStr &field) const
{
    XStr value = IDTags.GetValue(field);
    if (value.IsEmpty() && field.Equals(L"album artist", true))
        value = IDTags.GetValue(L"artist");
    // This precedes the album case below, so files without an album are still grouped by artist,
    // as "Artist - [no album]".
    if (value.IsEmpty())
        value = L"[no " + field + L"]";
    if (field.Equals(L"album", true)) {
        // A compilation without an album artist gets no prefix. Its tracks by different artists
        // thus stay together under the album's name.
        const bool byTrackArtist = IDTags.GetValue(L"Album Artist").IsEmpty() && !IDTags.IsCompilation();
        const XStr artist = IDTags.GetFirstValue(byTrackArtist ? L"Artist" : L"Album Artist");
        if (!artist.IsEmpty())
            value = artist + L" - " + value;
    }
    // A field with several values puts the file in several groups, one for each distinct value.
    const XStrList entries(value, L"\r");
    std::set<XStr> values(entries.begin(), entries.end());
    values.erase(XStr());
    return values;
}
