/*
 * At the end of a batch, picks one of two sounds by whether a file failed, and hands it to an
 * external player that runs on by itself.
 */
#include "effects/actions/play_sound.h"

#include "core/files/files.h"
#include "core/process/helper_program.h"
#include "engine/batch_files.h"

#include <algorithm>

// Child processes end with this process. So setsid starts the player in a session of its own, where it can
// finish.
static bool PlaySoundFile(const XStr &path)
{
    const XStr starter = FindHelperProgram(L"setsid"), player = FindHelperProgram(L"ffmpeg");
    // The prefix keeps ffmpeg from taking a colon in the path for a protocol.
    const XStr input = L"file:" + MakeAbsolutePath(path);
    XWorkerProcess process;
    // With --fork, setsid returns without waiting for the player, so Wait doesn't last as long as
    // the sound.
    return FileExists(path) &&
           process.Start({starter.c_str(), L"--fork", player.c_str(), L"-nostdin", L"-v", L"quiet", L"-i",
                          input.c_str(), L"-vn", L"-f", L"alsa", L"default"},
                         0) &&
           process.Wait(WaitForever);
}

bool clDSP_PlaySoundAfterConversion::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const FinishedBatch batch(value);
    XStr sound = batch.Options.Value(L"error");
    // Without an "error" sound, a batch with failed files gets "play", too.
    if (sound.IsEmpty() || std::ranges::none_of(batch.Files, &STPassDSPListFiles::conversionhaderrors))
        sound = batch.Options.Value(L"play");
    if (!sound.IsEmpty() && !PlaySoundFile(sound))
        StdReportInfo(L"Could not play '" + sound + L"' : " + GetLastErrorText(), report_);
    return true;
}
