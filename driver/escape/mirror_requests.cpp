#include "driver/escape/mirror_requests.h"

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/client_tracker.h"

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
