#pragma once

#include "ui/pages/tables/field.h"

// A page's values out of XRegistry, and back. A field's id names a value in the key, which is the default one
// when empty; an id with a backslash ("Tagging\FLACRating") is a path below the key of both applications. A
// missing value reads as the field's initial one.
Values readSettings(const PageTable &table, const XStr &key = {});
// Writes only what differs from what the page would show now, in one transaction (the thread's, if it has
// one).
[[nodiscard]] bool writeSettings(const PageTable &table, const Values &values, const XStr &key = {});
