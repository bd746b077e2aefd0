/*
 * Implements the objects that a plug-in calls back into: messages, byte streams, parameter
 * changes, and the frame with its run loop. Edits arrive through performEdit and end up in one
 * queue per parameter, where a later value replaces an earlier one until Clear empties the map.
 * Handlers and timers registered with EditorFrame are merely recorded; they run inside Dispatch,
 * on the thread that calls it. Messages live on the heap and are deleted with their last
 * reference.
 */
#include "vst3_host_objects.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>
#include <variant>

#include <poll.h>

namespace vst3
{

namespace
{

// A message is its own attribute list, so getAttributes returns the same object and adds no
// reference. The list stays valid as long as the message does.
class Message : public Object<IMessage, IAttributeList>
{
public:
    FIDString getMessageID() override { return id_.c_str(); }
    // A null ID becomes an empty one, because a std::string can't be assigned from null.
    void setMessageID(FIDString id) override { id_ = id ? id : ""; }
    IAttributeList *getAttributes() override { return this; }

    tresult setInt(AttrID id, int64 value) override { return Set(id, value); }
    tresult setFloat(AttrID id, double value) override { return Set(id, value); }
    tresult setString(AttrID id, const TChar *text) override { return Set(id, std::u16string(text)); }
    tresult setBinary(AttrID id, const void *data, uint32 size) override
    {
        // The std::string serves as a byte container here: the explicit size keeps zero bytes, and
        // the type tells binary data from text, which is a std::u16string.
        return Set(id, std::string(static_cast<const char *>(data), size));
    }

    tresult getInt(AttrID id, int64 &value) override
    {
        return Get<int64>(id, [&](int64 stored) { value = stored; });
    }
    tresult getFloat(AttrID id, double &value) override
    {
        return Get<double>(id, [&](double stored) { value = stored; });
    }
    tresult getString(AttrID id, TChar *text, uint32 size) override
    {
        return Get<std::u16string>(id, [&](const std::u16string &stored) {
            // The size counts bytes, not letters: a text of 2 letters needs 6 bytes with its
            // terminator.
            std::memcpy(text, stored.c_str(), std::min<size_t>(size, (stored.size() + 1) * sizeof(TChar)));
        });
    }
    tresult getBinary(AttrID id, const void *&data, uint32 &size) override
    {
        return Get<std::string>(id, [&](const std::string &stored) {
            // The caller gets a pointer into the stored value, not a copy. It becomes invalid when
            // the attribute is set again or the message is deleted.
            data = stored.data();
            size = static_cast<uint32>(stored.size());
        });
    }

private:
    using Value = std::variant<int64, double, std::u16string, std::string>;

    // Needed because createInstance uses new; the inherited Destroy does nothing.
    void Destroy() override { delete this; }
    tresult Set(AttrID id, Value value)
    {
        values_[id] = std::move(value);
        return kResultOk;
    }
    template <class Type>
    tresult Get(AttrID id, auto copyValue) const
    {
        const auto found = values_.find(id);
        // Types are not converted: a value stored with setInt can't be read with getFloat. On a
        // missing or different value the caller's variable stays untouched.
        if (found == values_.end() || !std::holds_alternative<Type>(found->second))
            return kResultFalse;
        copyValue(std::get<Type>(found->second));
        return kResultOk;
    }

