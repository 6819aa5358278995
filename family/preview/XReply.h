// XCB's replies, events and errors with an owner. Null: the request failed, or the connection is lost.
#pragma once
#include <cstdlib>
#include <memory>

namespace nolvaret {

struct FreeXReply {
    void operator()(void* reply) const { std::free(reply); }
};

template <class Reply>
std::unique_ptr<Reply, FreeXReply> Own(Reply* reply) {
    return std::unique_ptr<Reply, FreeXReply>(reply);
}

}    // namespace nolvaret
