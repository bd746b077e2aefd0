#pragma once

#include "cdrip/methods/shifted_reader.h"

// Compares the reads of one frame. Each successful read without C2 errors is a vote for the content that it
// returned. Contents are compared by a 64-bit hash, so only the one with the most votes is kept in memory.
class FrameVotes
{
public:
    // Counts a read, and copies its audio to `best` if its content now has the most votes.
    void Add(FrameState state, const uint8_t *audio, uint8_t *best);

    bool IsBad() const { return hadError_ || contents_.size() > 1; }   // a read failed, or two reads differed
    bool IsSettled() const;   // one content has at least five votes more than any other
    bool IsOpen() const { return IsBad() && !IsSettled(); }   // has to be read again
    bool HasOneRepeatedContent() const;                       // exactly one content has more than one vote
    bool WasNeverRead() const { return !wasRead_; }           // not even with C2 errors
    int Reads() const { return reads_; }

private:
    struct Content {
        size_t Hash;
        int Votes;
    };
    int VotesOf(size_t rank) const { return rank < contents_.size() ? contents_[rank].Votes : 0; }

    std::vector<Content> contents_;   // most votes first
    int reads_ = 0;
    bool hadError_ = false;
    bool wasRead_ = false;
};
