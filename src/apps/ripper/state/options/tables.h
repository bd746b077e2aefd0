#pragma once

#include "ui/pages/tables/field.h"

// The option pages of the ripper. For hidden and custom fields, the page has its own widgets.

PageTable methodOptions();
PageTable secureOptions();
PageTable playerEmulationOptions();

PageTable albumArtOptions();
PageTable glossorbOptions();
PageTable tagElementOptions();
PageTable customTagOptions();
PageTable cacheOptions();
PageTable onlineOptions();

// These functions convert lists that are stored as a single text.

using TextPairs = std::vector<std::pair<XStr, XStr>>;
constexpr const wchar_t *NewCustomTagName = L"<Tag Element>";
TextPairs parseCustomTags(const XStr &stored);
XStr joinCustomTags(const TextPairs &tags);   // leaves out tags that have no name yet
TextPairs parseReplacements(const XStr &stored);
XStr joinReplacements(const TextPairs &replacements);
// Never returns an empty text, which would mean the default list.
XStr joinTagElements(const XStrList &checked);
