#include "tags/vorbis/ogg_tags.h"

#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_comments.h"
#include "tags/vorbis/opus_gain.h"

static const CommentFormat &FormatOf(OggCodec codec)
{
    return codec == OggCodec::Opus    ? OpusComments
           : codec == OggCodec::Speex ? SpeexComments
                                      : OggVorbisComments;
}

void ReadOggTags(XFile &file, NTag &tag)
{
    OggCodec codec;
    const VorbisComments comments = ReadOggComments(file, codec);
    VorbisCommentsToTag(comments, FormatOf(codec), tag);
    if (codec == OggCodec::Opus)
        R128ToReplayGain(tag);
}

void WriteOggTags(XFile &file, const NTag &tag, const XStrList &removed)
{
    UpdateOggComments(file, [&](VorbisComments &comments, OggCodec codec) {
        if (!removed.IsEmpty())
            RemoveVorbisComments(comments, FormatOf(codec), removed);
        NTag fields = tag;
        if (codec == OggCodec::Opus)
            ReplayGainToR128(fields);
        TagToVorbisComments(fields, FormatOf(codec), comments);
    });
}

void RemoveOggTags(XFile &file, const XStrList &names)
{
    UpdateOggComments(file, [&names](VorbisComments &comments, OggCodec codec) {
        RemoveVorbisComments(comments, FormatOf(codec), names);
    });
}
