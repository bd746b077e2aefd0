#pragma once

#include <string>

enum class TrashResult { Moved, NoTrash, Failed };   // NoTrash: the file's volume has no trash

// Moves a file, link or folder to the trash.
TrashResult MoveToTrash(const std::string &path);
