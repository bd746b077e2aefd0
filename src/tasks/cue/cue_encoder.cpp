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

// The tracks that were collected, each where it lies in the image. A hidden track, number 0, is the gap
// before track 1, and takes the place of the silence with which that one begins.
CueImageLayout LayOut(const XListElementValue &options, uint32_t batchId, const XWaveFormat &format)
{
    CueImageLayout image;
    const int64_t bytesPerSecond = std::max<int64_t>(format->nAvgBytesPerSec, 1);
    for (int number = 0; number <= MostCueTracks; ++number) {
        const XStr path = GetCueTrackPath(options, batchId, number);
        const int64_t size = GetFileSize(path);
        if (size <= 0)
            continue;
        NTag tags = ReadTags(XStr::Printf(L"%sMainTag-%d.bin", GetBatchFolder(batchId), number));
        const int64_t silence =
            format.AlignBytes(CuePregapFrames(number, tags) * bytesPerSecond / CueFramesPerSecond);
        const int64_t skipped = image.Pieces.empty() ? 0 : std::min(silence, size);
        const int64_t frame = image.Bytes * CueFramesPerSecond / bytesPerSecond;
        if (number > 0)
            image.Tracks.push_back(
                {number, frame + (skipped ? 0 : CuePregapFrames(number, tags)), std::move(tags)});
        image.Pieces.push_back({path, skipped, size - skipped});
        image.Bytes += size - skipped;
    }
    return image;
}

}   // namespace

bool clDSP_CUEEncoder::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const XListElementValue options(value.Text2);
    const auto batchId = static_cast<uint32_t>(value.InValue);
    const bool made = MakeImage(options, batchId);
    DeleteCueTracks(options, batchId);
    return made;
}

bool clDSP_CUEEncoder::MakeImage(const XListElementValue &options, uint32_t batchId) const
{
    const XStr batchFolder = GetBatchFolder(batchId);
    XMem format;
    STQxAudioInfo info;
    CueImageLayout image;
    if (XFile::LoadFile(batchFolder + L"AudioFormatSettings.bin", format) &&
        format.size() == sizeof info.WFXEx) {
        std::memcpy(&info.WFXEx, format.data(), format.size());
        image = LayOut(options, batchId, info);
    }
    if (image.Tracks.empty())
        return Fail(L"No track was collected for the CUE image.");
    info.FileSize = image.Bytes;
    info.Lengthmsec = XWaveFormat(info).BytesToMS(info.FileSize);

    const NTag album = MakeCueImageTags(ReadTags(batchFolder + L"MainTag.bin"));
    const XStr path = GetCueImagePath(options, album, info);
    return Encode(options, image, album, path, info) && WriteCueSheet(path, album, image.Tracks);
}

bool clDSP_CUEEncoder::Encode(const XListElementValue &options, const CueImageLayout &image,
                              const NTag &album, const XStr &path, const STQxAudioInfo &info) const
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
    for (const auto &[source, start, size] : image.Pieces) {
        XFile samples;
        if (!samples.OpenRead(source) || !samples.Seek(start))
            return Fail(FormatOpenFileError(source));
        for (int64_t left = size; left > 0; left -= std::ssize(piece)) {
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
