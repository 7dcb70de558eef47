#pragma once

#include "engine/objects/object.h"

namespace quor {

/// A Proxy (tag 31). Revoked: target and handler are word 0; what it could do when it was made stays.
struct ProxyHeapData {
    Object target, handler;
    bool callable = false, constructor = false;

    void for_each_handle(auto&& visit) { visit(target), visit(handler); }
};

/// The function `revoke` that Proxy.revocable answers (tag 19).
struct ProxyRevokerHeapData {
    Index<ObjectRecord> backing_object;
    Object proxy;  // word 0 after the first call

    void for_each_handle(auto&& visit) { visit(backing_object), visit(proxy); }
};

}
