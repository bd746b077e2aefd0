/*
 * Decodes a second file and joins it to audio that is held as a whole. OpenInsert supplies the
 * decoder and its format, AppendDecoded converts each block to the stream's format and writes it
 * behind the stream, and Process then moves it to the front if asked. If decoding fails halfway,
 * Process fails and the frames appended so far remain.
 */
#include "effects/time/insert_audio.h"

#include "audio/format_converter.h"
#include "core/files/files.h"
#include "effects/bases/option_values.h"
#include "engine/bases/module_option.h"
#include "engine/module_lookup.h"

static bool AppendDecoded(RenderedAudio &audio, clQxDecoder &decoder, const XWaveFormat &format)
{
    const XStr options = FormatConverterOptions();
    XAudioFormatConverter converter;
    if (!converter.Setup(format, audio.Format(), options))
        return false;
    for (STQxAudioBlock block; !block.Last;) {
        block = {};
        if (!decoder.DecodeBlock(block) ||
            !converter.Convert(XAudioBlock(block.Data, block.Length, format, true), audio.Format(),
                               block.Last, options))
            return false;
        audio.Write(audio.Frames(), converter.OutputBlock());
    }
    return decoder.Close();
}

bool clDSP_InsertAudio::Process(RenderedAudio &audio, const XListElementValue &options)
{
    enum Place { Before, After };
    const XStr path = options.Value(L"insertfile");
    const int64_t place = IntegerOption(options, L"insertpos"), streamFrames = audio.Frames();
    clQxDecoder decoder;
    XWaveFormat format;
    if (!OpenInsert(path, decoder, format))
        return false;
    // Any other position leaves the stream as it is, but only after the file could be opened.
    if (place != Before && place != After)
        return true;
    // Different channel counts are left to the converter; only an equal count with other speakers
    // is refused.
    if (format->nChannels == audio.Format()->nChannels && !HaveSameSpeakers(format, audio.Format()))
        return Fail(L"The channels of insert file '" + path + L"' are for other speakers.");
    if (!AppendDecoded(audio, decoder, format))
        return Fail(L"Error reading insert file '" + path + L"'");
    if (place == Before) {   // the length of the inserted audio was unknown until now
        const int64_t total = audio.Frames(), inserted = total - streamFrames;
        movesAudio_ = inserted > 0;
        // With 100 stream frames and 30 inserted ones, total is 130. The first copy, whose ranges
        // overlap, puts the stream at 30 and the insert at 130. The second brings the insert to 0,
        // and the frames from 130 on are dropped.
        audio.Copy(0, inserted, total);
        audio.Copy(total, 0, inserted);
        audio.Truncate(total);
    }
    return true;
}

bool clDSP_InsertAudio::OpenInsert(const XStr &path, clQxDecoder &decoder, XWaveFormat &format) const
{
    if (!FileExists(path))
        return Fail(L"Error opening insert file (does not exist) '" + path + L"'");
    if (!LoadDecoderForFile(path, decoder, report_))
        return Fail(L"Failed to find decoder to read insert file '" + path + L"'");
    decoder.Set(Property::ForceNoneDOP);   // DSD over PCM is no sound
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    const bool opened = decoder.Open(request) || Fail(L"Failed to open insert file '" + path + L"'");
    StdReportInfo(L"Finished opening insert file '" + path + L"'", report_);
    format = request.Info;
    return opened;
}