    std::string id_;
    std::map<std::string, Value> values_;
};

}   // namespace

tresult MemoryStream::read(void *buffer, int32 count, int32 *done)
{
    if (count < 0)
        return kInvalidArgument;
    // Near the end fewer bytes are copied: with 10 bytes, position 8 and count 4, it is 2. At the
    // end it is 0, which still counts as success, so callers must look at done. The position must
    // not exceed the size, or copy throws; seek keeps to that.
    const size_t copied = Bytes.copy(static_cast<char *>(buffer), static_cast<size_t>(count), position_);
    position_ += copied;
    if (done)
        *done = static_cast<int32>(copied);
    return kResultOk;
}

tresult MemoryStream::write(void *buffer, int32 count, int32 *done)
{
    if (count < 0)
        return kInvalidArgument;
    const auto size = static_cast<size_t>(count);
    // Overwrites what is there and appends the rest: with 10 bytes, position 8 and 4 new bytes,
    // the last 2 are replaced and the stream grows to 12.
    Bytes.replace(position_, size, static_cast<const char *>(buffer), size);
    position_ += size;
    if (done)
        *done = count;
    return kResultOk;
}

tresult MemoryStream::seek(int64 offset, int32 mode, int64 *result)
{
    // A mode other than Set and Cur counts from the end.
    const size_t origin = mode == kIBSeekSet ? 0 : mode == kIBSeekCur ? position_ : Bytes.size();
    // Clamping keeps the position within the data, so seeking can't create a gap: an offset of -20
    // from position 5 gives 0.
    position_ = static_cast<size_t>(
        std::clamp<int64>(static_cast<int64>(origin) + offset, 0, static_cast<int64>(Bytes.size())));
    if (result)
        *result = static_cast<int64>(position_);
    return kResultOk;
}

tresult HostApplication::getName(String128 name)
{
    // The array includes its terminator, so 11 units are copied.
    std::ranges::copy(u"Vellumsong", name);
    return kResultOk;
}

tresult HostApplication::createInstance(TUID, TUID interfaceId, void **result)
{
    // The new message starts with one reference, which owned takes over. queryInterface adds one
    // for the caller, then the temporary drops its own. If the interface is not supported, that
    // drop deletes the message.
    return owned(new Message)->queryInterface(interfaceId, result);
}

tresult ParameterQueue::getPoint(int32 index, int32 &offset, ParamValue &value)
{
    offset = 0;
    value = Value;
    return index == 0 ? kResultOk : kResultFalse;
}

tresult ParameterQueue::addPoint(int32, ParamValue value, int32 &index)
{
    Value = value;
    index = 0;
    return kResultOk;
}

IParamValueQueue *ParameterChanges::getParameterData(int32 index)
{
    return index >= 0 && index < getParameterCount() ? &std::next(queues_.begin(), index)->second : nullptr;
}

IParamValueQueue *ParameterChanges::addParameterData(const ParamID &id, int32 &index)
{
    // An existing queue is reused. The index is the position in ID order, so it can shift: after
    // adding ID 7 and then 3, both calls returned 0, but 7 is now at 1. The returned pointers stay
    // valid until Clear, since map nodes don't move.
    const auto entry = queues_.try_emplace(id).first;
    entry->second.Id = id;
    index = static_cast<int32>(std::distance(queues_.begin(), entry));
    return &entry->second;
}

tresult ParameterChanges::performEdit(ParamID id, ParamValue value)
{
    int32 index;
    return addParameterData(id, index)->addPoint(0, value, index);
}

// Handlers may register and unregister others, so the loops run over copies.
void EditorFrame::Dispatch()
{
    // The timeout of 0 makes poll return at once. The descriptor is looked up again because an
    // earlier handler may have removed it or given it to another handler.
    for (const auto &[descriptor, handler] : std::map(descriptors_)) {
        pollfd entry = {descriptor, POLLIN, 0};
        if (descriptors_.contains(descriptor) && poll(&entry, 1, 0) > 0)
            descriptors_[descriptor]->onFDIsSet(descriptor);
    }
    const auto now = std::chrono::steady_clock::now();
    for (const auto &[handler, timer] : std::map(timers_)) {
        if (timers_.contains(handler) && timer.Due <= now) {
            // Set before the call, because onTimer may unregister its own timer, and a later
            // access with [] would insert it again. Counting from now means that missed intervals
            // are not made up: a 20 ms timer that is 50 ms late fires once.
            timers_[handler].Due = now + timer.Interval;
            handler->onTimer();
        }
    }
}

tresult EditorFrame::resizeView(IPlugView *view, ViewRect *size)
{
    window_.Resize(size->getWidth(), size->getHeight());
    return view->onSize(size);
}

tresult EditorFrame::registerEventHandler(Linux::IEventHandler *handler, Linux::FileDescriptor descriptor)
{
    descriptors_[descriptor] = handler;
    return kResultOk;
}

tresult EditorFrame::unregisterEventHandler(Linux::IEventHandler *handler)
{
    // One handler can serve several descriptors, so all its entries go.
    std::erase_if(descriptors_, [&](const auto &entry) { return entry.second == handler; });
    return kResultOk;
}

tresult EditorFrame::registerTimer(Linux::ITimerHandler *handler, Linux::TimerInterval milliseconds)
{
    // The empty due time is the clock's epoch, so a new timer is due at the next Dispatch rather
    // than after one interval.
    timers_[handler] = {std::chrono::milliseconds(milliseconds), {}};
    return kResultOk;
}

tresult EditorFrame::unregisterTimer(Linux::ITimerHandler *handler)
{
    timers_.erase(handler);
    return kResultOk;
}

}   // namespace vst3
