#include "tasks/cue/cue_encoder.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "engine/batch.h"
#include "engine/child_converter.h"
#include "tasks/chosen_encoder.h"
#include "tasks/cue/cue_image.h"
#include "tasks/cue/cue_image_path.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace
{

NTag ReadTags(const XStr &path)
{
    XMem blob;
    if (!XFile::LoadFile(path, blob))
        throw std::runtime_error(FormatOpenFileError(path).ToUTF8());
    NTag tags;
    tags.FromRaw(blob);
    return tags;
}

// The tracks that were collected, each where it lies in the image.
std::vector<CueTrack> ListTracks(const XListElementValue &options, uint32_t batchId,
                                 const XWaveFormat &format)
{
    std::vector<CueTrack> tracks;
    int64_t bytes = 0;
    for (int number = 1; number <= MostCueTracks; ++number) {
        const int64_t size = GetFileSize(GetCueTrackPath(options, batchId, number));
        if (size <= 0)
            continue;
        NTag tags = ReadTags(XStr::Printf(L"%sMainTag-%d.bin", GetBatchFolder(batchId), number));
        const int64_t frame = bytes * CueFramesPerSecond / std::max<int64_t>(format->nAvgBytesPerSec, 1);
        tracks.push_back({number, frame + CuePregapFrames(number, tags), std::move(tags)});
        bytes += size;
    }
    return tracks;
}

}   // namespace

bool clDSP_CUEEncoder::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const XListElementValue options(value.Text2);
    const auto batchId = static_cast<uint32_t>(value.InValue);
    const bool made = MakeImage(options, batchId);
    for (int64_t track = 1; track <= MostCueTracks; ++track)
        DeleteFile(GetCueTrackPath(options, batchId, track));
    return made;
}

bool clDSP_CUEEncoder::MakeImage(const XListElementValue &options, uint32_t batchId) const
{
    const XStr batchFolder = GetBatchFolder(batchId);
    XMem format;
    STQxAudioInfo info;
    for (int64_t track = 1; track <= MostCueTracks; ++track)
        info.FileSize += GetFileSize(GetCueTrackPath(options, batchId, track));
    if (!XFile::LoadFile(batchFolder + L"AudioFormatSettings.bin", format) ||
        format.size() != sizeof info.WFXEx || !info.FileSize)
        return Fail(L"No track was collected for the CUE image.");
    std::memcpy(&info.WFXEx, format.data(), format.size());
    info.Lengthmsec = XWaveFormat(info).BytesToMS(info.FileSize);

    const NTag album = MakeCueImageTags(ReadTags(batchFolder + L"MainTag.bin"));
    const XStr path = GetCueImagePath(options, album, info);
    return Encode(options, batchId, album, path, info) &&
           WriteCueSheet(path, album, ListTracks(options, batchId, info));
}

bool clDSP_CUEEncoder::Encode(const XListElementValue &options, uint32_t batchId, const NTag &album,
                              const XStr &path, const STQxAudioInfo &info) const
{
    const ChosenEncoder encoder(options);
    ChildConversion conversion;
    conversion.Codec = encoder.Name;
    conversion.Options = encoder.Settings;
    conversion.Output = path;
    conversion.Tags = album;
    conversion.Format = info;
    conversion.LengthMs = info.Lengthmsec;
    clChildConverter child;
    if (!child.Start(conversion, report_))
        return false;
    XMem piece(1 << 16);
    for (int64_t track = 1; track <= MostCueTracks; ++track) {
        XFile samples;
        const XStr source = GetCueTrackPath(options, batchId, track);
        if (FileExists(source) && !samples.OpenRead(source))
            return Fail(FormatOpenFileError(source));
        for (int64_t left = samples.IsOpen() ? samples.GetSize() : 0; left > 0; left -= std::ssize(piece)) {
            const auto count = static_cast<size_t>(std::min<int64_t>(left, std::ssize(piece)));
            if (!samples.ReadExactly(piece.data(), count))
                return Fail(L"Error reading file '" + source + L"' : " + GetLastErrorText());
            if (!child.WriteAudio(piece.data(), count))
                return false;
        }
    }
    return child.Finish();
}

bool clDSP_CUEEncoder::WriteCueSheet(const XStr &image, const NTag &album,
                                     const std::vector<CueTrack> &tracks) const
{
    const XStr path = RemoveFileExtension(image) + L".cue";
    const XStr sheet = MakeCueSheet(image, album, tracks);
    // The image's name must stand there with the bytes that it has on the disk.
    const XStr name = GetFileName(image);
    const bool utf8 = ChosenOption(L"CodecOptions\\CUESheetUTF8") != 0 || name.ToAnsi() != PathToOS(name) ||
                      XStr::FromAnsi(sheet.ToAnsi()) != sheet;
    const std::string bytes = utf8 ? PathToOS(L"\uFEFF" + sheet) : sheet.ToAnsi();
    return XFile::WriteFileAtomic(path, bytes.data(), bytes.size()) ||
           Fail(L"Error writing to file '" + path + L"' : " + GetLastErrorText());
}
