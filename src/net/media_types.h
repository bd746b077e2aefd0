#pragma once

#include "core/text/text.h"

// What an address and its content type say about the kind of a source.

XStr GetURLExtension(std::wstring_view url);   // of its path, with the dot; "." when there is none

enum class PlaylistKind { None, PLS, M3U };
PlaylistKind GetPlaylistKind(std::wstring_view url, const XStr &contentType);
