#pragma once

#include "tags/tag.h"

// The bext chunk of Broadcast Wave files. Seven of its fields are read and written as tags. The others are
// kept.

constexpr const wchar_t *BextFields[] = {L"Description", L"Originator",    L"OrigReference", L"OrigDate",
                                         L"OrigTime",    L"TimeReference", L"CodingHistory"};

bool ReadBext(const XMem &contents, NTag &tags);   // returns false when the chunk is too short
uint16_t GetBextVersion(const XMem &contents);
void WriteBext(XMem &contents, const NTag &tags);
