#pragma once

#include <cstdint>
#include <string>
#include <vector>

// A disc with noise for a simulated drive.
struct SimulatedDisc {
    struct Track {
        int Frames = 150;                // from index 1 to the gap of the next track
        int Gap = 0;                     // before index 1; 300 or more before track 1 are a hidden track
        std::vector<int> Indexes = {};   // from index 2 on, in frames from index 1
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
    std::string CDTextFile = {};   // packs without a header, instead of those texts
    unsigned Seed = 1;             // 0: silence, which needs no disk space
    // If false, the audio starts and ends with three silent frames, so that nothing
    // is lost with a read offset.
    bool NoiseToTheEdges = false;

    int Start(size_t track) const;   // the address of index 1; tracks count from 1
    int End(size_t track) const;     // of the audio, including the gap of the next track
    // Returns the audio of the disc as 16-bit little-endian stereo.
    std::vector<uint8_t> Audio(int startFrame, int endFrame) const;
    std::vector<uint8_t> TrackAudio(size_t track) const { return Audio(Start(track), End(track)); }
};

// Simulates /dev/sr0 … in this process and in processes that are started with Environment(). Create it before
// any thread that uses drives. Link support-drives. simulated_drive/README.md lists the options of a drive.
class SimulatedDrives
{
public:
    SimulatedDrives();
    ~SimulatedDrives();
    SimulatedDrives(const SimulatedDrives &) = delete;
    SimulatedDrives &operator=(const SimulatedDrives &) = delete;

    // Connects a drive or changes its options, which takes effect immediately: "offset=667
    // speed=8 unstable=100-150".
    void Attach(int drive, const std::string &options = {}) const;
    void Detach(int drive) const;
    void Insert(int drive, const SimulatedDisc &disc) const;   // connects the drive if necessary
    void Remove(int drive) const;
    bool HasDisc(int drive) const;   // false after it was ejected

    static std::wstring Name(int drive);            // its name in the ripper, without the option "model"
    std::vector<std::string> Environment() const;   // NAME=value
    std::string ShellPrefix() const;                // the same as a prefix for shell commands

private:
    std::string PathOf(int drive, const char *extension) const;

    std::string folder_;
    mutable int discs_ = 0;
};
