#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "core/text/options.h"

#include <set>

// Moves an audio file together with the files that belong to it. The options are those of "[Arrange Audio]".
// errno is EEXIST if another file has the name. If a picture can't be moved, it stays, and that is reported.
[[nodiscard]] bool MoveAudioFile(const XStr &source, const XStr &target, const XListElementValue &options,
                                 const ReplaceableFiles &replaceable, const STNStdReport &report);

// The pictures of an album belong to all songs of their folder, which may be moved to several folders. So
// they are copied to each, and removed after the last song has left, if all those folders have them. In a
// folder with songs of several albums they stay, since it isn't known which album they show, and they don't
// go to such a folder either. Pictures above the folders of discs belong to all songs in and below their
// folder.
void CopyAlbumPictures(const XStr &oldFolder, const XStr &newFolder, const XListElementValue &options,
                       const STNStdReport &report);
void RemoveCopiedPictures(const XStr &oldFolder, const std::set<XStr> &newFolders,
                          const XListElementValue &options, bool areAboveDiscs);
// For songs that were moved without their pictures.
void ReportLeftPictures(const XStr &oldFolder, const XStr &newFolder, const STNStdReport &report);
void ReportKeptPictures(const XStr &folder, const XStr &reason, const XListElementValue &options,
                        const STNStdReport &report);
