#pragma once

#include "core/text/string_list.h"
#include "core/threads/abort.h"

#include <optional>

// Online suggestions for the text that the user is typing into a tag field.
class ZKTAutoComplete
{
public:
    // Blocks. For the field "album", `match` is an artist, and the suggestions are the albums of that artist.
    // Returns an empty list if the service found nothing, and no value if it failed or after cancel(). An
    // abort of the thread does not end the request.
    std::optional<XStrList> readSuggestions(std::wstring_view lowerCaseField, const XStr &match);
    void cancel() { cancelled_.set(); }   // may be called from any thread; also cancels all later requests

private:
    KL::aborter cancelled_;
};
