#pragma once

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>

// What the XCB library gives to its callers, to be given back by them.
namespace platform {

struct Disconnect {
    void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};
using Connection = std::unique_ptr<xcb_connection_t, Disconnect>;

struct FreeAnswer {
    void operator()(void* answer) const { std::free(answer); }
};
template <typename Reply>
using Answer = std::unique_ptr<Reply, FreeAnswer>;

}  // namespace platform
