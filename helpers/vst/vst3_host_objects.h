#pragma once

#include "editor_window.h"

#include <atomic>
#include <chrono>
#include <map>
#include <string>
#include <vector>

#include <pluginterfaces/base/ibstream.h>
#include <pluginterfaces/gui/iplugview.h>
#include <pluginterfaces/vst/ivstaudioprocessor.h>
#include <pluginterfaces/vst/ivsteditcontroller.h>
#include <pluginterfaces/vst/ivsthostapplication.h>
#include <pluginterfaces/vst/ivstparameterchanges.h>

// The objects that the host provides to a VST 3 plug-in.

namespace vst3
{

using namespace Steinberg;
using namespace Steinberg::Vst;

// Implements the reference count and queryInterface. The first reference belongs to the creator, so an object
// can also be a member or a local variable.
template <class First, class... Others>
class Object : public First, public Others...
{
public:
    virtual ~Object() = default;

    tresult queryInterface(const TUID id, void **result) override
    {
        *result = nullptr;
        if (FUnknownPrivate::iidEqual(id, FUnknown::iid))
            *result = static_cast<First *>(this);
        MatchInterface<First>(id, result);
        (MatchInterface<Others>(id, result), ...);
        if (!*result)
            return kNoInterface;
        addRef();
        return kResultOk;
    }
    uint32 addRef() override { return ++references_; }
    uint32 release() override
    {
        const uint32 remaining = --references_;
        if (!remaining)
            Destroy();
        return remaining;
    }

protected:
    virtual void Destroy() {}   // for objects that were created with new

private:
    template <class Interface>
    void MatchInterface(const TUID id, void **result)
    {
        if (FUnknownPrivate::iidEqual(id, Interface::iid))
            *result = static_cast<Interface *>(this);
    }

    std::atomic<uint32> references_ = 1;
};

class MemoryStream : public Object<IBStream>
{
public:
    explicit MemoryStream(std::string bytes = {}) : Bytes(std::move(bytes)) {}

    tresult read(void *buffer, int32 count, int32 *done) override;
    tresult write(void *buffer, int32 count, int32 *done) override;
    tresult seek(int64 offset, int32 mode, int64 *result) override;
    tresult tell(int64 *position) override { return seek(0, kIBSeekCur, position); }

    std::string Bytes;

private:
    size_t position_ = 0;
};

// Creates the messages that a plug-in's processor and controller send each other.
class HostApplication : public Object<IHostApplication>
{
public:
    tresult getName(String128 name) override;
    tresult createInstance(TUID classId, TUID interfaceId, void **result) override;
};

// Keeps only the last value.
class ParameterQueue : public Object<IParamValueQueue>
{
public:
    ParamID getParameterId() override { return Id; }
    int32 getPointCount() override { return 1; }
    tresult getPoint(int32 index, int32 &offset, ParamValue &value) override;
    tresult addPoint(int32 offset, ParamValue value, int32 &index) override;

    ParamID Id = 0;
    ParamValue Value = 0;
};

// The parameter changes for one block. It also collects the changes that the user makes in the editor.
class ParameterChanges : public Object<IParameterChanges, IComponentHandler>
{
public:
    void Clear() { queues_.clear(); }

    int32 getParameterCount() override { return static_cast<int32>(queues_.size()); }
    IParamValueQueue *getParameterData(int32 index) override;
    IParamValueQueue *addParameterData(const ParamID &id, int32 &index) override;

    tresult beginEdit(ParamID) override { return kResultOk; }
    tresult performEdit(ParamID id, ParamValue value) override;
    tresult endEdit(ParamID) override { return kResultOk; }
    tresult restartComponent(int32) override { return kResultOk; }

private:
    std::map<ParamID, ParameterQueue> queues_;
};

// The window of an editor, and the event loop for the editor's descriptors and timers.
class EditorFrame : public Object<IPlugFrame, Linux::IRunLoop>
{
public:
    explicit EditorFrame(EditorWindow &window) : window_(window) {}
    void Dispatch();

    tresult resizeView(IPlugView *view, ViewRect *size) override;
    tresult registerEventHandler(Linux::IEventHandler *handler, Linux::FileDescriptor descriptor) override;
    tresult unregisterEventHandler(Linux::IEventHandler *handler) override;
    tresult registerTimer(Linux::ITimerHandler *handler, Linux::TimerInterval milliseconds) override;
    tresult unregisterTimer(Linux::ITimerHandler *handler) override;

private:
    struct Timer {
        std::chrono::milliseconds Interval;
        std::chrono::steady_clock::time_point Due;
    };

    EditorWindow &window_;
    std::map<Linux::FileDescriptor, Linux::IEventHandler *> descriptors_;
    std::map<Linux::ITimerHandler *, Timer> timers_;
};

}   // namespace vst3
