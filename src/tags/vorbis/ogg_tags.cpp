/*
 * Translates between an NTag and the comments of an Ogg stream. Reading maps the comments by the
 * format of the codec that was found, then converts Opus gains. Writing and removing hand
 * UpdateOggComments a callback, so that format and gain units are chosen only once the codec of
 * the stream is known.
 */
#include "tags/vorbis/ogg_tags.h"

#include "tags/vorbis/mapping.h"
#include "tags/vorbis/opus_gain.h"

#include <algorithm>

static const CommentFormat &FormatOf(OggCodec codec)
{
    return codec == OggCodec::Opus    ? OpusComments
           : codec == OggCodec::Speex ? SpeexComments
                                      : OggVorbisComments;
}

void ReadOggTags(XFile &file, OggCodec preferred, NTag &tag)
{
    // ReadOggComments sets this, and it may differ from the preferred codec, so the steps below
    // use it instead.
    OggCodec codec;
    const VorbisComments comments = ReadOggComments(file, preferred, codec);
    VorbisCommentsToTag(comments, FormatOf(codec), tag);
    if (codec == OggCodec::Opus)
        R128ToReplayGain(tag);
}

// An edit replaces all pictures together. If the new ones can't be stored, the old ones of the same types are
// kept.
static XStrList WithoutReplacedPictures(const XStrList &removed, const NTag &tag)
{
    const auto typeAndDescription = [](const XStr &name) {
        XStr type, description;
        SplitAlbumArtName(name, type, description);
        return std::pair(type, description);
    };
    XStrList others;
    // A name is spared only if the tag holds a picture of the same type and description; other
    // pictures are still removed.
    for (const XStr &name : removed)
        if (!IsAlbumArtName(name) || std::ranges::none_of(tag.Tags, [&](const STInternalTag &element) {
                return IsAlbumArtName(element.Name) &&
                       typeAndDescription(element.Name) == typeAndDescription(name);
            }))
            others.Add(name);
    return others;
}

void WriteOggTags(XFile &file, OggCodec preferred, const NTag &tag, const XStrList &removed,
                  const FurtherOggEdit &editFurther)
{
    const auto change = [&](VorbisComments &comments, OggCodec codec) {
        const bool writesPictures = CommentMapping(FormatOf(codec)).WritePictures;
        XStrList names = writesPictures ? removed : WithoutReplacedPictures(removed, tag);
        for (const STInternalTag &element : tag.Tags)   // an empty value removes the field
            if (element.Value.IsEmpty() && element.Data.empty() && !IsAlbumArtName(element.Name))
                names.Add(element.Name);
        // An empty list must not get through: RemoveOggTags passes one on to remove all tags.
        // Removal also has to come before the new fields are added, or it could delete them.
        if (!names.IsEmpty())
            RemoveVorbisComments(comments, FormatOf(codec), names);
        // The gain conversion takes fields out of the tag, so it works on a copy.
        NTag fields = tag;
        if (codec == OggCodec::Opus)
            ReplayGainToR128(fields);
        TagToVorbisComments(fields, FormatOf(codec), comments);
    };
    UpdateOggComments(file, preferred, change, editFurther);
}

void RemoveOggTags(XFile &file, OggCodec preferred, const XStrList &names, const FurtherOggEdit &editFurther)
{
    const auto change = [&names](VorbisComments &comments, OggCodec codec) {
        RemoveVorbisComments(comments, FormatOf(codec), names);
    };
    UpdateOggComments(file, preferred, change, editFurther);
}
