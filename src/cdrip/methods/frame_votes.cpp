/*
 * Ranks the contents that the reads of a frame returned by their votes, and keeps `best` equal to
 * the leading one, so that a caller can stop reading once the lead is large enough.
 */
#include "cdrip/methods/frame_votes.h"

#include <algorithm>
#include <cstring>

void FrameVotes::Add(FrameState state, const uint8_t *audio, uint8_t *best)
{
    bool isBest;
    if (state == FrameState::Good) {
        const size_t hash =
            std::hash<std::string_view>()({reinterpret_cast<const char *>(audio), CDBytesPerFrame});
        auto content = std::ranges::find(contents_, hash, &Content::Hash);
        if (content == contents_.end())
            content = contents_.insert(content, {hash, 0});
        ++content->Votes;
        // A content moves up only when it has more votes, so in a tie the earlier one stays the
        // best.
        for (; content != contents_.begin() && content->Votes > content[-1].Votes; --content)
            std::iter_swap(content, content - 1);
        isBest = content == contents_.begin();
    } else {
        hadError_ = true;
        // A flagged read is better than nothing, until there is a good one.
        isBest = contents_.empty() && (state == FrameState::Flagged || reads_ == 0);
    }
    ++reads_;
    wasRead_ |= state != FrameState::Failed;
    if (isBest)
        std::memcpy(best, audio, CDBytesPerFrame);
}

bool FrameVotes::IsSettled() const
{
    constexpr int minLead = 5;
    // 5 to 0 is settled, 6 to 2 is not.
    return VotesOf(0) - VotesOf(1) >= minLead;
}

bool FrameVotes::HasOneRepeatedContent() const
{
    // True for 2, 1 and 1 votes, but not for 3 and 2.
    return VotesOf(0) > 1 && VotesOf(1) <= 1;
}
