#pragma once

#include <string>

enum class TrashResult { Moved, NoTrash, Failed };   // NoTrash: there is none on the volume of the file

// Puts a file, a link or a whole folder where the user can get it back from.
TrashResult MoveToTrash(const std::string &path);
