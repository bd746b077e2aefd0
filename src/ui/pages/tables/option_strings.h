#pragma once

#include "ui/pages/tables/field.h"

// A page's values out of the option string of an encoder or effect, and back. Elements that the page does not
// know are not written again.
Values readOptions(const PageTable &table, const XStr &options);
XStr writeOptions(const PageTable &table, const Values &values);

// The stored string as it is; the page's own when that is empty or lacks what the module needs.
XStr completeOptions(const PageTable &table, const XStr &stored);
