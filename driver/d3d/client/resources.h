// Surfaces and textures of OpenGL programs.
#pragma once

#include "driver/d3d/client/client.h"

// A resource that was shared, without its memory: to make it again after a change of the mode.
struct ResourceBackup : DevObject {
  ResourceBackup() = default;
  ~ResourceBackup() { DevFree(pixels); }
  ResourceBackup(const ResourceBackup&) = delete;
  ResourceBackup& operator=(const ResourceBackup&) = delete;

  ClientResourceDescription description;
  uint32_t identity = 0;
  uint32_t creator = 0;
  uint8_t* pixels = nullptr;  // of all faces and levels, without gaps; null for what the head's programs share
  uint32_t bytes = 0;         // so many
};

// Programs may count on plain rows in textures of luminance.
bool ClientKeepsLuminanceRows(const CPdev* pdev);

void ClientBackUpResources(CClient* client);
// FALSE: some couldn't be made. They wait for the next time.
BOOL ClientRestoreResources(CClient* client);
void ClientForgetBackups(CClient* client);
