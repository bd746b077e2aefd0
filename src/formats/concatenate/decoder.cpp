/*
 * Plays the files of a list one after another through one inner decoder, so that the caller sees a
 * single stream. Open reads the list, opens its first file and takes that file's format as the
 * target. DecodeBlock passes on the blocks of the current file, shifts their positions and moves
 * to the next file when one ends, with a converter where the formats differ. Settings must arrive
 * before Open, since Set only stores them and a decoder gets them when it is loaded.
 */
#include "formats/concatenate/decoder.h"

#include "core/files/files.h"
#include "engine/bases/module_option.h"
#include "engine/join_list.h"
#include "engine/queries/audio_properties.h"
#include "engine/trace.h"

using Request = STDecoderOpenRequest;

bool clDecoder_Concat::Get(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Get");
    if (name == Property::Decodes && value.Index == 0) {
        value.Text1 = JoinListExtension;
        value.Text2 = L"Vellumsong Concatenate Source";
    } else if (name == Property::CanWriteIDTags) {
        value.Number = 0;
    } else if (name == Property::DecoderDescription) {
        value.Text1 = L"Concatenate Decoder";
    } else if (name == Property::FurtherContents) {
        value.Text1 = furtherContents_.Join(L"\r");
    } else {
        return name == Property::Unlisted;
    }
    return true;
}

bool clDecoder_Concat::Set(std::wstring_view name, STModuleValue &value)
{
    // These apply to the list itself, which supports none of them.
    const bool isForList =
        name == Property::SetDecodeRange || name == Property::IDTags || name == Property::ChangeIDTags;
    // Settings are kept in the order of their arrival, and a repeated one is not replaced:
    // LoadDecoder applies both, the later one last.
    if (!isForList)
        settings_.emplace_back(name, value);
    return false;
}

bool clDecoder_Concat::Open(Request &request)
{
    const EntryTrace trace(report_, "Open");
    current_.reset();
    if (request.Flags & Request::ExternalPackets)
        return Fail(L"Error cannot decode external-packet data.", "Open");
    if (!ReadList(request.FileName))
        return false;

    // A request of its own keeps the path of the list in request.FileName. OpenFile takes the
    // length and the format from the result, so AudioInfo is added.
    Request first;
    first.Flags = request.Flags | Request::AudioInfo;
    if (!OpenFile(0, first))
        return false;
    furtherContents_.Clear();
    AddFurtherContents(inner_);
    request.Info = first.Info;
    request.TagData = std::move(first.TagData);
    request.PropsData = std::move(first.PropsData);
    if (files_.Count() > 1) {   // the count is that of the first file
        NTag properties;
        properties.FromRaw(request.PropsData);
        properties.RemoveByName(L"Sample Count");
        request.PropsData = properties.ToRaw();
    }
    // This opens the further files one by one, so it happens only on request. Otherwise their
    // gains and further contents are not looked at either.
    if (request.Flags & Request::AudioInfo)
        request.Info.Lengthmsec += ExamineFurtherFiles(request);

    if (request.Flags & Request::PrepareDecode) {
        current_ = 0;
        advance_ = false;
        finishedMs_ = 0;
        targetFormat_ = sourceFormat_;
        converter_.reset();
    }
    return true;
}

bool clDecoder_Concat::ReadList(const XStr &path)
{
    StdReportDebug(L"Opening file '" + path + L"' for read access: ", report_, nullptr, false);
    if (path.IsEmpty())
        return Fail(L"Attempting to open null file path.", "Open");
    if (!LoadJoinList(path, files_))
        return Fail(FormatOpenFileError(path), "Open");
    // An empty list must fail here, because Open goes on to use files_[0].
    return !files_.IsEmpty() || Fail(L"Empty concatenate list, nothing to do.", "Open");
}

