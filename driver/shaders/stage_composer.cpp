// The programs between vertices and pixels.
#include "driver/shaders/composer.h"
#include "driver/shaders/fragments.h"

using namespace hw_encoding;

namespace {

// The planes' place in what a clip test starts with.
constexpr uint32_t PlaneValue(uint32_t planes) { return 1u << (planes + 15); }

// What fills a primitive, and its instructions that depend on the culling and on points with a size.
struct Filling {
  Fragment fragment;
  // These number the instructions of the fragment beside them, so a fragment whose instructions
  // move needs new numbers here. Biased rows have no firstFace, because Setup patches only
  // secondFace for them.
  uint8_t firstFace, secondFace, corner;
};
constexpr uint32_t kCornerPoint = 12032;  // for the corner's instruction
// Indexed by clipsLater, fill and isBiased. The first fill of each half is empty, so a key that
// gets to Setup has to name one of the others.
constexpr Filling kFillings[2][kFillSolid + 1][2] = {
    {{},
     {{Fragment::Corners, 3, 29, 46}, {Fragment::CornersBiased, 0, 27, 58}},
     {{Fragment::Edges, 3, 29, 0}, {Fragment::EdgesBiased, 0, 27, 0}},
     {{Fragment::Solid, 0, 0, 0}, {Fragment::SolidBiased, 0, 0, 0}}},
    {{},
     {{Fragment::LaterCorners, 5, 31, 49}, {Fragment::LaterCornersBiased, 0, 29, 74}},
     {{Fragment::LaterEdges, 5, 31, 0}, {Fragment::LaterEdgesBiased, 0, 29, 0}},
     {{Fragment::LaterSolid, 0, 0, 0}, {Fragment::LaterSolidBiased, 0, 0, 0}}}};

// Registers that one face, or the other, comes from.
constexpr uint32_t kFrontRegister = 1, kBackRegister = 6;

constexpr uint32_t kRanges = 32;  // Setup's last instructions, which test them

}  // namespace

// The order of the tests matters: kind 0 comes first because Assembly handles lines itself, and
// Lines takes them for every other kind. Clear drops the previous program's pieces, since the
// composer is used again.
void CProgramComposer::ComposeStageProgram(const StageProgramKey& key) {
  Clear();
  if (key.kind == 0) Assembly(key);
  else if (key.isLine) Lines(key);
  else if (key.kind == kStageSetup) Setup(key);
  else PartialSetup(key);
}

void CProgramComposer::Assembly(const StageProgramKey& key) {
  if (!key.isLine) {
    ComposeAddFragment(Fragment::Assembly);
  } else if (!key.isStippled) {
    ComposeAddFragment(key.clipPlanes ? Fragment::LineAssemblyClipped : Fragment::LineAssembly);
    ComposeAddFragment(key.isWideLate ? Fragment::LineAssemblyEndWide : Fragment::LineAssemblyEnd);
  } else {
    ComposeAddFragment(Fragment::DashAssembly);
    if (key.clipPlanes) ComposeAddFragment(Fragment::DashAssemblyClipped);
    ComposePadTo32();
    ComposeAddFragment(key.stippleRepeats ? Fragment::DashRepeated : Fragment::Dash);
    constexpr uint32_t kRestart = 12;
    // Dash and DashRepeated are both patched at instruction 12, so the two have to keep it in the
    // same place.
    if (key.stippleRestarts) ComposeAddPatch(kRestart, kDest[0].reg, kFrontRegister);
    ComposeAddFragment(key.clipPlanes ? Fragment::DashEndClipped : Fragment::DashEnd);
    // PlaneValue sets a single bit: 1 << 16 for one plane, 1 << 21 for six.
    if (key.clipPlanes) ComposeAddValue(0, PlaneValue(key.clipPlanes));
  }
}

void CProgramComposer::Lines(const StageProgramKey& key) {
  // Outside the setup stage a line's program is fixed: width and clip planes in the key change
  // nothing here.
  if (key.kind != kStageSetup) {
    ComposeAddFragment(Fragment::LineStart);
    ComposeAddFragment(Fragment::StageStart);
    ComposeAddFragment(Fragment::LinePart);
    ComposeAddFragment(Fragment::LinePartEnd);
    return;
  }
  // The wide start and the wide end belong together; both are chosen by isWide.
  ComposeAddFragment(key.isWide ? Fragment::StageStartWide : Fragment::StageStart);
  ComposeAddFragment(Fragment::LineSetup);
  if (key.clipPlanes) {
    ComposeAddValue(0, PlaneValue(key.clipPlanes));
    ComposeAddFragment(Fragment::LinePlanes);
  }
  ComposeAddFragment(key.isWide ? Fragment::LineEndWide : Fragment::LineEnd);
}

