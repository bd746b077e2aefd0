#pragma once

#include <QString>

#include <functional>
#include <memory>

class CDDATrackList;
struct ZKTCheckFilenamesState;

// What a session needs of its window: messages and questions to the user, and what the user is doing.
class RipperPrompts
{
public:
    virtual ~RipperPrompts() = default;

    // The message closes after the given number of seconds. With 0, it stays until the user closes it.
    virtual void showMessage(const QString &message, int autoDismissSeconds) = 0;
    // The message is about the shown disc. It also closes when that disc leaves.
    virtual void showDiscMessage(const QString &message) = 0;
    virtual void showDiscNote(const QString &message) = 0;   // the same, without taking the keys
    // Shows a notification if the user works in another window, while something needs an answer here.
    virtual void notifyIfAway(const QString &message) = 0;
    // Tidies up after rips whose disk was disconnected and may be back. Then calls the function.
    virtual void recoverInterruptedRips(std::function<void()> done) = 0;
    // The user can uncheck or rename entries whose destinations exist, and learns whether players would mix
    // the disc with another one in the folder.
    virtual void askAboutExistingFiles(const std::shared_ptr<ZKTCheckFilenamesState> &state,
                                       std::function<void(bool start)> done) = 0;
    // Reports on a rip that has just ended, after which the disc may have been ejected.
    virtual void showStatusLog(const CDDATrackList &disc, bool isEjected) = 0;
    // Whether the user is editing or searching the metadata of the shown disc.
    virtual bool isEditing() const = 0;
};
