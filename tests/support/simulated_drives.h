#pragma once

#include <cstdint>
#include <string>
#include <vector>

// A disc of noise for a simulated drive.
struct SimulatedDisc {
    struct Track {
        int Frames = 150;                // from its index 1 to the gap of the next track
        int Gap = 0;                     // before its index 1; 300 or more before the first is a hidden track
        std::vector<int> Indexes = {};   // 2 and up, in frames from index 1
        bool IsData = false;
        bool Preemphasis = false;
        std::string ISRC = {};
        std::string Title = {};   // CD-Text
        std::string Artist = {};
    };

    std::vector<Track> Tracks = {{}, {}, {}};
    bool LastTrackIsSecondSession = false;
    std::string UPC = {};
    std::string Title = {};   // CD-Text
    std::string Artist = {};
    std::string CDTextFile = {};   // bare packs, in place of those texts
    unsigned Seed = 1;             // 0: silence, which takes no disk space
    // Otherwise the audio begins and ends with three silent frames, so that a read offset loses nothing.
    bool NoiseToTheEdges = false;

    int Start(size_t track) const;   // the address of index 1; tracks count from 1
    int End(size_t track) const;     // of its audio, with the gap of the next track
    // What is on the disc: 16-bit little-endian stereo.
    std::vector<uint8_t> Audio(int startFrame, int endFrame) const;
    std::vector<uint8_t> TrackAudio(size_t track) const { return Audio(Start(track), End(track)); }
};

// While it lives, /dev/sr0 … are simulated in this process and in those that are started with Environment().
// Make it before any thread that uses drives. Link support-drives.
// simulated_drive/README.md lists the options of a drive.
class SimulatedDrives
{
public:
    SimulatedDrives();
    ~SimulatedDrives();
    SimulatedDrives(const SimulatedDrives &) = delete;
    SimulatedDrives &operator=(const SimulatedDrives &) = delete;

    // Connects a drive or changes it, at once: "offset=667 speed=8 unstable=100-150".
    void Attach(int drive, const std::string &options = {}) const;
    void Detach(int drive) const;
    void Insert(int drive, const SimulatedDisc &disc) const;   // attaches a plain drive when there is none
    void Remove(int drive) const;
    bool HasDisc(int drive) const;   // false once it was ejected

    static std::wstring Name(int drive);   // as the ripper calls it, unless the option "model" is given
    std::vector<std::string> Environment() const;   // NAME=value
    std::string ShellPrefix() const;                // the same, to put before a command

private:
    std::string PathOf(int drive, const char *extension) const;

    std::string folder_;
    mutable int discs_ = 0;
};