void CProgramComposer::Setup(const StageProgramKey& key) {
  ComposeAddFragment(Fragment::StageStart);
  Wraps(key.wraps);
  // With clipsLater a start fragment is needed in either case, biased or not; without it only a
  // biased setup adds one.
  if (key.clipsLater) ComposeAddFragment(key.isBiased ? Fragment::LaterStartBiased : Fragment::LaterStart);
  else if (key.isBiased) ComposeAddFragment(Fragment::SetupBiased);
  ComposeAddFragment(key.clipsLater ? Fragment::LaterSetup : Fragment::Setup);
  ComposeAddValue(kRanges, 0x60000000);
  // Quads go without the second range, unless they are drawn as points.
  if (!key.isQuad || key.fill == kFillPoints) ComposeAddValue(kRanges + 1, 0xA0000000);
  ComposeAddValue(kRanges + 2, 0xC0000000);
  if (key.clipPlanes) {
    ComposeAddValue(0, PlaneValue(key.clipPlanes));
    // Up to 4 planes take the short test and 5 or more the long one. With clipsLater one fragment
    // serves any number.
    ComposeAddFragment(key.clipsLater        ? Fragment::LaterPlanes
                       : key.clipPlanes <= 4 ? Fragment::SetupFewPlanes
                                             : Fragment::SetupManyPlanes);
  }

  const Filling& filling = kFillings[key.clipsLater][key.fill][key.isBiased];
  ComposeAddFragment(filling.fragment);
  // Solid fragments have no instructions to patch for culling or corners, and their zeros in the
  // table must not be used as instruction numbers.
  if (key.fill == kFillSolid) return;
  // The biased fragments need no patch for clockwise culling. Without culling secondFace reads the
  // front register, and for counterclockwise culling the back one.
  if (key.isBiased) {
    if (key.cull != kCullClockwise)
      ComposeAddPatch(filling.secondFace, kDest[0].reg, key.cull == kCullNone ? kFrontRegister : kBackRegister);
  } else {
    // Here the fragment as it stands fits no culling. Plain corners with counterclockwise culling
    // get both patches: instruction 3 reads register 1 and instruction 29 reads register 6.
    if (key.cull != kCullNone) ComposeAddPatch(filling.firstFace, kDest[0].reg, kFrontRegister);
    if (key.cull == kCullCounterclockwise) ComposeAddPatch(filling.secondFace, kDest[0].reg, kBackRegister);
  }
  if (key.hasCornerPoints) ComposeAddValue(filling.corner, kCornerPoint);
}

void CProgramComposer::PartialSetup(const StageProgramKey& key) {
  ComposeAddFragment(Fragment::StageEntries);
  ComposeAddFragment(Fragment::StageStart);
  Wraps(key.wraps);
  ComposeAddFragment(Fragment::PartialSetup);
  // The bias counts for solid primitives only; all other fills share PartialEdges.
  if (key.fill == kFillSolid) {
    ComposeAddFragment(key.isBiased ? Fragment::PartialSolidBiased : Fragment::PartialSolid);
    return;
  }
  ComposeAddFragment(Fragment::PartialEdges);
  constexpr uint32_t kFirstFace = 3, kSecondFaces[] = {32, 33};
  // No culling leaves the fragment as it is, clockwise patches instruction 3, and counterclockwise
  // patches 3, 32 and 33.
  if (key.cull != kCullNone) ComposeAddPatch(kFirstFace, kDest[0].reg, kFrontRegister);
  if (key.cull != kCullCounterclockwise) return;
  for (uint32_t instruction : kSecondFaces) ComposeAddPatch(instruction, kDest[0].reg, kBackRegister);
}

// Texture coordinates that wrap around the texture: those components of each stage's output.
void CProgramComposer::Wraps(uint32_t wraps) {
  constexpr Fragment kCounts[] = {Fragment::WrapOne, Fragment::WrapTwo, Fragment::WrapThree, Fragment::WrapFour};
  constexpr uint32_t kFirst = 51;  // two instructions for each stage
  uint32_t count = 0;
  // Each stage has four bits, and a stage counts once however many of its components wrap. There
  // are fragments for up to four such stages, so the key must not have more.
  for (uint32_t left = wraps; left; left >>= 4) count += (left & 15) != 0;
  if (!count) return;
  ComposeAddFragment(kCounts[count - 1]);
  // The stage advances with every four bits, but the instruction only for stages that wrap. With
  // wraps 0x305, instructions 51 and 52 write to stage 0's output, and 53 and 54 to stage 2's.
  for (uint32_t stage = 0, at = kFirst; wraps; ++stage, wraps >>= 4) {
    if (!(wraps & 15)) continue;
    for (uint32_t end = at + 2; at != end; ++at) {
      ComposeAddPatch(at, kDest[0].mask, wraps);
      ComposeAddPatch(at, kDest[0].reg, kHwOutTexcoord + stage);
    }
  }
}
