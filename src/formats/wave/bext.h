#pragma once

#include "tags/tag.h"

// The bext chunk of Broadcast Wave files. It has seven fields that are tags; what else it holds stays.

constexpr const wchar_t *BextFields[] = {L"Description", L"Originator",    L"OrigReference", L"OrigDate",
                                         L"OrigTime",    L"TimeReference", L"CodingHistory"};

bool ReadBext(const XMem &contents, NTag &tags);   // false: too short to be one
uint16_t GetBextVersion(const XMem &contents);
void WriteBext(XMem &contents, const NTag &tags);
