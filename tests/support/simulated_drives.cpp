/*
 * Represents drives and discs as files in a temporary folder, and their existence is the state:
 * srN.drive stands for a connected drive, srN.cue for the disc in it. Insert writes the image
 * before the sheet that names it, so a program that sees the sheet finds a complete image. The
 * samples depend only on the seed, the frame address and the track layout, so tests can compute
 * the audio they expect from the same SimulatedDisc.
 */
#include "support/simulated_drives.h"

#include "support/simulated_drive/library.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace
{

constexpr int FrameBytes = 2352;
constexpr int SessionGap = 11400;
constexpr int SilentEdgeFrames = 3;

// Replaces the file atomically, because programs read it at any time.
void WriteAtomically(const std::string &path, std::string_view bytes)
{
    // The temporary stream is closed at the end of this statement, so the bytes are in the file
    // before the rename makes them visible.
    std::ofstream(path + ".new", std::ios::binary) << bytes;
    fs::rename(path + ".new", path);
}

std::string IndexLine(size_t number, int frame)
{
    char line[64];
    // A second has 75 frames and a minute 4500, so frame 11400 becomes 02:32:00.
    std::snprintf(line, sizeof line, "    INDEX %02zu %02d:%02d:%02d\n", number, frame / 4500,
                  frame / 75 % 60, frame % 75);
    return line;
}

std::string Line(const std::string &keyword, const std::string &value)
{
    return value.empty() ? "" : keyword + " \"" + value + "\"\n";
}

}   // namespace

int SimulatedDisc::Start(size_t track) const
{
    // The session gap counts only for the last track: with three default tracks, Start(3) is 300,
    // or 11700 if that track is a second session.
    int frame = LastTrackIsSecondSession && track == Tracks.size() ? SessionGap : 0;
    for (size_t i = 0; i + 1 < track; ++i)
        frame += Tracks[i].Gap + Tracks[i].Frames;
    return frame + Tracks[track - 1].Gap;
}

int SimulatedDisc::End(size_t track) const
{
    // Tracks count from 1, so Tracks[track] is the following one. The gap before a data track is
    // not part of the audio.
    const bool audioFollows = track < Tracks.size() && !Tracks[track].IsData;
    return Start(track) + Tracks[track - 1].Frames + (audioFollows ? Tracks[track].Gap : 0);
}

std::vector<uint8_t> SimulatedDisc::Audio(int startFrame, int endFrame) const
{
    size_t lastAudio = Tracks.size();
    while (lastAudio > 1 && Tracks[lastAudio - 1].IsData)
        --lastAudio;
    const int edge = NoiseToTheEdges ? 0 : SilentEdgeFrames;
    std::vector<uint8_t> audio(static_cast<size_t>(endFrame - startFrame) * FrameBytes);
    // Frames outside these limits keep the zeros of the vector. The default disc of 450 frames has
    // noise in frames 3 to 446. A seed of 0 ends the loop at once.
    for (int frame = std::max(startFrame, edge); Seed && frame < std::min(endFrame, End(lastAudio) - edge);
         ++frame) {
        // Every frame seeds its own generator from its absolute address, so the samples don't
        // depend on where the requested range starts. Insert relies on this when it writes the
        // image in pieces.
        uint64_t state = (uint64_t{Seed} << 32 | static_cast<unsigned>(frame)) * 0x9E3779B97F4A7C15;
        for (int at = 0; at < FrameBytes; at += 2) {
            state = state * 6364136223846793005 + 1442695040888963407;
            const auto sample = static_cast<int16_t>(static_cast<int64_t>(state) >> 52);   // at a low volume
            std::memcpy(&audio[static_cast<size_t>(frame - startFrame) * FrameBytes + at], &sample, 2);
        }
    }
    return audio;
}

SimulatedDrives::SimulatedDrives() : folder_(fs::temp_directory_path() / "vellumsong-drives-XXXXXX")
{
    folder_ = mkdtemp(folder_.data());
    SetSimulatedDrivesFolder(folder_.c_str());
}

