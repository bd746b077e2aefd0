/*
 * Reads the comments and pictures of a FLAC file into a FlacTags object, lets the caller change
 * them, and writes back only what differs from the copies taken at reading. Both public functions
 * work on a PendingEdit: they first change the tags around the FLAC data, then those inside, and
 * commit at the end. An exception on the way therefore comes before the commit. Pictures from
 * comments and from blocks are treated as one list.
 */
#include "formats/flac/tags.h"

#include "engine/bases/tags_around.h"
#include "formats/flac/channel_mask.h"
#include "formats/flac/metadata.h"
#include "tags/vorbis/mapping.h"
#include "tags/vorbis/picture_block.h"

#include <algorithm>
#include <functional>
#include <stdexcept>

#include <FLAC/format.h>

namespace
{

bool IsAlbumArt(const STInternalTag &element)
{
    return IsAlbumArtName(element.Name);
}

// The tags that a file holds. After they have been changed, Write stores them.
class FlacTags
{
public:
    explicit FlacTags(PendingEdit &edit) : metadata_(edit)
    {
        // The comments come first, since ReadPictures also looks for pictures in them.
        ReadComments();
        ReadPictures();
    }
    void Write();
    NTag ToTag() const;

    VorbisComments Comments;
    NTag Pictures;

private:
    void ReadComments();
    void ReadPictures();
    void ReplacePictures();

    FlacMetadata metadata_;
    VorbisComments oldComments_;
    NTag oldPictures_;
    // The blocks of oldPictures_. Unchanged pictures keep theirs, since NTag has no place for all of their
    // fields.
    std::vector<XMem> oldPictureBlocks_;
};

void FlacTags::ReadComments()
{
    const auto block =
        std::ranges::find(metadata_.Blocks, FlacMetadata::Comments, &FlacMetadata::Block::Type);
    if (block != metadata_.Blocks.end()) {
        std::span<const uint8_t> bytes = block->Data;
        // Write would drop further comments. They have at least four bytes.
        if (!Comments.Read(bytes) || bytes.size() >= 4)
            throw std::runtime_error("The comments of the FLAC file are damaged.");
    }
    // Copied before the vendor is filled in. Write compares only the lists, so a new vendor alone
    // doesn't cause the file to be written.
    oldComments_ = Comments;
    if (Comments.Vendor.empty())
        Comments.Vendor = FLAC__VENDOR_STRING;
}

NTag FlacTags::ToTag() const
{
    NTag tag;
    VorbisCommentsToTag(Comments, FlacComments, tag);
    // Pictures already includes those from the comments, so they would otherwise be there twice.
    std::erase_if(tag.Tags, IsAlbumArt);
    tag.MergeFrom(Pictures, false);
    return tag;
}

// Some programs store pictures in comments, as in Ogg files. Write moves those to blocks if any picture
// changes.
void FlacTags::ReadPictures()
{
    VorbisComments comments = Comments;
    if (std::ranges::count(metadata_.Blocks, FlacMetadata::Picture, &FlacMetadata::Block::Type) > 0)
        RemovePictureComments(comments, PictureComments::OldCovers);
    VorbisCommentsToTag(comments, FlacComments, oldPictures_);
    std::erase_if(oldPictures_.Tags, std::not_fn(IsAlbumArt));
    // ReplacePictures finds a block by the index of its picture, so both lists must grow in the
    // same order.
    for (const STInternalTag &picture : oldPictures_.Tags)
        oldPictureBlocks_.push_back(PictureBlock(picture).ToBytes());
    for (const FlacMetadata::Block &block : metadata_.Blocks) {
        PictureBlock picture;
        if (block.Type != FlacMetadata::Picture || !picture.Read(block.Data))
            continue;
        oldPictures_.AddAlbumArt(static_cast<int>(picture.Type), picture.Description,
                                 std::move(picture.Data));
        oldPictureBlocks_.push_back(block.Data);
    }
    Pictures = oldPictures_;
}

void FlacTags::ReplacePictures()
{
    RemovePictureComments(Comments, PictureComments::All);
    // Picture blocks that can't be read never got into Pictures, so they stay as they are.
    std::erase_if(metadata_.Blocks, [](const FlacMetadata::Block &block) {
        return block.Type == FlacMetadata::Picture && PictureBlock().Read(block.Data);
    });
    for (STInternalTag &picture : Pictures.Tags) {
        // A new picture gives an index equal to the number of old ones: with two, 2 < 2 is false,
        // and a block is made for it.
        const auto old = std::ranges::find(oldPictures_.Tags, picture) - oldPictures_.Tags.begin();
        metadata_.Blocks.push_back({FlacMetadata::Picture, old < std::ssize(oldPictureBlocks_)
                                                               ? oldPictureBlocks_[old]
                                                               : PictureBlock(picture).ToBytes()});
        picture.Data = XMem();   // pictures can need much memory
    }
}

void FlacTags::Write()
{
    // Comes before the comparison, so that an edit which merely dropped the mask doesn't count as
    // a change.
    KeepChannelMask(oldComments_, Comments);
    if (Comments.List == oldComments_.List && Pictures.Tags == oldPictures_.Tags)
        return;
    // ReplacePictures also removes picture comments, so it must run before the comments are
    // stored. It empties the pictures, too, so Pictures is of no use afterwards.
    if (Pictures.Tags != oldPictures_.Tags)
        ReplacePictures();
    auto block = std::ranges::find(metadata_.Blocks, FlacMetadata::Comments, &FlacMetadata::Block::Type);
    // FLAC requires the stream info to be the first block, so the new one goes after it.
    if (block == metadata_.Blocks.end())
        block = metadata_.Blocks.insert(metadata_.Blocks.begin() + 1, {FlacMetadata::Comments, {}});
    block->Data.clear();
    Comments.AppendTo(block->Data);
    metadata_.Write();
}

}   // namespace

