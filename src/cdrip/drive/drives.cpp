/*
 * Names optical drives and looks them up by node. The function identify builds the name from the
 * node and the device name in brackets, and CDDADrive takes it apart again. The lookups open a
 * drive with clCDDA and turn a RipError into an empty result or go on to the next node, so one
 * drive that can't be opened does not hide the others.
 */
#include "cdrip/drive/drives.h"

#include "cdrip/drive/cdda.h"
#include "core/files/paths.h"
#include "core/settings/global_options.h"

XStr DriveNameInBrackets(std::wstring_view driveName)
{
    const size_t open = driveName.find(L'['), close = driveName.rfind(L']');
    // In "] [" the closing bracket comes first, and close - open - 1 would wrap around.
    if (open == driveName.npos || close == driveName.npos || close < open)
        return driveName;
    return driveName.substr(open + 1, close - open - 1);
}

std::string CDDADrive::node() const
{
    const std::string name = name_.ToUTF8();
    // Without a space, find returns npos and the whole name is the node.
    return name.substr(0, name.find(' '));
}

XStr CDDADrive::registryPath() const
{
    return BuildSettingsKeyPath(L"\\CDRipper\\_DriveSettings\\" + RemoveTrailingSlashes(MakeSafeName(name_)));
}

namespace CDDA
{

static std::optional<CDDADrive> identify(clCDDA &drive, const std::string &node)
{
    const std::optional<XStr> deviceName = drive.ReadDeviceName();
    return deviceName ? std::optional(CDDADrive(XStr::FromUTF8(node) + L" [" + *deviceName + L"]"))
                      : std::nullopt;
}

std::optional<CDDADrive> driveAtNode(const std::string &node)
try {
    clCDDA drive(node);
    if (!drive.Device().HasDisc())
        return std::nullopt;
    const std::optional<CDDADrive> identified = identify(drive, node);
    const std::optional<TOC> toc = drive.ReadTOC();
    return toc && CountAudioTracks(*toc) > 0 ? identified : std::nullopt;
} catch (const RipError &) {
    return std::nullopt;
}

std::optional<CDDADrive> anyDrive()
{
    for (const std::string &node : ListOpticalDriveNodes())
        try {
            clCDDA drive(node);
            if (std::optional<CDDADrive> identified = identify(drive, node))
                return identified;
        } catch (const RipError &) {   // there is no such drive
        }
    return std::nullopt;
}

std::vector<CDDADrive> drives()
{
    std::vector<CDDADrive> drives;
    for (const std::string &node : ListOpticalDriveNodes())
        if (std::optional<CDDADrive> drive = driveAtNode(node))
            drives.push_back(std::move(*drive));
    return drives;
}

std::optional<CDDADrive> driveAt(std::wstring_view name)
{
    const CDDADrive wanted(name);
    // The whole name is compared, so another model at the same node is not accepted.
    return driveAtNode(wanted.node()) == wanted ? std::optional(wanted) : std::nullopt;
}

}   // namespace CDDA