// Join lists can't contain other join lists, since one could contain itself.
bool clDecoder_Concat::LoadDecoder(const XStr &path, clQxDecoder &decoder, const STNStdReport &report)
{
    if (GetFileExtension(path).Equals(JoinListExtension, true) || !LoadDecoderForFile(path, decoder, report))
        return false;
    // The settings are passed on before the file is opened, since opening may depend on them.
    for (auto &[name, value] : settings_)
        decoder.Set(name, value);
    return true;
}

void clDecoder_Concat::AddFurtherContents(clQxDecoder &file)
{
    furtherContents_.Append(XStrList(file.GetText(Property::FurtherContents), L"\r"), false);
}

// Returns whether the file loses some of its audio in this format. How many bits the samples of a lossy file
// have depends only on its decoder.
static bool IsReducedTo(const XWaveFormat &target, const Request &file)
{
    const XWaveFormat format = file.Info;
    NTag properties;
    properties.FromRaw(file.PropsData);
    // With a target of 44.1 kHz and 16 bits, a 96 kHz file is reduced whatever its type, but a
    // 24-bit file only if it is lossless. Lossless float samples are reduced by an integer target
    // even if both have 32 bits.
    return format->nChannels > target->nChannels || format->nSamplesPerSec > target->nSamplesPerSec ||
           (IsLosslessSource(GetFileExtension(file.FileName), properties.GetValue(L"Audio Quality")) &&
            (format.ValidBits() > target.ValidBits() || (format.IsFloat() && !target.IsFloat())));
}

// Ignores files that can't be opened. DecodeBlock reports them later. The flags are those for the first file,
// since some decoders know all further contents only if they read the tags and prepare to decode.
int64_t clDecoder_Concat::ExamineFurtherFiles(Request &first)
{
    int64_t length = 0;
    NTag tags;
    tags.FromRaw(first.TagData);
    const XStr albumGain = tags.GetValue(L"replaygain_album_gain");
    bool hasOneGain = true;
    // A separate decoder leaves inner_ open at the first file.
    clQxDecoder decoder;
    for (size_t index = 1; index < files_.Count(); ++index) {
        Request request;
        request.FileName = files_[index];
        request.Flags = first.Flags;
        if (!LoadDecoder(files_[index], decoder, {}) || !decoder.Open(request))
            continue;
        length += request.Info.Lengthmsec;
        AddFurtherContents(decoder);
        NTag further;
        further.FromRaw(request.TagData);
        // If no file has an album gain, empty texts are compared and the result stays true. Files
        // skipped above have no say.
        hasOneGain = hasOneGain && further.GetValue(L"replaygain_album_gain") == albumGain;
        // sourceFormat_ still belongs to the first file here; Open copies it to targetFormat_ only
        // later.
        if (IsReducedTo(sourceFormat_, request))
            furtherContents_.Add(L"the full quality of '" + GetFileName(files_[index]) + L"'");
    }
    // The gain of the first file would make the others too loud.
    const auto isWrongGain = [&](const STInternalTag &element) {
        // The gain of a single track goes in any case. With album gains of -7 dB, -7 dB and -5 dB,
        // the album values go too.
        return element.Name.StartsWith(L"replaygain_", true) &&
               !(hasOneGain && element.Name.StartsWith(L"replaygain_album", true));
    };
    if (files_.Count() > 1 && std::erase_if(tags.Tags, isWrongGain) > 0)
        first.TagData = tags.ToRaw();
    return length;
}

bool clDecoder_Concat::OpenFile(size_t index, Request &request)
{
    request.FileName = files_[index];
    inner_.Destroy();
    STNStdReport report = report_;
    report.DamagedFile = request.FileName;
    if (!LoadDecoder(request.FileName, inner_, report))
        return Fail(L"Cannot join '" + request.FileName + L"': there is no decoder for its type.", "Open");
    if (!inner_.Open(request))
        return Fail(L"Cannot join '" + request.FileName + L"': it could not be opened.", "Open");
    currentMs_ = request.Info.Lengthmsec;
    sourceFormat_ = request.Info;
    return true;
}

