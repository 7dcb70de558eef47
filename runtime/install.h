#pragma once

#include <expected>
#include <vector>

#include "runtime/host_data.h"

namespace quillmere {

/// The extensions in the order of their installation: each behind those that it needs. Runtimes are given them in this
/// order; a test checks that extensions.def lists them so.
std::expected<std::vector<const Extension*>, CoreError> order_extensions(std::span<const Extension> extensions);

/// Adds the function of an op to an ordinary object. False: the object has a property of that name already.
bool add_op(Agent& agent, quor::Object object, const Op& op, std::uint8_t attributes);

/// Gives the running realm the ops of the host's extensions and the globals of their modules.
std::expected<void, CoreError> install_extensions(Agent& agent);

/// Defines `__quor__`, which reaches into the engine, on the running realm's global object.
void install_internals(Agent& agent, Gc gc);

}
