#pragma once

#include "cdrip/methods/shifted_reader.h"

// The reads of one frame. Each successful, unflagged read is a vote for its content. Contents are told apart
// by a 64-bit hash, so that only the leading one has to be kept.
class FrameVotes
{
public:
    // Counts a read, and copies it to `leading` when it is the best guess from now on.
    void Add(FrameState state, const uint8_t *audio, uint8_t *leading);

    bool IsBad() const { return hadFault_ || tally_.size() > 1; }
    bool IsSettled() const;   // one content leads every other by five votes
    bool IsOpen() const { return IsBad() && !IsSettled(); }
    bool HasSoleRepeat() const;   // exactly one content has more than one vote
    int Reads() const { return reads_; }

private:
    struct Content {
        size_t Hash;
        int Votes;
    };
    int VotesOf(size_t rank) const { return rank < tally_.size() ? tally_[rank].Votes : 0; }

    std::vector<Content> tally_;   // most votes first
    int reads_ = 0;
    bool hadFault_ = false;
};
