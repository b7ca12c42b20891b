// Private requests of the board's own programs.
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/validation.h"
#include "driver/ddvideo/mirror/client_tracker.h"
#include "driver/display/flip_controller.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/draw_users.h"
#include "driver/escape/utility_service.h"

namespace {

uint32_t EscQuerySupport(uint32_t inputBytes, const void* input) {
  uint32_t code;
  if (!input || inputBytes < sizeof code) return 0;
  MemCopyBytes(&code, input, sizeof code);
  switch (code) {
    case kEscapeOpenGlCommand:
    case kEscapeOpenGlInfo:
    case kEscapeFollowWindow: return 1;
    case kEscapeUtility: return 0xFFFF0000 | kEscapeUtility;
    case kEscapeUtility2:
    case kEscapeUtilityLarge: return code;
    default: return 0;
  }
}

uint32_t OglGetInfo(uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output) {
  constexpr WCHAR kName[] = u"QVLOGL";
  uint32_t question;  // 0: the client's name
  if (!input || !output || inputBytes < sizeof question || outputBytes < sizeof(ClientNameReply)) return kRequestFailed;
  MemCopyBytes(&question, input, sizeof question);
  if (question) return kRequestFailed;
  constexpr uint32_t kVersions[] = {2, 1};
  MemCopyBytes(output, kVersions, sizeof kVersions);
  MemCopyBytes(static_cast<ClientNameReply*>(output)->name, kName, sizeof kName);
  return 1;
}

// Somebody wants to know about a window, or doesn't any more. 1: it is done, or the reply says why not.
uint32_t EscWndObjSetup(CPdev* pdev, SURFOBJ* surface, uint32_t inputBytes, const void* input, uint32_t outputBytes,
                        void* output) {
  constexpr uint32_t kDrawing = 1, kFilm = 2, kDamage = 3;
  struct Header { uint32_t purpose, create; } header;
  if (!pdev || !input || !output || inputBytes < sizeof header) return 0;
  MemCopyBytes(&header, input, sizeof header);
  if (header.purpose == kDrawing) {
    ClientFollowWindow window;
    if (inputBytes < sizeof window) return 0;
    MemCopyBytes(&window, input, sizeof window);
    OglWindowRegister(pdev, surface, window);
    return 1;
  }
  const CDevLockGuard lock(pdev);
  if (header.purpose == kFilm) {
    struct FilmRequest { uint32_t purpose, reserved, follows; } film;
    if (inputBytes < sizeof film || outputBytes < sizeof(uint32_t)) return 0;
    MemCopyBytes(&film, input, sizeof film);
    const uint32_t isFollowed = film.follows && pdev->enabled && MirrorClientWindowSetup(pdev, surface);
    MemCopyBytes(output, &isFollowed, sizeof isFollowed);
    return 1;
  }
  if (header.purpose != kDamage) return 0;

  // To remove a notifier, its event needn't be named.
  DamageRequest request = {};
  const uint32_t needed = header.create ? sizeof request : offsetof(DamageRequest, userEvent);
  if (inputBytes - sizeof header.purpose < needed || (header.create && outputBytes < sizeof(DamageReply))) return 0;
  MemCopyBytes(&request, static_cast<const uint8_t*>(input) + sizeof header.purpose, needed);
  request.create = header.create;
  DamageReply reply = {};
  DamageNotifierSetup(pdev, surface, request, &reply);
  if (header.create) MemCopyBytes(output, &reply, sizeof reply);
  return 1;
}

// Not all of them do it each time.
BOOL ChangesOutputs(ULONG escape, ULONG inputBytes, const void* input) {
  if ((escape != kEscapeUtility && escape != kEscapeUtility2) || !input || inputBytes < sizeof(UtilityHeader))
    return FALSE;
  UtilityHeader header;
  __builtin_memcpy(&header, input, sizeof header);
  switch (header.code) {
    case kSetFeature:
    case kSetFeatureParameters:
    case kSetOutputParameters:
    case kSetMode:
    case kSetTiming:
    case kSetZoom: return TRUE;
    default: return FALSE;
  }
}

ULONG Serve(CPdev* pdev, ULONG iEsc, ULONG cjIn, PVOID pvIn, ULONG cjOut, PVOID pvOut) {
  const CDevLockGuard lock(pdev);
  switch (iEsc) {
    case kEscapeQuerySupport: return EscQuerySupport(cjIn, pvIn);
    case kEscapeOpenGlCommand: return kRequestFailed;  // commands come another way
    case kEscapeOpenGlInfo: return OglGetInfo(cjIn, pvIn, cjOut, pvOut);
    case kEscapeUtility:
    case kEscapeUtility2: return EscapePacketDispatch(pdev, cjIn, pvIn, cjOut, pvOut);
    case kEscapeUtilityLarge: return EscapePacketDispatchLarge(pdev, cjIn, pvIn, cjOut, pvOut);
    case kEscapeSmoothing: Esc3dDebugFlag = !Esc3dDebugFlag; return 0;
    default: return 0;
  }
}

}  // namespace

ULONG DDICALL DrvEscape(SURFOBJ* pso, ULONG iEsc, ULONG cjIn, PVOID pvIn, ULONG cjOut, PVOID pvOut) {
  CPdev* pdev = PdevOf(pso->dhpdev);
  // Some of these look at several boards, and take the locks themselves.
  if (iEsc == kEscapeClient) return ClientEscapeDispatch(pdev, cjIn, pvIn, cjOut, pvOut);
  if (iEsc == kEscapeFollowWindow) return EscWndObjSetup(pdev, pso, cjIn, pvIn, cjOut, pvOut);
  ULONG answer;
  if (ChangesOutputs(iEsc, cjIn, pvIn)) {
    const CDevLockBetweenFlips lock(pdev->adapter);
    answer = Serve(pdev, iEsc, cjIn, pvIn, cjOut, pvOut);
  } else {
    answer = Serve(pdev, iEsc, cjIn, pvIn, cjOut, pvOut);
  }
  OverlaysFollowViews(pdev);
  return answer;
}
