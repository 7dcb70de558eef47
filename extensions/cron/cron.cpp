#include "extensions/profile.h"

namespace quillmere {

constinit const Extension cron_extension{.name = "quillmere:cron"};

}
