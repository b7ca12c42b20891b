// What an output shows, as a file.
#pragma once

#include <string>

#include "host/board/heads.h"

bool SavePng(const host::Picture& picture, const std::string& file);
