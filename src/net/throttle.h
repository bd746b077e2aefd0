#pragma once

#include <cstddef>

// Limits or counts what a connection transfers.
class XNetThrottle
{
public:
    virtual ~XNetThrottle() = default;

    virtual void OnSent(size_t) {}   // bytes, after each successful call
    virtual void OnReceived(size_t) {}
    // Called before each wait and every 50 ms during it. It may sleep to slow the transfer down. False stops
    // the transfer with a network_error.
    virtual bool Pause() { return true; }
};
