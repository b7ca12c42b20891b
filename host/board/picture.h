// What an output shows, as a file.
#pragma once

#include <string>

#include "host/board/heads.h"

namespace host {

// False when the file can't be written.
bool SavePng(const Picture& picture, const std::string& file);

}  // namespace host
