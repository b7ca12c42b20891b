/*
 * Reads the miniport's modes into one block, marks the unusable ones, and serves two users from
 * it: DrvGetModes, which lists the modes for the system, and ModePick, which chooses one for a
 * request. Both walk the block through ModeList, which skips the marked records and frees the
 * memory. Each call asks the miniport afresh, and nothing is kept in between. If the list can't be
 * read, the walk visits nothing, so the answers are 0 bytes and FALSE.
 */
#include "driver/display/mode_list.h"

#include "driver/core/entries.h"
#include "driver/core/requests.h"

namespace {

bool IsUsable(const VIDEO_MODE_INFORMATION& mode) {
  return mode.NumberOfPlanes == 1 && mode.AttributeFlags & VIDEO_MODE_GRAPHICS &&
         (mode.BitsPerPlane == 8 || mode.BitsPerPlane == 16 || mode.BitsPerPlane == 32);
}

// The usable modes, in the miniport's order.
class ModeList {
 public:
  explicit ModeList(HANDLE miniport) : first_(MiniportModeList(miniport, &count_, &recordBytes_)) {}
  ~ModeList() { DevFree(first_); }
  ModeList(const ModeList&) = delete;
  ModeList& operator=(const ModeList&) = delete;

  // Ends when `visit` answers false.
  template <class Visit>
  void ForEach(Visit visit) const {
    if (!first_) return;
    for (uint32_t i = 0; i < count_; ++i) {
      // The step is the length the miniport reported, which may be more than the structure's size.
      const uint8_t* record = reinterpret_cast<uint8_t*>(first_) + i * recordBytes_;
      auto* mode = reinterpret_cast<const VIDEO_MODE_INFORMATION*>(record);
      if (mode->Length && !visit(*mode)) return;
    }
  }

 private:
  // These have to stand before `first_`. Members are initialised in the order of declaration, so
  // the zeros would otherwise overwrite what MiniportModeList stored.
  uint32_t count_ = 0, recordBytes_ = 0;
  VIDEO_MODE_INFORMATION* first_;
};

constexpr DEVMODEW kModeTemplate = [] {
  DEVMODEW mode = {};
  constexpr char16_t kName[] = u"QVLKESTD";
  for (uint32_t i = 0; kName[i]; ++i) mode.dmDeviceName[i] = kName[i];
  mode.dmSpecVersion = mode.dmDriverVersion = 0x401;
  mode.dmSize = sizeof(DEVMODEW);
  mode.dmFields = DM_BITSPERPEL | DM_PELSWIDTH | DM_PELSHEIGHT | DM_DISPLAYFLAGS | DM_DISPLAYFREQUENCY;
  return mode;
}();

}  // namespace

VIDEO_MODE_INFORMATION* MiniportModeList(HANDLE miniport, uint32_t* count, uint32_t* recordBytes) {
  VIDEO_NUM_MODES modes = {};
  if (!MiniportRequest(miniport, IOCTL_VIDEO_QUERY_NUM_AVAIL_MODES, nullptr, &modes)) return nullptr;
  // The product is formed in 64 bits, so large counts can't wrap round to a small allocation.
  // Records shorter than the structure are refused, as reading one would run into the next.
  const uint64_t bytes = uint64_t{modes.NumModes} * modes.ModeInformationLength;
  if (modes.NumModes == 0 || modes.ModeInformationLength < sizeof(VIDEO_MODE_INFORMATION) || bytes > 0x7FFFFFFF)
    return nullptr;

  auto* list = static_cast<uint8_t*>(DevAlloc(static_cast<uint32_t>(bytes)));
  if (!list) return nullptr;
  DWORD returned;
  // This call answers 0 for success, unlike MiniportRequest above.
  if (EngDeviceIoControl(miniport, IOCTL_VIDEO_QUERY_AVAIL_MODES, nullptr, 0, list, static_cast<DWORD>(bytes),
                         &returned) != 0) {
    DevFree(list);
    return nullptr;
  }
  for (uint32_t i = 0; i < modes.NumModes; ++i) {
    auto* mode = reinterpret_cast<VIDEO_MODE_INFORMATION*>(list + i * modes.ModeInformationLength);
    // Unusable records stay in place, since removing them would break the even spacing.
    if (!IsUsable(*mode)) mode->Length = 0;
  }
  *count = modes.NumModes;
  *recordBytes = modes.ModeInformationLength;
  return reinterpret_cast<VIDEO_MODE_INFORMATION*>(list);
}

ULONG DDICALL DrvGetModes(HANDLE hDriver, ULONG cjSize, DEVMODEW* pdm) {
  ULONG bytes = 0;
  ModeList(hDriver).ForEach([&](const VIDEO_MODE_INFORMATION& mode) {
    if (pdm) {
      // `bytes` never exceeds cjSize while modes are written, so the difference can't wrap. A
      // buffer for two and a half entries gets two. Without a buffer the same walk adds up the
      // size needed for all modes.
      if (cjSize - bytes < sizeof(DEVMODEW)) return false;
      *pdm = kModeTemplate;
      pdm->dmBitsPerPel = mode.NumberOfPlanes * mode.BitsPerPlane;
      pdm->dmPelsWidth = mode.VisScreenWidth;
      pdm->dmPelsHeight = mode.VisScreenHeight;
      pdm->dmDisplayFrequency = mode.Frequency;
      ++pdm;
    }
    bytes += sizeof(DEVMODEW);
    return true;
  });
  return bytes;
}

BOOL ModePick(HANDLE miniport, const DEVMODEW& request, VIDEO_MODE_INFORMATION* picked) {
  const bool anyMode =
      !request.dmPelsWidth && !request.dmPelsHeight && !request.dmBitsPerPel && !request.dmDisplayFrequency;
  const uint32_t target = request.dmDisplayFrequency < 2 ? 60 : request.dmDisplayFrequency;

  BOOL found = FALSE;
  ModeList(miniport).ForEach([&](const VIDEO_MODE_INFORMATION& mode) {
    if (anyMode) {
      if (mode.BitsPerPlane != 8 || mode.VisScreenWidth < 640 || mode.VisScreenHeight < 480) return true;
    } else if (mode.VisScreenWidth != request.dmPelsWidth || mode.VisScreenHeight != request.dmPelsHeight ||
               mode.NumberOfPlanes * mode.BitsPerPlane != request.dmBitsPerPel || mode.Frequency > target ||
               (found && mode.Frequency <= picked->Frequency)) {
      return true;
    }
    *picked = mode;
    found = TRUE;
    // The search ends at the first mode when there was no wish, or at an exact refresh rate, which
    // nothing later could beat.
    return !anyMode && mode.Frequency != target;
  });
  return found;
}
