#pragma once

#include "core/text/text.h"

#include <QIcon>

// Returns a logo with the short name of an encoder, decoder or file format, or its first letter at small
// sizes. The icon is null for an unknown name.
QIcon codecLogo(std::wstring_view name);
// Returns the logo of an effect; plug-ins and unknown effects share a general one.
QIcon effectLogo(std::wstring_view name);
