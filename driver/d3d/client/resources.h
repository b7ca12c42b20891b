// Surfaces and textures of OpenGL programs.
#pragma once

#include "driver/d3d/client/client.h"

// Pixels of all faces and levels, without gaps. All who may make the resource again share them.
struct KeptPixels : DevObject {
  explicit KeptPixels(uint32_t bytes) : bytes(bytes), pixels(static_cast<uint8_t*>(DevAlloc(bytes))) {}
  ~KeptPixels() { DevFree(pixels); }
  KeptPixels(const KeptPixels&) = delete;
  KeptPixels& operator=(const KeptPixels&) = delete;

  const uint32_t bytes;
  uint8_t* const pixels;  // null: memory was refused
  uint32_t uses = 1;
};

// A resource that was shared, without its memory: to make it again after a change of the mode.
struct ResourceBackup : DevObject {
  ResourceBackup() = default;
  ~ResourceBackup() {
    if (kept && !--kept->uses) delete kept;
  }
  ResourceBackup(const ResourceBackup&) = delete;
  ResourceBackup& operator=(const ResourceBackup&) = delete;

  ClientResourceDescription description;
  uint32_t identity = 0;
  uint32_t creator = 0;
  KeptPixels* kept = nullptr;  // null for what the head's programs share
};

// Programs may count on plain rows in textures of luminance.
bool ClientKeepsLuminanceRows(const CPdev* pdev);

// All pixels of one level of a face: borders and slices, too, without gaps between them.
uint64_t ClientLevelBytes(const CSurface& surface);
BOOL ClientMoveLevel(CSurface* surface, uint8_t* pixels, BOOL toPixels);

// Before a resource goes: TRUE as long as a flip has to be shown first.
BOOL ClientHasToBeFlipped(const ClientResource* resource);

void ClientBackUpResources(CClient* client);
// The program may still write into what it has locked: keeps that memory until the program calls again.
void ClientKeepSeenMemory(CClient* client);
void ClientFreeSeenMemory(CClient* client);
// FALSE: some couldn't be made. They wait for the next time.
BOOL ClientRestoreResources(CClient* client);
void ClientForgetBackups(CClient* client);
