#pragma once

#include "tags/vorbis/comments.h"

// Copies the comments from a vorbis_comment or an OpusTags, which have the same members.
template <class LibraryComments>
VorbisComments CopyComments(const LibraryComments *from)
{
    VorbisComments comments;
    if (!from)
        return comments;
    if (from->vendor)
        comments.Vendor = from->vendor;
    for (int i = 0; i < from->comments; ++i)
        comments.List.emplace_back(from->user_comments[i], static_cast<size_t>(from->comment_lengths[i]));
    return comments;
}
