/*
 * Sends CD audio through ffmpeg's HDCD filter and replaces it only if HDCD is found.
 * DecodeHDCDFile feeds the input to the program's pipe, collects the output in a second file and
 * reads the verdict from the program's log. The effect checks the format before that, and the size
 * of the result before it swaps the files.
 */
#include "effects/format/hdcd.h"

#include "audio/integer_samples.h"
#include "audio/pcm_file.h"
#include "core/exceptions.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process/helper_program.h"

#include <algorithm>

namespace
{

[[noreturn]] void Throw(const XStr &why)
{
    throw std::runtime_error((L"Error running HDCD: " + why).ToUTF8());
}

// Writes all complete samples that the decoder has returned so far.
void WriteDecoded(HelperProgram &decoder, XMem &pending, PcmFile &output)
{
    const XMem received = decoder.TakeOutput();
    pending.insert(pending.end(), received.begin(), received.end());
    std::vector<int32_t> samples(pending.size() / sizeof(int32_t));
    UnpackSamples(pending.data(), samples.size(), 32, samples.data());
    // Bytes of an incomplete sample wait for the next call: of 10 bytes, 8 become two samples and
    // 2 stay.
    pending.erase(pending.begin(), pending.end() - std::ssize(pending) % 4);
    if (!output.Write(samples))
        Throw(GetLastErrorText());
}

}   // namespace

bool DecodeHDCDFile(const XStr &inputPath, const XStr &outputPath, int quitDescriptor)
{
    std::optional<PcmFile> input = PcmFile::OpenRead(inputPath, 16);
    std::optional<PcmFile> output = input ? PcmFile::OpenWrite(outputPath, 20) : std::nullopt;
    if (!output)
        Throw(GetLastErrorText());
    const XStrList arguments(L"ffmpeg -hide_banner -nostats -v info -f s32le -ar 44100 -ac 2 -i pipe:0 "
                             L"-af hdcd -f s32le pipe:1",
                             L" ");
    HelperProgram ffmpeg;
    bool isRunning =
        ffmpeg.Start(arguments, {.FeedInput = true, .CatchOutput = true, .QuitDescriptor = quitDescriptor});
    std::vector<int32_t> samples(1 << 16);
    XMem pending;
    // An empty count is a read error and differs from 0, so it enters the loop and throws; 0 ends
    // the input.
    for (std::optional<size_t> count; isRunning && (count = input->Read(samples)) != 0;) {
        if (!count)
            Throw(GetLastErrorText());
        isRunning = ffmpeg.Write(samples.data(), *count * sizeof(int32_t));
        WriteDecoded(ffmpeg, pending, *output);
    }
    // ffmpeg prints its HDCD report even when it has failed, so its exit status decides.
    if (!ffmpeg.Finish() || !isRunning) {
        // A stop also ends up in this branch, so it must be tested before a failure is reported.
        if (ffmpeg.WasStopped())
            throw KL::user_abort();
        Throw(ffmpeg.GetFailureText());
    }
    // The program can still return audio while it finishes, so the last output is fetched only
    // now.
    WriteDecoded(ffmpeg, pending, *output);
    if (!output->Close())
        Throw(GetLastErrorText());
    return std::ranges::any_of(ffmpeg.TakeErrorLines(),
                               [](const XStr &line) { return line.Contains(L"] HDCD detected: yes"); });
}

bool clDSP_HDCD::Process(RenderedAudio &audio, const XListElementValue &options)
{
    XWaveFormat format = audio.Format();
    if (!SameWaveFormat(format, XWaveFormat(2, 44100, 16)) || !audio.Frames())
        return true;
    const XTempFileNoCreate decoded(audio.Path() + L".tmp");
    if (!DecodeHDCDFile(audio.Path(), decoded, audio.QuitEvent().Descriptor()))
        return true;
    format.SetBitsPerSample(24);
    // Three bytes per sample make 6 per frame, so 1000 frames must give 6000 bytes; a cut-off file
    // is refused here.
    if (GetFileSize(decoded) != audio.Frames() * format->nBlockAlign)
        return Fail(L"Error running HDCD, lack of disc space?");
    if (!audio.ReplaceWith(decoded, format))
        return Fail(L"Error moving temp HDCD to final.");
    StdReportInfo(L"HDCD Track Detected", report_);
    // Must follow the replacement, as it is the decoded audio that gets doubled.
    if (options.Contains(L"6DBAmp"))
        audio.Multiply(2);
    return true;
}
