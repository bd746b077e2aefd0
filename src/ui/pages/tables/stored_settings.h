#pragma once

#include "ui/pages/tables/field.h"

// Read and write a page's values in XRegistry. A field's id is the name of a value in the key; an empty key
// means the default one. An id with a backslash ("Tagging\FLACRating") is a path below the key that both
// applications share. If a value is missing, the field gets its initial value.
Values readSettings(const PageTable &table, const XStr &key = {});
// Writes only values that differ from the stored ones, in one transaction, or in the one that is open on this
// thread.
[[nodiscard]] bool writeSettings(const PageTable &table, const Values &values, const XStr &key = {});
