#pragma once

#include "core/text/text.h"

// Functions that determine the type of a remote file from its URL and content type.

XStr GetURLExtension(std::wstring_view url);   // of the URL's path, with the dot; "." if there is none

enum class PlaylistKind { None, PLS, M3U };
PlaylistKind GetPlaylistKind(std::wstring_view url, const XStr &contentType);
