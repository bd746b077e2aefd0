#pragma once

#include "core/text/text.h"

#include <atomic>
#include <optional>

// Checks for new versions of the application and downloads their installers. Both functions wait for the
// network. Call them in a separate thread, which can be aborted.

struct UpdateService {
    std::string Host;        // with ":port" if necessary; always accessed over https
    std::string PublicKey;   // Ed25519 public key: 32 bytes in base64

    // Returns the service that was configured at build time with VELLUMSONG_UPDATE_HOST and
    // VELLUMSONG_UPDATE_KEY.
    static UpdateService OfBuild();
    bool IsConfigured() const { return !Host.empty() && !PublicKey.empty(); }
};

// Returns the newest released version, or nothing after a failure. Sends no request if no service is
// configured or the user forbids online access.
std::optional<XStr> FetchLatestVersion(const UpdateService &service = UpdateService::OfBuild());

// Downloads the installer to the folder "Updates" unless it exists, verifies its signature and opens it.
// Returns an error message for the user, or an empty text on success. An abort throws KL::user_abort.
//
// The server sends the installer in numbered chunks with the headers "download-size", "result" (3 if a chunk
// follows) and "signature". The signature is in base64: Ed25519 over the version, a line feed and the whole
// installer.
XStr DownloadAndOpenUpdate(std::wstring_view version, std::atomic<unsigned> &percent,
                           const UpdateService &service = UpdateService::OfBuild());
