#pragma once

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "engine/module_lookup.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "tags/tag.h"

#include <sys/mman.h>
#include <unistd.h>

// A temporary folder with its own settings, in which the modules read, write and convert files within the
// test process. Programs that use it must define BuiltInModules.
class ModuleFolder : public ScratchFolder
{
public:
    ModuleFolder()
    {
        XRegistry::SetFileLocation(Path("settings.json"), true);
        XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
    }
    ~ModuleFolder()
    {
        close(report_.hFileError);
        close(report_.hFileInfo);
    }

    // Absolute paths stay unchanged.
    XStr Path(const std::string &name) const { return PathFromOS(*this / name); }

    // Sets a module option, such as "Tagging\\WaveLISTPos".
    static void SetModuleOption(const wchar_t *settingsPath, uint32_t choice)
    {
        XStr key, name;
        XStr(settingsPath).SplitAt(L"\\", key, name);
        ASSERT_TRUE(
            XRegistry::SetDWORD(choice, name, SettingsHive, BuildSettingsKeyPath(L"\\" + key).c_str()));
    }

    // Return the messages of the modules since the last call.
    std::string TakeErrors() { return Take(report_.hFileError); }
    std::string TakeInformation() { return Take(report_.hFileInfo); }

    bool Open(clQxDecoder &decoder, const std::string &name, STDecoderOpenRequest &request) const
    {
        request.FileName = Path(name);
        request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo |
                        STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
        return (decoder.IsCreated() || LoadDecoderForFile(request.FileName, decoder, report_)) &&
               decoder.Open(request);
    }

    // Converts and tags a file in the same way as a conversion. Returns false if any error was reported.
    bool Convert(const std::string &from, const std::string &to, const wchar_t *encoderName,
                 const wchar_t *options = L"")
    {
        clQxDecoder decoder;
        clQxEncoder encoder;
        STDecoderOpenRequest source;
        if (!Open(decoder, from, source) || !LoadEncoder(encoderName, encoder, report_))
            return false;
        STQxEncoderFluid conversion;
        conversion.Source = source.FileName;
        conversion.Destination = conversion.FinalDestination = Path(to);
        conversion.Args = options;
        conversion.Info = &source.Info;
        conversion.TagData = source.TagData;
        conversion.PropsData = source.PropsData;
        bool converted = encoder.BeginConversion(conversion), writeTags = false;
        for (STQxAudioBlock block; converted && !block.Last;) {
            block = {};
            converted = decoder.DecodeBlock(block) && encoder.EncodeBlock(block);
        }
        converted = decoder.Close(&conversion) && converted;
        converted = encoder.EndConversion(conversion, writeTags) && converted;
        for (const STQxEncoderFluid::Companion &file : conversion.Companions)
            file.Written.IsEmpty() ? DeleteFile(file.Final) : RenameFile(file.Written, file.Final);
        NTag tags;
        tags.FromRaw(source.TagData);
        return converted && (!writeTags || WriteTags(to, tags)) &&
               lseek(report_.hFileError, 0, SEEK_CUR) == 0;
    }

    // Returns the samples of a range of frames as the engine gets them. Some decoders don't support ranges.
    XMem Decode(const std::string &name, int64_t first = 0, int64_t end = -1, int64_t seekTo = 0) const
    {
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        STModuleValue range;
        range.InValue = first;
        range.OutValue = end;
        XMem samples;
        const bool isWhole = first == 0 && end == -1;
        EXPECT_TRUE(LoadDecoderForFile(Path(name), decoder, report_) &&
                    (isWhole || decoder.Set(Property::SetDecodeRange, range)) &&
                    Open(decoder, name, request) && (seekTo == 0 || decoder.SetPosition(seekTo)));
        for (STQxAudioBlock block; !block.Last;) {
            block = {};
            if (!decoder.DecodeBlock(block)) {
                ADD_FAILURE() << name;
                break;
            }
            samples.insert(samples.end(), block.Data, block.Data + block.Length);
        }
        decoder.Close();   // reports errors of the file
        return samples;
    }

    NTag ReadTags(const std::string &name, NTag *properties = nullptr) const
    {
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        NTag tags;
        EXPECT_TRUE(Open(decoder, name, request)) << name;
        tags.FromRaw(request.TagData);
        if (properties)
            properties->FromRaw(request.PropsData);
        return tags;
    }
    bool WriteTags(const std::string &name, const NTag &tags) const
    {
        clQxDecoder decoder;
        return LoadDecoderForFile(Path(name), decoder, report_) && decoder.WriteTags(Path(name), tags);
    }
    bool DeleteTags(const std::string &name, const XStrList &names = {}) const
    {
        clQxDecoder decoder;
        return LoadDecoderForFile(Path(name), decoder, report_) && decoder.DeleteATag(Path(name), names);
    }

    // Returns a checksum of the samples that ffmpeg decodes. Its messages are ignored, since it also
    // complains about valid files.
    std::string Hash(const std::string &name) const
    {
        return Run("ffmpeg -v quiet -i '" + name + "' -map 0:a -c:a pcm_f64le -f md5 -");
    }

private:
    static std::string Take(int file)
    {
        std::string text(static_cast<size_t>(lseek(file, 0, SEEK_CUR)), 0);
        EXPECT_EQ(pread(file, text.data(), text.size(), 0), static_cast<ssize_t>(text.size()));
        lseek(file, 0, SEEK_SET);
        return text;
    }

    STNStdReport report_ = {memfd_create("errors", MFD_CLOEXEC), memfd_create("information", MFD_CLOEXEC), 0};
};
