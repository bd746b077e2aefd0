#pragma once

#include <string_view>

// Whether volumes are mounted directly in this folder. What is missing there is a volume that is not
// connected, never a folder to make.
bool IsMountParent(std::string_view folder);
