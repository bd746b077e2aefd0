#pragma once

#include <QList>

#include <algorithm>

// Moves the items at the given rows, which must be in ascending order, as one block before the item at the
// destination, or to the end when the destination is the number of items. Returns the new row of the block's
// first item.
template <class Items>
int moveItems(Items &items, const QList<int> &rows, int destination)
{
    destination = std::clamp(destination, 0, static_cast<int>(items.size()));
    const auto at = [&](int row) { return items.begin() + row; };
    int first = destination, end = destination;
    for (auto row = rows.rbegin(); row != rows.rend(); ++row)
        if (*row < destination)
            std::rotate(at(*row), at(*row + 1), at(first--));
    for (const int row : rows)
        if (row >= destination)
            std::rotate(at(end++), at(row), at(row + 1));
    return first;
}
