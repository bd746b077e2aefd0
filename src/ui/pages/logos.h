#pragma once

#include "core/text/text.h"

#include <QIcon>

// A tile with the short name of an encoder, decoder or file format; one letter at small sizes. Null for an
// unknown name.
QIcon codecLogo(std::wstring_view name);
// A general one for plug-ins and unknown effects.
QIcon effectLogo(std::wstring_view name);
