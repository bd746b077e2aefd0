#pragma once

#include "core/text/text.h"

#include <optional>
#include <vector>

// Returns the device name of a drive: the text between the first "[" and the last "]", or the whole name when
// either is missing.
XStr DriveNameInBrackets(std::wstring_view driveName);

// The name of an optical drive: "sr0 [VENDOR - MODEL]". The object does not keep the device open.
class CDDADrive
{
public:
    explicit CDDADrive(XStr name) : name_(std::move(name)) {}

    const XStr &name() const { return name_; }
    XStr driveDeviceName() const { return DriveNameInBrackets(name_); }   // the same for drives of one model
    std::string node() const;                                             // "sr0"
    XStr registryPath() const;                                            // the key of the drive's settings

    bool operator==(const CDDADrive &) const = default;

private:
    XStr name_;
};

// These functions send commands to the drives, so the main thread must not call them.
namespace CDDA
{

std::vector<CDDADrive> drives();   // all drives that contain a disc with an audio track
std::optional<CDDADrive> driveAt(std::wstring_view name);
std::optional<CDDADrive> driveAtNode(const std::string &node);
std::optional<CDDADrive> anyDrive();   // the first, even if it contains no disc

}   // namespace CDDA
