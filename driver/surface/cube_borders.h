// Cube textures whose faces have a border with the texels of their neighbours, so that a filter sees no edges. The
// border lies right of and below the face: the right and the left column, the bottom and the top row.
#pragma once

#include "driver/surface/textures.h"

// Edge of the faces that a texture's counterpart with borders has.
uint32_t MipSizeClass(uint32_t edge);
// Its face 0 of the largest level, or null. Each face is the companion in `borderedPair` of the texture's own.
CSurface* CubeCompanionCreate(CMipCubeTexture* texture);
// FALSE when a border couldn't be drawn; the texture stays dirty then.
BOOL CubeBordersUpdate(CMipCubeTexture* texture);
