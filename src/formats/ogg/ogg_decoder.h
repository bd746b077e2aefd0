#pragma once

#include "engine/bases/lossy_decoder.h"
#include "formats/ogg/parallel_reader.h"
#include "tags/vorbis/comment_format.h"
#include "tags/vorbis/comments.h"

// What the decoders of Ogg Vorbis and Opus files have in common: how they read their audio, and their tags.
class clOggDecoder : public clLossyDecoder
{
protected:
    // The audio stands at its start. Others of its class, made from the settings, read the file beside it.
    template <class Audio, class... Settings>
    void BeginAudio(Audio &audio, int64_t frames, uint32_t rate, Settings... settings)
    {
        ParallelReader::Open open = [path = input_.Source(),
                                     settings...]() -> std::unique_ptr<OggAudioReader> {
            auto other = std::make_unique<Audio>(settings...);
            return other->Open(path) ? std::move(other) : nullptr;
        };
        if (input_.IsRemote())
            open = nullptr;   // one connection, whose waits an abort of this thread ends
        if (EndsInsidePage())
            TellMissingEnd();
        audio_.emplace(audio, open, frames, stream_.Format->nChannels);
        audioRate_ = rate;
        toldDamage_ = false;
    }
    // The next half second. Less only at the end, which is told.
    bool ReadAudio(std::vector<float> &samples, bool &last);
    // What the library answers when something is wrong. False when it can't go on behind that.
    virtual bool AcceptError(int64_t error) = 0;

    void FillTags(const VorbisComments &comments, const CommentFormat &format, NTag &tags, XStr &kinds);
    bool WriteTags(const XStr &path, NTag &tags) override;
    bool DeleteTags(const XStr &path, const XStrList &names) override;

    std::optional<ParallelReader> audio_;

private:
    bool EndsInsidePage();

    uint32_t audioRate_ = 0;
};
