#pragma once

#include <string>

// The standard folders of the user, as bytes with a trailing "/".

std::string HomeFolder();
std::string DataFolder();        // for the data of applications
std::string RuntimeFolder();     // for lock files: private, and the same for all processes of the user
std::string TemporaryFolder();   // TMPDIR, or else the private one; for files, use GetTempFolder() of core/
std::string PrivateTemporaryFolder();   // inside the system's temporary folder

enum class UserFolder { Documents, Music, Movies, Pictures, Downloads, Desktop, Public };
std::string FindUserFolder(UserFolder folder);

// Creates a folder that only this user can access. If the path exists, checks that it is such a folder and
// not a link: in shared folders, another user may have created it first.
bool MakePrivateFolder(const std::string &path);
