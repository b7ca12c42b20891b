/*
 * Lists the pairs of functions that build and take down the parts of a device. The CPdev
 * constructor calls the init functions by rising index and counts each success in rowsDone; the
 * destructor counts back down and calls the cleanups. The position of a row is therefore its
 * dependency: an init may use what lower rows have made, and a cleanup still finds those rows
 * intact. Moving a row changes both orders at once. The table is constinit, so it is filled in at
 * compile time and needs no code to run before the first device is made.
 */
#include "driver/device/module_table.h"

#include "driver/core/board_memory.h"
#include "driver/core/buffer_registry.h"
#include "driver/core/formats.h"
#include "driver/core/fpu_area.h"
#include "driver/core/profiles.h"
#include "driver/core/settings.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/client/client.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/head_record.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/display/config_manager.h"
#include "driver/display/flip_controller.h"
#include "driver/display/head_table.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/engine_channels.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/draw2d/primary_surfaces.h"
#include "driver/draw2d/surface_save.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/draw2d/text/glyph_cache.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/memory/memory_plan.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/fences.h"
#include "driver/ring/indirect_buffer.h"
#include "driver/ring/programs.h"
#include "driver/shaders/program_library.h"
#include "driver/state/engine_state.h"
#include "driver/surface/process_memory.h"

namespace {
// Fills a row that has nothing to build. The constructor calls through the pointer without a test
// for null, so an empty row needs a real function. It has to return TRUE, because FALSE would end
// the construction of the device at this row.
BOOL NoInit(CPdev*) { return TRUE; }
// Stands in where an init leaves nothing to take down, as in rows 3, 11 and 28. The destructor
// calls the cleanup of every row that succeeded, again without a test for null. A row whose init
// failed isn't counted and gets no cleanup: if row 12 fails, rowsDone is 12 and the cleanups run
// from row 11 down to row 0.
void NoCleanup(CPdev*) {}
}  // namespace

// Rows 6 and 8 stay empty.
constinit const ModuleRow PdevModuleTable[kModuleRows] = {
    /* 0 */ {HeadHandleModuleInit, HeadHandleModuleCleanup},
    /* 1 */ {ArenaModuleInit, ArenaModuleCleanup},
    /* 2 */ {BufferRegistryModuleInit, BufferRegistryModuleCleanup},
    /* 3 */ {MiniportAnnounceModuleInit, NoCleanup},
    /* 4 */ {FrameBufferModuleInit, FrameBufferModuleCleanup},
    /* 5 */ {RegisterApertureModuleInit, RegisterApertureModuleCleanup},
    /* 6 */ {NoInit, NoCleanup},
    /* 7 */ {RegIoModuleInit, RegIoModuleCleanup},
    /* 8 */ {NoInit, NoCleanup},
    /* 9 */ {ConfigModuleInit, ConfigModuleCleanup},
    /* 10 */ {CaptureTraceModuleInit, CaptureTraceModuleCleanup},
    /* 11 */ {MiniportNotifyModuleInit, NoCleanup},
    /* 12 */ {MemoryPlanModuleInit, MemoryPlanModuleCleanup},
    /* 13 */ {VidMemContextModuleInit, VidMemContextModuleCleanup},
    /* 14 */ {HeadProcessesModuleInit, HeadProcessesModuleCleanup},
    /* 15 */ {CmdBuffersModuleInit, CmdBuffersModuleCleanup},
    /* 16 */ {FenceRequestModuleInit, FenceRequestModuleCleanup},
    /* 17 */ {EngineStateModuleInit, EngineStateModuleCleanup},
    /* 18 */ {PaletteModuleInit, PaletteModuleCleanup},
    /* 19 */ {SurfaceBindModuleInit, SurfaceBindModuleCleanup},
    /* 20 */ {DevBitmapsModuleInit, DevBitmapsModuleCleanup},
    /* 21 */ {HeadTableCreate, HeadTableDestroy},
    /* 22 */ {PrimaryModuleInit, PrimarySurfacesRelease},
    /* 23 */ {GlyphCacheModuleInit, GlyphCacheModuleCleanup},
    /* 24 */ {EngineChannelsModuleInit, EngineChannelsModuleCleanup},
    /* 25 */ {Engine2dStateModuleInit, Engine2dStateModuleCleanup},
    /* 26 */ {EngineChannelBModuleInit, EngineChannelBModuleCleanup},
    /* 27 */ {EngineChannelAModuleInit, EngineChannelAModuleCleanup},
    /* 28 */ {Hw2dContextInit, NoCleanup},
    /* 29 */ {PointerModuleInit, PointerModuleCleanup},
    /* 30 */ {FpuAreaModuleInit, FpuAreaModuleCleanup},
    /* 31 */ {CmdProgramModuleInit, CmdProgramModuleCleanup},
    /* 32 */ {AggregateModuleInit, AggregateModuleCleanup},
    /* 33 */ {DdDriverModuleInit, DdDriverModuleCleanup},
    /* 34 */ {FormatModuleInit, FormatModuleCleanup},
    /* 35 */ {ProgramLibModuleInit, ProgramLibModuleUninit},
    /* 36 */ {DisplayHeadsModuleInit, DisplayHeadsModuleCleanup},
    /* 37 */ {D3dHandleTablesModuleInit, D3dHandleTablesModuleCleanup},
    /* 38 */ {FlipControllersCreate, FlipControllersDelete},
    /* 39 */ {SurfaceSaveModuleInit, SurfaceSaveModuleCleanup},
    /* 40 */ {WindowRegistryCreate, WindowRegistryDestroy},
    /* 41 */ {OverlayModuleInit, OverlayModuleCleanup},
    /* 42 */ {ProfileModuleInit, ProfileModuleCleanup},
    /* 43 */ {ScalerResetModuleInit, NoCleanup},
    /* 44 */ {PdevListAdd, PdevListRemove},
    /* 45 */ {ClientsModuleInit, ClientsModuleCleanup},
};
