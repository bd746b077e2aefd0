#pragma once

#include "ui/pages/tables/field.h"

// The ripper's option pages. Where a field is hidden or custom, its page has a widget for it.

PageTable methodOptions();
PageTable secureOptions();
PageTable playerEmulationOptions();

PageTable albumArtOptions();
PageTable glossorbOptions();
PageTable tagElementOptions();
PageTable customTagOptions();
PageTable cacheOptions();
PageTable onlineOptions();

// Lists that are stored as one text.

using TextPairs = std::vector<std::pair<XStr, XStr>>;
constexpr const wchar_t *NewCustomTagName = L"<Tag Element>";
TextPairs parseCustomTags(const XStr &stored);
XStr joinCustomTags(const TextPairs &tags);   // without those that have no name yet
TextPairs parseReplacements(const XStr &stored);
XStr joinReplacements(const TextPairs &replacements);
XStr joinTagElements(const XStrList &ticked);   // never empty, which would mean the default list
