#pragma once

#include "core/settings/settings.h"
#include "tags/common_names.h"
#include "tags/rating.h"

#include <array>
#include <span>

// A field whose comment has a different name. If there are several, a setting selects one.
struct CommentName {
    std::wstring_view Field;
    const wchar_t *Setting;                     // null if there is no setting; the first name is then used
    std::array<std::wstring_view, 4> Choices;   // L"" means the name of the field
    bool AlwaysRead = true;                     // otherwise only if the setting selects the name
};

// The differences between the comments of Opus, Ogg Vorbis, Speex and FLAC files.
struct CommentFormat {
    std::span<const CommentName> Names;
    const wchar_t *UppercaseSetting = nullptr;
    const wchar_t *RatingSetting = nullptr;   // a RatingRange
    const wchar_t *DropPicturesSetting = nullptr;
    bool PicturesAreComments = true;
    const wchar_t *OtherAlbumArtist = nullptr;   // read as the album artist if no other comment has it
    CommonNames Known = CommonNames::Synonyms;
    const wchar_t *FieldWithoutName = nullptr;   // field for comments without "="
};

extern const CommentFormat OpusComments, OggVorbisComments, SpeexComments, FlacComments;

// The comment names according to the current settings.
class CommentMapping
{
public:
    explicit CommentMapping(const CommentFormat &format) : CommentMapping(format, XRegistrySnapshot()) {}

    XStr ToComment(const XStr &field) const;
    XStr ToField(const XStr &comment) const;

    const CommentFormat &Format;
    const RatingRange Ratings;
    const bool WritePictures;

private:
    // The snapshot speeds up reading many settings.
    CommentMapping(const CommentFormat &format, const XRegistrySnapshot &settings);

    const bool uppercase_;
    std::array<std::wstring_view, 16> chosen_;   // the selected name for each entry of the format
};