bool clDecoder_Concat::OpenNextFile()
{
    // This must precede OpenFile, which overwrites currentMs_. After files of 3000 and 2000 ms,
    // the third one starts at 5000.
    finishedMs_ += currentMs_;
    converter_.reset();
    Request request;
    request.Flags = Request::PrepareDecode | Request::AudioInfo;
    if (!inner_.Close() || !OpenFile(++*current_, request))
        return false;
    if (sourceFormat_->nChannels == targetFormat_->nChannels &&
        !HaveSameSpeakers(sourceFormat_, targetFormat_))
        return Fail(L"Cannot join '" + files_[*current_] + L"': its channels are for other speakers.",
                    "Open");
    if (SameWaveFormat(sourceFormat_, targetFormat_))
        return true;
    conversionOptions_ = FormatConverterOptions();
    if (converter_.emplace().Setup(sourceFormat_, targetFormat_, conversionOptions_))
        return true;
    Fail(L"Failed to initialize audio conversion", "DecodeBlock");
    Fail(L" From: " + sourceFormat_.ToText(), "DecodeBlock");
    return Fail(L" To: " + targetFormat_.ToText(), "DecodeBlock");
}

bool clDecoder_Concat::DecodeBlock(STQxAudioBlock &block)
{
    // The change of files waits for the next call, because block.Data of the last one may point
    // into converter_, which OpenNextFile discards. The flag is cleared first, and a failure
    // resets current_, so a file that can't be opened is not tried again.
    if (current_ && std::exchange(advance_, false) && !OpenNextFile())
        current_.reset();
    if (!current_)
        return false;
    // The resampler may need several blocks before it returns audio. After an empty one, the worker would
    // wait for the source.
    do {
        if (!DecodeCurrentFile(block))
            return false;
    } while (converter_ && !block.Length && !block.Last);
    // Until here the block has the format of its file and a position within it. A block at 500 ms
    // in the second file, after one of 3000 ms, is given out at 3500 ms.
    targetFormat_.CopyToExtensible(block.Info.WFXEx);
    block.PositionMs += finishedMs_;
    // In a list of three files, the ends of the first two are hidden from the caller, and the
    // third one leaves Last set.
    advance_ = block.Last && *current_ + 1 < files_.Count();
    block.Last = block.Last && !advance_;
    return true;
}

bool clDecoder_Concat::DecodeCurrentFile(STQxAudioBlock &block)
{
    if (!inner_.DecodeBlock(block))
        return Fail(L"Cannot join '" + files_[*current_] + L"': it could not be decoded.", "DecodeBlock");
    if (const XWaveFormat format = block.Info; !SameWaveFormat(format, sourceFormat_)) {
        Fail(L"Unexpected audio format change", "DecodeBlock");
        Fail(L" Expected: " + sourceFormat_.ToText(), "DecodeBlock");
        return Fail(L" Got: " + format.ToText(), "DecodeBlock");
    }
    return !converter_ || Convert(block) ||
           Fail(L"Cannot join '" + files_[*current_] + L"': it could not be converted.", "DecodeBlock");
}

bool clDecoder_Concat::Convert(STQxAudioBlock &block)
{
    const XAudioBlock input(block.Data, block.Length, sourceFormat_, true);
    if (!converter_->Convert(input, targetFormat_, block.Last, conversionOptions_))
        return false;
    // The block now points into the converter's output and is valid only until the next conversion
    // or reset.
    block.Data = converter_->OutputBlock().Data();
    block.Length = converter_->OutputBlock().Used;
    return true;
}

bool clDecoder_Concat::Close(STQxEncoderFluid *)
{
    const EntryTrace trace(report_, "Close");
    // If no decoder is loaded, for instance because the list could not be read, closing counts as
    // successful.
    const bool closed = !inner_.IsCreated() || inner_.Close();
    inner_.Destroy();
    current_.reset();
    return closed;
}

bool clDecoder_Concat::SetPosition(int64_t)
{
    return Fail(L"SetPosition not supported", "SetPosition");
}

bool clDecoder_Concat::Fail(std::wstring_view message, const char *function) const
{
    StdReportError(message, report_, function);
    return false;
}
