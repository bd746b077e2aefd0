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

// Whether a stream has other comments than the first one. "get" returns those of a stream from the library.
template <class Get>
bool HaveOtherComments(int streams, Get get)
{
    const auto listOf = [&get](int stream) { return CopyComments(get(stream)).List; };
    for (int stream = 1; stream < streams; ++stream)
        if (listOf(stream) != listOf(0))
            return true;
    return false;
}
