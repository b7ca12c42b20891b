#include "driver/escape/mirror_requests.h"

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/client_tracker.h"
#include "driver/ddvideo/mirror/mirror_window.h"

uint32_t ShowNextFilm(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  const MirrorCycled result = MirrorCyclePresenter(pdev);
  reply->words[0] = result == MirrorCycled::Done;
  reply->words[1] = static_cast<uint32_t>(result);
  return kServed;
}

uint32_t FollowProcess(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields {
    MirrorSourceSettings settings;
    uint32_t reserved[3];
    uint32_t isQuestion;
  };
  static_assert(sizeof(UtilityHeader) + offsetof(Fields, isQuestion) == 40);
  const auto& fields = request.As<Fields>();
  if (!(pdev->shared->boardFeatures & kFeatureMirror)) return kServed;
  if (!fields.isQuestion) {
    CHwAccessGuard access(pdev->adapter);
    CFpuGuard fpu(&pdev->aggregate->fpuArea);
    MirrorSourceConfigure(pdev, fields.settings);
  }
  reply->words[0] = 1;
  return kServed;
}

uint32_t ChooseMirrorOptions(CPdev* pdev, const UtilityRequest& request, UtilityReply*) {
  constexpr struct { uint32_t asked, mask, value;
  } kOptions[] = {{1u << 0, kMirrorReserved3, 1u << 3},
                  {1u << 1, kMirrorReserved3, 1u << 4},
                  {1u << 4, kMirrorOneField, kMirrorOneField},
                  {1u << 8, kMirrorReserved1, 0},
                  {1u << 9, kMirrorReserved1, kMirrorReserved1},
                  {1u << 12, kMirrorIgnoresPace, 0},
                  {1u << 13, kMirrorIgnoresPace, kMirrorIgnoresPace},
                  {1u << 16, kMirrorReserved2, kMirrorReserved2},
                  {1u << 17, kMirrorReserved2, 0},
                  {1u << 24, kMirrorRate30 | kMirrorRate25, kMirrorRate30},
                  {1u << 25, kMirrorRate30 | kMirrorRate25, kMirrorRate25}};
  if (!(pdev->shared->boardFeatures & kFeatureMirrorOptions)) return kRequestFailed;
  uint32_t options = 0, mask = 0;
  for (const auto& option : kOptions) {
    if (!(request.fields[0] & option.asked)) continue;
    mask |= option.mask;
    options = (options & ~option.mask) | option.value;
  }
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  MirrorClientSetOptions(pdev, options, mask);
  return kServed;
}

uint32_t FindFilmWindows(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  enum : uint32_t { kWhoIsAsked = 1, kWindows = 2 };
  constexpr uint32_t kMost = CVideoMirrorClient::kMostWindows;
  struct Fields {
    uint32_t kind;
    char name[12];
    MirrorWindowEntry windows[kMost];
  };
  const CVideoMirrorClient* tracker = pdev->aggregate->mirrorClients;
  if (!tracker) return kRequestFailed;
  const auto& fields = request.As<Fields>();
  if (fields.kind == kWhoIsAsked && tracker->isActive) {
    reply->words[0] = 1;
    reply->words[1] = tracker->active.process;
  } else if (fields.kind == kWindows) {
    uint32_t count = 0;
    while (count < kMost && fields.windows[count].window) ++count;
    CHwAccessGuard access(pdev->adapter);
    CFpuGuard fpu(&pdev->aggregate->fpuArea);
    reply->words[0] = MirrorClientRegister(pdev, fields.name, fields.windows, count);
  }
  return kServed;
}
