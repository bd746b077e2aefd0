#pragma once

#include "tags/tag.h"
#include "tags/vorbis/comment_format.h"
#include "tags/vorbis/comments.h"

// The container's fields as comments, and back. Pictures stand in comments, too; FLAC files have blocks of
// their own for them (picture_block.h).

void VorbisCommentsToTag(const VorbisComments &comments, const CommentFormat &format, NTag &tag);
// The comments of the fields that the tag has are replaced, all others stay. False when the tag has nothing
// that a comment could hold.
bool TagToVorbisComments(const NTag &tag, const CommentFormat &format, VorbisComments &comments);
// Without names all comments go. The name of the encoding library stays.
void RemoveVorbisComments(VorbisComments &comments, const CommentFormat &format, const XStrList &names);
