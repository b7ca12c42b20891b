// What the OpenGL client has to know of boards and settings.
#include "driver/core/profiles.h"
#include "driver/core/settings.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/resources.h"
#include "driver/d3d/client/windows.h"
#include "driver/display/display_head.h"
#include "driver/memory/resource.h"

namespace {

// The setting is read from the adapter, not from a device, so the answer is the same for every
// device of one board.
bool Draws3d(const CAdapter* adapter) {
  return adapter->shared->boardFeatures & kFeature3d && SettingValue(adapter->settings, Setting::D3DEnable);
}

// Numbers the boards that draw: the first one that reaches memory outside is 0. Answers how many there are.
uint32_t NumberBoards() {
  // Several devices may share an adapter, so the inner loop looks through the list before the
  // current device and passes over an adapter that an enabled device has already brought in. With
  // three drawing boards of which the second alone may use nonlocal memory, the views become 1, 0
  // and 2, and the answer is 3. If no board may use it, the numbers start at 1 and nobody gets 0.
  uint32_t count = 0, next = 1;
  bool hasFirst = false;
  for (const CPdev* pdev = DriverPdevs; pdev; pdev = pdev->nextOfDriver) {
    // Devices that don't count are treated as known too. The test of `clients` has to stay,
    // because the view is written through that pointer below.
    bool isKnown = !pdev->enabled || !pdev->adapter->clients || !Draws3d(pdev->adapter);
    for (const CPdev* other = DriverPdevs; other != pdev; other = other->nextOfDriver)
      isKnown = isKnown || (other->enabled && other->adapter == pdev->adapter);
    if (isKnown) continue;
    ++count;
    const bool isFirst = !hasFirst && NonLocalMemoryAllowed(pdev->adapter);
    hasFirst |= isFirst;
    pdev->adapter->clients->view = isFirst ? 0 : next++;
  }
  return count;
}

// Bits 24 to 27 and 28 to 31 hold the enlargement across and down in quarters, where 0 stands for
// doubling. With 1 in the low four bits, 2 quarters give 8160 / 1.5 = 5440 and 0 gives 4080. With
// another value there, both directions reach 8160.
void GuardBand(uint32_t antialiasing, float* band) {
  constexpr float kFarthest = 8160;
  const bool isLarger = (antialiasing & 15) == 1;  // the engine draws into a larger surface
  const auto reach = [=](uint32_t quarters) {
    return isLarger ? kFarthest / (quarters ? 1 + 0.25f * quarters : 2) : kFarthest;
  };
  const float across = reach(antialiasing >> 24 & 15), down = reach(antialiasing >> 28);
  band[0] = -across;
  band[1] = -down;
  band[2] = across;
  band[3] = down;
}

}  // namespace

uint32_t ClientEscGetConfig(const ClientCall& call, const ClientGetConfig& request, ClientConfigReply* reply) {
  const CPdev* pdev = call.pdev;
  const CAdapter* adapter = pdev->adapter;
  const AppProfileAccessor* profiles = adapter->profileAccessor;
  const GridParameters& grid = pdev->displayHead->parameters.grid;
  const uint32_t capabilities = pdev->shared->boardFeatures;
  const auto setting = [=](Setting which) { return SettingValue(pdev, which); };
  const auto capability = [=](uint32_t bit) { return capabilities >> bit & 1; };

  reply->transformsVertices = setting(Setting::HwTransformLight);
  reply->isServed = 1;
  reply->polygonOffset = setting(Setting::PolygonOffset);
  reply->wideSpan = grid.columns * grid.rows == 3 ? AppProfileWideSpan(profiles, request.process) : 0;
  // Serve fills the reply with the caller's own bytes beforehand, so the sides have to be cleared
  // explicitly for the case that the setting is off.
  for (float& side : reply->guardBand) side = 0;
  if (setting(Setting::GuardBandClipping)) GuardBand(AppProfileAAMode(profiles, request.process), reply->guardBand);
  reply->contexts = 8;
  reply->largestList = 0xFFFF;
  reply->wideLines = setting(Setting::WideLines);
  reply->smoothWideLines = setting(Setting::SmoothWideLines);
  reply->hasSecondMemory = pdev->shared->secondMemorySize != 0;
  reply->lineStipple = reply->hasSecondMemory ? setting(Setting::LineStipple) & 1 : 0;
  reply->rCoordExpansion = setting(Setting::RCoordExpansion);
  // Added in 64 bits so that two large sizes can't wrap. Exactly 0x4000000 bytes, 64 MB, don't yet
  // count as much.
  const uint64_t memory = uint64_t{pdev->shared->localMemorySize} + pdev->shared->secondMemorySize;
  reply->hasMuchMemory = memory > 0x4000000 && pdev->bitsPerPixel == 32;
  // Besides counting, this call writes the view of each counted board, which ClientEscQueryHead
  // reports later.
  const uint32_t boards = NumberBoards();
  // Several boards with MultiMonitor on need kFeatureMultiView. One board alone, or the setting
  // off, is enough without it.
  reply->usesAllBoards =
      Draws3d(adapter) && (boards == 1 || !setting(Setting::MultiMonitor) || capabilities & kFeatureMultiView);
  reply->veryFastDrawPixels = setting(Setting::VeryFastDrawPixels);
  // The setting has one bit per head. Head 1 gives 2 here, not 1, and the next line tests it
  // merely for being nonzero.
  reply->stereo = capabilities & kFeatureStereo ? setting(Setting::StereoDisplay) & 1u << pdev->headIndex : 0;
  reply->stereoDepth =
      reply->stereo && AppProfileStereo(profiles, request.process) ? AppProfileStereoZ(profiles, request.process) : 0;
  const bool isShownTwice = pdev->transform.active && pdev->transform.flags & kTransformCopy;
  reply->stereoOutput = isShownTwice && setting(Setting::StereoDisplayMode) == 2;
  reply->stereoDisplay = setting(Setting::StereoDisplayMode) == 1;
  reply->vsyncEvent = setting(Setting::VSyncEvent);
  reply->dmaWriteEvent = setting(Setting::DMAWriteEvent);
  reply->dithering = setting(Setting::DitheringDefault);
  reply->roundPoints = setting(Setting::RoundAAPoints);
  reply->doubledOutput = ClientsDrawOnPicture(pdev);
  reply->nonLocalMemory = NonLocalMemoryAllowed(adapter);
  reply->contextTraceDisabled = setting(Setting::ContextTraceDisabled);
  reply->systemMemoryForCommands = setting(Setting::UseSystemMemForSecDma);
  reply->multiMonitor = setting(Setting::MultiMonitor);
  reply->capabilities16 = capability(16);
  reply->capabilities15 = capability(15);
  reply->capabilities14 = capability(14);
  reply->fastLuminance = ClientKeepsLuminanceRows(pdev);
  reply->vertexArrayObjects = setting(Setting::VertexArrayObjectSupport);
  reply->fastContextSwitching = setting(Setting::FastContextSwitching);
  reply->tripleBuffer = setting(Setting::TripleBuffer);
  reply->hwPixelBuffer = setting(Setting::HwPixelBuffer);
  reply->polygonOptions = setting(Setting::PolygonOptForVoxella);
  for (uint32_t& zero : reply->zeros) zero = 0;
  reply->vsyncInterval = setting(Setting::VSyncInt);
  reply->forceMonitor = setting(Setting::ForceMonitor);
  reply->textureCompress = setting(Setting::TextureCompress);
  reply->displayListMode = setting(Setting::DisplayListMode);
  return kClientDone;
}
