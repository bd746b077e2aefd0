#pragma once

#include <string>

// The folders that the desktop keeps for each user, as bytes, each with a "/" at its end.

std::string HomeFolder();
std::string DataFolder();      // where applications keep their files
std::string RuntimeFolder();   // for locks and the like: private, and the same for all processes of the user
std::string TemporaryFolder();
std::string PrivateTemporaryFolder();   // in the system's folder for temporary files

enum class UserFolder { Documents, Music, Movies, Pictures, Downloads, Desktop, Public };
std::string FindUserFolder(UserFolder folder);

// Makes a folder that only this user can enter, or makes sure that what exists is such a folder, not a link
// to one: where everybody may write, another user can have been faster.
bool MakePrivateFolder(const std::string &path);
