#include "tasks/cue/cue_encoder.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "engine/batch.h"
#include "engine/child_converter.h"
#include "engine/module_lookup.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "tasks/chosen_encoder.h"
#include "tasks/cue/cue_image.h"
#include "tasks/cue/cue_sheet.h"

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

XStr MakeImagePath(const XListElementValue &options, const NTag &album, const STQxAudioInfo &info,
                   const XStr &extension)
{
    const auto option = [&](const wchar_t *name) { return ShowQuotes(options.Value(name), L"{qtcue}"); };
    const XStr pattern = option(L"filename");
    XStr folder = option(L"path");
    if (folder.IsEmpty())
        folder = GetKnownFolder(KnownFolder::Music);
    NTag variables = NamingVariablesFromTags(album);
    if (pattern.Contains(L"[unique]", true))
        NamingAddUniqueVariable(variables);
    NamingAddLengthVariables(variables, info.Lengthmsec);
    NamingAddEncoderVariables(variables, {});
    variables.Add(L"extension", extension.Mid(2));
    NamingAddDateVariables(variables, L"-");
    NamingAddAudioInfoVariables(variables, info);
    XStr name = ExpandNamingPattern(pattern, variables, {}, true);
    if (name.IsEmpty() || name.EndsWith(L"/"))
        name += L"CDImage";
    name.Replace(L"\"", L"'");   // which the sheet can't repeat
    return AppendSafePath(folder, name, FileNameReplacement()) + extension;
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

    NTag album = ReadTags(batchFolder + L"MainTag.bin");
    album.RemoveByName(L"Track");
    album.RemoveByName(L"title");
    const XStr path = MakeImagePath(options, album, info, GetEncoderExtension(ChosenEncoder(options).Name));
    return Encode(options, batchId, album, path, info) && WriteCueSheet(path, album, batchFolder);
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

bool clDSP_CUEEncoder::WriteCueSheet(const XStr &image, const NTag &album, const XStr &batchFolder) const
{
    const XStr path = RemoveFileExtension(image) + L".cue";
    const XStr sheet = MakeCueSheet(image, album, [&](int track) {
        return ReadTags(XStr::Printf(L"%sMainTag-%d.bin", batchFolder, track));
    });
    const bool utf8 =
        ChosenOption(L"CodecOptions\\CUESheetUTF8") != 0 || XStr::FromAnsi(sheet.ToAnsi()) != sheet;
    const std::string bytes = utf8 ? (L"\uFEFF" + sheet).ToUTF8() : sheet.ToAnsi();
    return XFile::WriteFileAtomic(path, bytes.data(), bytes.size()) ||
           Fail(L"Error writing to file '" + path + L"' : " + GetLastErrorText());
}