SimulatedDrives::~SimulatedDrives()
{
    fs::remove_all(folder_);
}

std::string SimulatedDrives::PathOf(int drive, const char *extension) const
{
    return folder_ + "/sr" + std::to_string(drive) + extension;
}

void SimulatedDrives::Attach(int drive, const std::string &options) const
{
    WriteAtomically(PathOf(drive, ".drive"), options);
}

void SimulatedDrives::Detach(int drive) const
{
    fs::remove(PathOf(drive, ".drive"));
}

void SimulatedDrives::Insert(int drive, const SimulatedDisc &disc) const
{
    // A new name for each disc leaves the previous image intact for programs that still read it.
    const std::string image = "disc" + std::to_string(++discs_) + ".bin";
    std::string sheet = Line("CATALOG", disc.UPC) + Line("CDTEXTFILE", disc.CDTextFile) +
                        Line("TITLE", disc.Title) + Line("PERFORMER", disc.Artist) + "FILE \"" + image +
                        "\" BINARY\n";
    // Counts positions within the image, so unlike Start it leaves out the session gap.
    int frame = 0;
    size_t number = 0;
    for (const SimulatedDisc::Track &track : disc.Tracks) {
        if (++number == disc.Tracks.size() && disc.LastTrackIsSecondSession)
            sheet += "  REM SESSION 02\n";
        sheet += "  TRACK " + std::to_string(number) + (track.IsData ? " MODE1/2352\n" : " AUDIO\n") +
                 Line("    TITLE", track.Title) + Line("    PERFORMER", track.Artist) +
                 Line("    ISRC", track.ISRC) + (track.Preemphasis ? "    FLAGS PRE\n" : "") +
                 (track.Gap ? IndexLine(0, frame) : "");
        frame += track.Gap;
        sheet += IndexLine(1, frame);
        for (size_t i = 0; i < track.Indexes.size(); ++i)
            sheet += IndexLine(i + 2, frame + track.Indexes[i]);
        frame += track.Frames;
    }
    std::ofstream file(folder_ + "/" + image, std::ios::binary);
    for (int start = 0; disc.Seed && start < frame; start += 1000) {
        const std::vector<uint8_t> audio = disc.Audio(start, std::min(start + 1000, frame));
        file.write(reinterpret_cast<const char *>(audio.data()), std::ssize(audio));
    }
    file.close();
    // Extends the file with zeros if nothing was written for seed 0. The stream must be closed
    // before, so that no buffered bytes are missing.
    fs::resize_file(folder_ + "/" + image, static_cast<uintmax_t>(frame) * FrameBytes);
    WriteAtomically(PathOf(drive, ".cue"), sheet);
    if (!fs::exists(PathOf(drive, ".drive")))
        Attach(drive);
}

void SimulatedDrives::Remove(int drive) const
{
    fs::remove(PathOf(drive, ".cue"));
}

bool SimulatedDrives::HasDisc(int drive) const
{
    return fs::exists(PathOf(drive, ".cue"));
}

std::wstring SimulatedDrives::Name(int drive)
{
    return L"sr" + std::to_wstring(drive) + L" [SIMULATE - CD-ROM]";
}

// Otherwise, the address sanitizer would refuse to start with a preloaded library.
std::vector<std::string> SimulatedDrives::Environment() const
{
    const char *const sanitizer = getenv("ASAN_OPTIONS");
    return {"LD_PRELOAD=" SIMULATED_DRIVE_LIBRARY, "SIMULATED_DRIVES=" + folder_,
            "ASAN_OPTIONS=verify_asan_link_order=0:" + std::string(sanitizer ? sanitizer : "")};
}

std::string SimulatedDrives::ShellPrefix() const
{
    std::string prefix = "env ";
    for (const std::string &variable : Environment())
        prefix += "'" + variable + "' ";
    return prefix;
}
