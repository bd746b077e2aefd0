#include "cdrip/methods/frame_votes.h"

#include <algorithm>
#include <cstring>

void FrameVotes::Add(FrameState state, const uint8_t *audio, uint8_t *leading)
{
    bool leads;
    if (state == FrameState::Good) {
        const size_t hash =
            std::hash<std::string_view>()({reinterpret_cast<const char *>(audio), CDBytesPerFrame});
        auto content = std::ranges::find(tally_, hash, &Content::Hash);
        if (content == tally_.end())
            content = tally_.insert(content, {hash, 0});
        ++content->Votes;
        for (; content != tally_.begin() && content->Votes > content[-1].Votes; --content)
            std::iter_swap(content, content - 1);
        leads = content == tally_.begin();
    } else {
        hadFault_ = true;
        leads = tally_.empty() && (state == FrameState::Flagged || reads_ == 0);   // better than nothing
    }
    ++reads_;
    if (leads)
        std::memcpy(leading, audio, CDBytesPerFrame);
}

bool FrameVotes::IsSettled() const
{
    constexpr int decisiveLead = 5;
    return VotesOf(0) - VotesOf(1) >= decisiveLead;
}

bool FrameVotes::HasSoleRepeat() const
{
    return VotesOf(0) > 1 && VotesOf(1) <= 1;
}
