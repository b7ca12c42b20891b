// NOT DONE: what the objects of subsystems that don't exist yet do when a device is enabled or disabled. Each step leaves
// this file with its subsystem.
#pragma once

#include "driver/core/pdev.h"

// OpenGL's frames in stereo rest while applications flip the screen.
inline void ClientFeaturesSuspend(CPdev*) {}
inline void ClientFeaturesResume(CPdev*) {}
