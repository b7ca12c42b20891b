// Random tests do the same each time, unless SEED and CALLS say what they begin with and how much they do.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <map>
#include <string>

inline std::map<std::string, uint32_t> given;  // to the test that runs; printed when it fails

// What the environment says, else the usual. A generator's own number is added to SEED.
inline uint32_t Given(const char* name, uint32_t usual = 0) {
  const char* value = std::getenv(name);
  return given[name] = value ? std::strtoul(value, nullptr, 0) : usual;
}
