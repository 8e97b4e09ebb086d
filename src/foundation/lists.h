#pragma once

#include <algorithm>
#include <vector>

// Takes a pointer out of a list that keeps its order. Lists of thousands get shorter as they got longer: what leaves is
// looked for from the back, and with a whole scene each is the last one.
template <typename T>
void eraseFromBack(std::vector<T*>& list, const T* object) {
    const auto found = std::find(list.rbegin(), list.rend(), object);
    if (found != list.rend()) list.erase(std::next(found).base());
}