void ChangeFlacTags(XFile &file, const NTag &changed, const XStrList &removed)
{
    PendingEdit edit(file);
    NTag tag = changed;
    // The fields of the tags around must be collected before the next step changes them. The
    // contents are then read anew into stored, after that change.
    AddFieldsOfTagsAround(edit, FlacTags(edit).ToTag(), removed, tag);
    if (!ChangeTagsAround(edit, changed, removed))
        throw std::runtime_error("The tags around the FLAC file can't be read.");
    FlacTags stored(edit);
    NTag pictures;
    XStrList emptied;
    for (const XStr &name : removed) {
        if (IsAlbumArtName(name))
            stored.Pictures.TakeValue(name);
        else
            emptied.Add(name);
    }
    for (STInternalTag &element : tag.Tags) {
        // An element with neither text nor data is a request to remove the field.
        if (IsAlbumArt(element) && !element.Data.empty())
            pictures.Tags.push_back({element.Name, element.Value, std::move(element.Data)});
        else if (element.Value.IsEmpty() && element.Data.empty())
            emptied.Add(element.Name);
    }
    constexpr bool replacesExisting = false, ignoresDescriptions = true;
    // The new pictures are in the list first and the stored ones don't replace them, so the new
    // ones win.
    pictures.MergeFrom(stored.Pictures, replacesExisting, ignoresDescriptions);
    stored.Pictures = std::move(pictures);
    // Removing comes before adding, so a field that is both removed and given a value ends up with
    // the new value.
    if (!emptied.IsEmpty())
        RemoveVorbisComments(stored.Comments, FlacComments, emptied);
    TagToVorbisComments(tag, FlacComments, stored.Comments);
    stored.Write();
    edit.Commit();
}

void RemoveFlacTags(XFile &file)
{
    PendingEdit edit(file);
    const bool isRemoved = RemoveTagsAround(edit);
    FlacTags stored(edit);
    stored.Pictures.Tags.clear();
    // The vendor stays, and Write puts the channel mask back, since it belongs to the audio.
    stored.Comments.List.clear();
    stored.Write();
    edit.Commit(isRemoved);
}
