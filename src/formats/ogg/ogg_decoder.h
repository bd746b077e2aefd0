#pragma once

#include "engine/lossy_decoder.h"
#include "formats/ogg/parallel_sound.h"
#include "tags/vorbis/comment_format.h"
#include "tags/vorbis/comments.h"

// What the decoders of Ogg Vorbis and Opus files have in common: how they read their sound, and their tags.
class clOggDecoder : public clLossyDecoder
{
protected:
    // The sound stands at its start. Others of its class, made from the settings, read the file beside it.
    template <class Sound, class... Settings>
    void BeginSound(Sound &sound, int64_t frames, uint32_t rate, Settings... settings)
    {
        const auto open = [path = input_.Source(), settings...]() -> std::unique_ptr<OggSound> {
            auto other = std::make_unique<Sound>(settings...);
            return other->Open(path) ? std::move(other) : nullptr;
        };
        if (EndsInsidePage())
            TellMissingEnd();
        sound_.emplace(sound, open, frames, stream_.Format->nChannels);
        soundRate_ = rate;
        toldDamage_ = false;
    }
    // The next half second. Less only at the end, which is told.
    bool ReadSound(std::vector<float> &samples, bool &last);
    // What the library answers when something is wrong. False when it can't go on behind that.
    virtual bool AcceptError(int64_t error) = 0;

    void FillTags(const VorbisComments &comments, const CommentFormat &format, NTag &tags, XStr &kinds);
    bool WriteTags(const XStr &path, NTag &tags) override;
    bool DeleteTags(const XStr &path, const XStrList &names) override;

    std::optional<ParallelSound> sound_;

private:
    bool EndsInsidePage();

    uint32_t soundRate_ = 0;
};
