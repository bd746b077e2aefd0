#pragma once

#include <atomic>
#include <memory>

// Tells background work that nobody needs it any more. The work checks it between its steps. To interrupt its
// waits as well, abort its thread instead.
class KillSwitch
{
public:
    bool die() const { return die_; }
    void setDie(bool die) { die_ = die; }

private:
    std::atomic<bool> die_ = false;
};

// Belongs to whoever needs the work, and stops it when destroyed.
class KillSwitchHolder
{
public:
    KillSwitchHolder() = default;
    ~KillSwitchHolder() { killSwitch_->setDie(true); }
    KillSwitchHolder(const KillSwitchHolder &) = delete;
    KillSwitchHolder &operator=(const KillSwitchHolder &) = delete;

    std::shared_ptr<const KillSwitch> killSwitch() const { return killSwitch_; }   // for the work

private:
    const std::shared_ptr<KillSwitch> killSwitch_ = std::make_shared<KillSwitch>();
};
