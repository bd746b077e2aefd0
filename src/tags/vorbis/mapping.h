#pragma once

#include "tags/tag.h"
#include "tags/vorbis/comment_format.h"
#include "tags/vorbis/comments.h"

// Converts comments to fields and back, including pictures. FLAC files store pictures in separate blocks
// instead (picture_block.h).

void VorbisCommentsToTag(const VorbisComments &comments, const CommentFormat &format, NTag &tag);
// Covers in the old form repeat those in another one, if there are any.
enum class PictureComments { All, OldCovers };
void RemovePictureComments(VorbisComments &comments, PictureComments removed);
// Throws if VorbisCommentsToTag leaves some out, because there are too many.
void RequireAllComments(const VorbisComments &comments);
// Replaces the comments of all fields in the tag and keeps the others. Returns false if the tag has no field
// that can be stored as a comment.
bool TagToVorbisComments(const NTag &tag, const CommentFormat &format, VorbisComments &comments);
// Removes the named fields, or all comments without names. The name of the encoder library is kept.
void RemoveVorbisComments(VorbisComments &comments, const CommentFormat &format, const XStrList &names);
