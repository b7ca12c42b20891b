// Shows a video on a second output as well.
#pragma once

class CVideoMirror;

// Deletes the mirror window of a surface.
inline void VideoMirrorDelete(CVideoMirror*) {}
