// A host that remembers what the library tells it.
#pragma once

#include <string>

#include "runtime/host.h"

namespace h264::testing {

void* listen(const char* name);  // a HostResourceCallback
std::string take_messages();     // everything since the last call, one message a line

}  // namespace h264::testing
