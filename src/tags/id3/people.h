#pragma once

#include "tags/id3/fields.h"

// ID3v2 tags have lists of people with their functions or instruments, where other formats have a field for
// each function: "producer", "Ann" in a list is the field "Producer", and "violin", "Ben" the performer "Ben
// (violin)".

bool IsPeopleField(std::wstring_view field);
void ReadPeople(const std::vector<XStr> &list, ID3FieldMap &fields);

struct ID3People {
    std::vector<XStr> Involved;
    std::vector<XStr> Musicians;
};
ID3People TakePeople(ID3FieldMap &fields);   // removes the fields
