#pragma once

#include "core/text/text.h"

#include <atomic>
#include <optional>

// Asks for newer versions of the application, and downloads their installers. Both wait for the network: call
// them on a thread of their own, whose abort ends them.

struct UpdateService {
    std::string Host;        // with ":port" where needed; always reached over https
    std::string PublicKey;   // Ed25519: its 32 bytes in base64

    // VELLUMSONG_UPDATE_HOST and VELLUMSONG_UPDATE_KEY of the build.
    static UpdateService OfBuild();
    bool IsConfigured() const { return !Host.empty() && !PublicKey.empty(); }
};

// The newest released version. Nothing after any failure; nothing is asked without a configured service, or
// while online access is forbidden.
std::optional<XStr> FetchLatestVersion(const UpdateService &service = UpdateService::OfBuild());

// Downloads the installer into the folder "Updates", unless it is there already, and opens it once its
// signature has been verified. Returns the message for the user; an empty one after success. An abort throws
// KL::user_abort.
//
// The server sends the installer in numbered chunks, with the headers "download-size", "result" (3: here is
// the chunk) and "signature": in base64, the Ed25519 signature of the version, a line feed and the whole
// installer.
XStr DownloadAndOpenUpdate(std::wstring_view version, std::atomic<unsigned> &percent,
                           const UpdateService &service = UpdateService::OfBuild());
