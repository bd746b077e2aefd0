#pragma once

#include "core/settings/settings.h"

#include <array>
#include <span>

// A field whose comment has another name. The user's settings choose among several.
struct CommentName {
    std::wstring_view Field;
    const wchar_t *Setting;                     // none: the first name counts
    std::array<std::wstring_view, 4> Choices;   // L"" leaves the field its own name
    bool AlwaysRead = true;                     // or only while the setting has chosen the name
};

// What Opus, Ogg Vorbis and FLAC files do differently with the same kind of comments.
struct CommentFormat {
    std::span<const CommentName> Names;
    const wchar_t *UppercaseSetting = nullptr;
    const wchar_t *RatingSetting = nullptr;   // 0: up to 5, 1: up to 10, 2: up to 100
    const wchar_t *DropPicturesSetting = nullptr;
    bool PicturesAreComments = true;
    const wchar_t *OtherAlbumArtist = nullptr;   // names the album artist where nothing else does
    bool UniqueAlbumArtists = true;              // some programs write them under two names
    bool HasCommonNames = false;                 // reads the names of tags/common_names.h, too
    const wchar_t *FieldWithoutName = nullptr;   // of comments that have no "="
};

extern const CommentFormat OpusComments, OggVorbisComments, SpeexComments, FlacComments;

// The names as the user's settings have them at the moment.
class CommentMapping
{
public:
    explicit CommentMapping(const CommentFormat &format) : CommentMapping(format, XRegistrySnapshot()) {}

    XStr ToComment(const XStr &field) const;
    XStr ToField(const XStr &comment) const;

    const CommentFormat &Format;
    const uint32_t RatingRange;
    const bool WritePictures;

private:
    CommentMapping(const CommentFormat &format, const XRegistrySnapshot &settings);   // asks for many

    const bool uppercase_;
    std::array<std::wstring_view, 16> chosen_;   // one for each row of the format
};
