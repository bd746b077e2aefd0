#include "effects/format/hdcd.h"

#include "core/exceptions.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process/helper_program.h"

#include <algorithm>

bool DecodeHDCDFile(const XStr &input, const XStr &output, int quitDescriptor)
{
    XStrList arguments(L"ffmpeg -hide_banner -nostdin -nostats -v info -y -f s16le -ar 44100 -ac 2 -i", L" ");
    arguments.Add(L"file:" + input);
    arguments.Append({L"-af", L"hdcd", L"-f", L"s24le"});
    arguments.Add(L"file:" + output);
    HelperProgram ffmpeg;
    // It gives a verdict even when it has failed.
    if (!ffmpeg.Start(arguments, {.QuitDescriptor = quitDescriptor}) || !ffmpeg.Finish()) {
        if (ffmpeg.WasStopped())
            throw KL::user_abort();
        throw std::runtime_error((L"Error running HDCD: " + ffmpeg.GetFailureText()).ToUTF8());
    }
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
    if (GetFileSize(decoded) != audio.Frames() * format->nBlockAlign)
        return Fail(L"Error running HDCD, lack of disc space?");
    if (!audio.ReplaceWith(decoded, format))
        return Fail(L"Error moving temp HDCD to final.");
    StdReportInfo(L"HDCD Track Detected", report_);
    if (options.Contains(L"6DBAmp"))
        audio.Multiply(2);
    return true;
}
