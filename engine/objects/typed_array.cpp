#include "engine/objects/exotic.h"

namespace quor {

const ExoticKind typed_array_kind = {};

}
