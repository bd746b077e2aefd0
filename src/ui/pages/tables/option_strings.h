#pragma once

#include "ui/pages/tables/field.h"

// Convert between the option string of an encoder or effect and a page's values. Elements that the page
// doesn't know are discarded.
Values readOptions(const PageTable &table, const XStr &options);
XStr writeOptions(const PageTable &table, const Values &values);

// Returns the stored string unchanged if it is complete. If it is empty or lacks required elements, returns
// the string that the page would write for its values.
XStr completeOptions(const PageTable &table, const XStr &stored);
