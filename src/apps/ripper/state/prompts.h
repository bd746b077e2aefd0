#pragma once

#include <QString>

#include <functional>
#include <memory>

class CDDATrackList;
struct ZKTCheckFilenamesState;

// What the state of a window tells and asks the user.
class RipperPrompts
{
public:
    virtual ~RipperPrompts() = default;

    // It goes by itself after the seconds; with 0 it stays until it is closed.
    virtual void showMessage(const QString &message, int autoDismissSeconds) = 0;
    // The user may uncheck and rename entries whose destinations exist.
    virtual void askAboutExistingFiles(const std::shared_ptr<ZKTCheckFilenamesState> &state,
                                       std::function<void(bool start)> done) = 0;
    virtual void showStatusLog(const CDDATrackList &disc) = 0;
};
