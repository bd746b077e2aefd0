/*
 * Declares the Musepack decoder, which keeps the library's demuxer and the stream information
 * between the calls of its base class.
 */
#pragma once

#include "engine/bases/lossy_decoder.h"

#include <memory>

#include <mpc/mpcdec.h>

// Decodes Musepack files of the stream versions 7 and 8.
class clDecoder_MPC : public clLossyDecoder
{
protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    bool PrepareToDecode() override;
    XStrList ListFurtherContents() const override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override { demuxer_.reset(); }
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    struct Deleter {
        void operator()(mpc_demux *demuxer) const { mpc_demux_exit(demuxer); }
    };

    bool LacksPackets();
    void WarnIfFollowedByAudio();

    // Declared before demuxer_, which uses it, and thus destroyed after it.
    mpc_reader reader_ = {};
    std::unique_ptr<mpc_demux, Deleter> demuxer_;
    mpc_streaminfo info_ = {};
    std::vector<float> samples_;
    // Until the stated end; Decode lowers it and Seek sets it.
    int64_t remainingFrames_ = 0;
    // Counted by LacksPackets, so it stays 0 for older versions without packets.
    int chapterCount_ = 0;
};
