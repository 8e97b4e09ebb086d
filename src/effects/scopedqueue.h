#pragma once

namespace renderer {

// Empties a queue after its pass, also when an exception ends it: the queues of a view stay, so that no frame
// allocates, but what is in them may end before the next frame.
template <typename Queue>
class ScopedQueue {
public:
    explicit ScopedQueue(Queue& queue) : queue_(queue) {}
    ~ScopedQueue() { queue_.clear(); }
    ScopedQueue(const ScopedQueue&) = delete;
    ScopedQueue& operator=(const ScopedQueue&) = delete;

private:
    Queue& queue_;
};

}  // namespace renderer
