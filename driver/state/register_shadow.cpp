/*
 * Turns the register state that one user of the engine wants into packets. A table ties register
 * indexes to fields of the shadow, group tables say which registers go out together, and templates
 * expand both into code that copies words straight from the shadow. Hw3dShadowEmit goes by the
 * marks in dirty[0], and the writers clear the marks of what they have handled.
 * Hw3dShadowEmitShort looks at no marks: it sends a fixed set for a copy or fill and then clears
 * all three mark words. Shadows link themselves into the owner's list when they are built and
 * leave it in Hw3dShadowDelete.
 */
#include "driver/state/register_shadow.h"

#include <iterator>
#include <utility>

#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"

namespace {

// ---- Where the word of each register lies in a shadow

struct Place {
  // `count` registers from `index` on take consecutive words of the shadow, beginning at byte
  // `offset`.
  uint8_t index, count;
  size_t offset;
};
#define PLACE(index, count, field) \
  Place { index, count, offsetof(CHw3dShadow, field) }
// A register that a group table or WriteRegisters names needs an entry here, or the build fails.
// kPktSize and kPktDraw share target.size. The eight strides are 16 bits wide, so they fill only
// four registers.
constexpr Place kPlaces[] = {
    PLACE(kPktClipTopLeft, 1, pixels.clipTopLeft),
    PLACE(kPktClipBottomRight, 1, pixels.clipBottomRight),
    PLACE(kPktFragmentMode, 1, pixels.fragmentMode),
    PLACE(kPktFragmentBuffer, 1, pixels.fragmentBuffer),
    PLACE(kPktBlend, 1, pixels.blend),
    PLACE(kPktAlphaTest, 1, pixels.alphaTest),
    PLACE(kPktBlendAlphaBlue, 1, pixels.blendAlphaBlue),
    PLACE(kPktBlendGreenRed, 1, pixels.blendGreenRed),
    PLACE(kPktDepthRange, 2, depth.range),
    PLACE(kPktDepthTest, 1, depth.test),
    PLACE(kPktStencil, 1, depth.stencil),
    PLACE(kPktDepthWrites, 1, depth.writes),
    PLACE(kPktFogControl, 1, fog.control),
    PLACE(kPktFogNear, 1, fog.nearCut),
    PLACE(kPktFogFar, 1, fog.farCut),
    PLACE(kPktStream, 8, vertices.streams),
    PLACE(kPktStreamStride, 4, vertices.strides),
    PLACE(kPktVertexLimit, 1, vertices.vertexLimit),
    PLACE(kPktFirstVertex, 1, vertices.firstVertex),
    PLACE(kPktPrimitive, 1, vertices.primitive),
    PLACE(kPktControl, 1, target.control),
    PLACE(kPktWriteMask, 1, target.writeMask),
    PLACE(kPktColourMask, 1, target.colourMask),
    PLACE(kPktColour, 1, target.colour),
    PLACE(kPktDestination, 1, target.destination),
    PLACE(kPktSource, 1, target.source),
    PLACE(kPktSize, 1, target.size),
    PLACE(kPktDraw, 1, target.size),
    PLACE(kPktSurface0, 1, target.addresses[0]),
    PLACE(kPktSurface0 + 1, 1, target.layouts[0]),
    PLACE(kPktSurface1, 1, target.addresses[1]),
    PLACE(kPktSurface1 + 1, 1, target.layouts[1]),
    PLACE(kPktSurface2, 1, target.addresses[2]),
    PLACE(kPktSurface2 + 1, 1, target.layouts[2]),
    PLACE(kPktSurface3, 1, target.addresses[3]),
    PLACE(kPktSurface3 + 1, 1, target.layouts[3]),
};
#undef PLACE

struct WordTable {
  // Word offset in the shadow for each register index; 0 means that the register has no place. No
  // block can lie there, as the owner and list pointers come before them.
  uint16_t word[256];
};
constexpr WordTable kWords = [] {
  WordTable table = {};
  for (const Place& place : kPlaces) {
    for (uint32_t i = 0; i < place.count; ++i)
      table.word[place.index + i] = static_cast<uint16_t>(place.offset / 4 + i);
  }
  return table;
}();

// Takes the register indexes of a header from the lowest byte up and lets padding pass. Without a
// place, WordOf would send word 0 of the shadow, which is no register state.
constexpr bool HasPlaces(uint32_t header) {
  for (uint32_t i = 0; i < 4; ++i, header >>= 8) {
    if ((header & 0xFF) != kPktPad && kWords.word[header & 0xFF] == 0) return false;
  }
  return true;
}

// ---- Groups, in the order in which they are written

struct GroupRow {
  uint32_t group, header;
};

constexpr GroupRow kPixelGroups[] = {
    {kGroupClip, PacketHeader(kPktClipTopLeft, kPktClipBottomRight, kPktFragmentMode, kPktFragmentBuffer)},
    {kGroupBlend, PacketHeader(kPktBlend, kPktAlphaTest, kPktBlendAlphaBlue, kPktBlendGreenRed)}};
constexpr GroupRow kDepthGroups[] = {{kGroupDepthTest, PacketHeader(kPktDepthTest, kPktStencil, kPktDepthWrites)},
                                     {kGroupDepthRange, PacketHeader(kPktDepthRange, kPktDepthRange + 1)}};
constexpr GroupRow kFogGroups[] = {{kGroupFog, PacketHeader(kPktFogControl, kPktFogNear, kPktFogFar)}};
// kGroupStrides has two rows, the addresses of streams 4 to 7 and the strides of all eight, so one
// mark sends both packets.
constexpr GroupRow kVertexGroups[] = {
    {kGroupStreams, PacketHeader(kPktStream, kPktStream + 1, kPktStream + 2, kPktStream + 3)},
    {kGroupStrides, PacketHeader(kPktStream + 4, kPktStream + 5, kPktStream + 6, kPktStream + 7)},
    {kGroupStrides, PacketHeader(kPktStreamStride, kPktStreamStride + 1, kPktStreamStride + 2, kPktStreamStride + 3)},
    {kGroupVertexRange, PacketHeader(kPktVertexLimit, kPktFirstVertex)}};
constexpr GroupRow kTargetGroups[] = {
    {kGroupControl, PacketHeader(kPktControl)},
    {kGroupWriteMask, PacketHeader(kPktWriteMask)},
    {kGroupTarget, PacketHeader(kPktSurface0, kPktSurface0 + 1, kPktSurface2, kPktSurface2 + 1)},
    {kGroupDepthSurface, PacketHeader(kPktSurface1, kPktSurface1 + 1)},
    {kGroupPatternSurface, PacketHeader(kPktSurface3, kPktSurface3 + 1)},
    {kGroupColours, PacketHeader(kPktColourMask, kPktColour)}};

constexpr bool EveryRegisterHasAPlace() {
  auto check = [](const auto& rows) {
    for (const GroupRow& row : rows) {
      if (!HasPlaces(row.header)) return false;
    }
    return true;
  };
  return check(kPixelGroups) && check(kDepthGroups) && check(kFogGroups) && check(kVertexGroups) &&
         check(kTargetGroups);
}
static_assert(EveryRegisterHasAPlace());

struct WordOf {
  const CHw3dShadow* shadow;
  // Reads the shadow as an array of 32-bit words. One word holds a pair of strides:
  // kPktStreamStride + 1 carries strides[2] and strides[3].
  uint32_t operator()(uint8_t index) const { return reinterpret_cast<const uint32_t*>(shadow)[kWords.word[index]]; }
};

// Sends the named registers whatever the marks say, and leaves the marks to the caller.
template <uint8_t... registers>
void WriteRegisters(const CHw3dShadow* shadow, PacketWriter& out) {
  static_assert(HasPlaces(PacketHeader(registers...)));
  out.Emit<registers...>(WordOf{shadow}(registers)...);
}

template <size_t n>
constexpr uint32_t GroupsOf(const GroupRow (&rows)[n]) {
  uint32_t groups = 0;
  for (const GroupRow& row : rows) groups |= row.group;
  return groups;
}

constexpr uint32_t RegistersIn(uint32_t header) {
  // Counting stops at the first pad: 3 for the header of kGroupDepthTest, 4 for that of
  // kGroupClip.
  uint32_t count = 0;
  while (count < 4 && (header >> 8 * count & 0xFF) != kPktPad) ++count;
  return count;
}

// State changes before most drawings. So each table becomes code, which knows where its words lie.
template <uint32_t header>
[[gnu::always_inline]] inline void WritePacket(const CHw3dShadow* shadow, PacketWriter& out) {
  [&]<size_t... i>(std::index_sequence<i...>) {
    out.Packet(header, WordOf{shadow}(static_cast<uint8_t>(header >> 8 * i))...);
  }(std::make_index_sequence<RegistersIn(header)>());
}

template <const auto& rows>
[[gnu::always_inline]] inline void WriteGroups(CHw3dShadow* shadow, PacketWriter& out) {
  // One copy of the marks serves all rows. If each row cleared its bit at once and the next looked
  // again, the second packet of kGroupStrides would be lost.
  const uint32_t dirty = shadow->dirty[0].groups[0];
  [&]<size_t... i>(std::index_sequence<i...>) {
    ((dirty & rows[i].group ? WritePacket<rows[i].header>(shadow, out) : void()), ...);
  }(std::make_index_sequence<std::size(rows)>());
  // Marks that belong to other tables stay for the functions that write those.
  shadow->dirty[0].groups[0] = dirty & ~GroupsOf(rows);
}

template <const auto& rows>
void EmitGroups(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  if (!(shadow->dirty[0].groups[0] & GroupsOf(rows))) return;
  // A packet is a header and at most four words, so five words a row are enough with every group
  // marked: 10 for the two depth rows.
  PacketFrame frame(buffer, 5 * std::size(rows));
  WriteGroups<rows>(shadow, frame);
}

void EmitFog(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  EmitGroups<kFogGroups>(shadow, buffer);
  uint32_t& dirty = shadow->dirty[0].groups[0];
  const FogBlock& fog = shadow->fog;
  // The table counts only with fog on and bit 1 or 2 set: control 3 or 5 sends it, 1 or 6 doesn't.
  bool isByTable = fog.control & 1 && fog.control & 6;
  if (dirty & kGroupFogTable && isByTable) {
    // The 64 entries make 16 packets of five words, 80 in all, and pass in order through one
    // register.
    PacketFrame frame(buffer, 5 * std::size(fog.table) / 4);
    for (uint32_t i = 0; i < std::size(fog.table); i += 4)
      frame.Emit<kPktFogTable, kPktFogTable, kPktFogTable, kPktFogTable>(fog.table[i], fog.table[i + 1],
                                                                         fog.table[i + 2], fog.table[i + 3]);
  }
  // The mark goes even if the table wasn't sent, so whoever turns table fog on has to mark the
  // table again.
  dirty &= ~kGroupFogTable;
}

void EmitVertices(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  uint32_t& dirty = shadow->dirty[0].groups[0];
  const VertexFetchBlock& vertices = shadow->vertices;
  // Room for the most that can come: 20 words of groups, 2 for the element start, 20 for sixteen
  // elements and 2 for the primitive.
  PacketFrame frame(buffer, 5 * std::size(kVertexGroups) + 2 + 5 * std::size(vertices.elements) / 4 + 2);
  WriteGroups<kVertexGroups>(shadow, frame);
  if (dirty & kGroupElements) {
    frame.Emit<kPktElementStart>(0);
    const uint32_t* element = vertices.elements;
    // Elements go in fours: an elementCount of 5 sends two packets, and entries 5 to 7 go along.
    // The second limit keeps the reads inside the array.
    for (uint32_t i = 0; i < vertices.elementCount && i < std::size(vertices.elements); i += 4)
      frame.Emit<kPktElement, kPktElement, kPktElement, kPktElement>(element[i], element[i + 1], element[i + 2],
                                                                     element[i + 3]);
  }
  // Goes out on every call, whether kGroupPrimitive is marked or not.
  frame.Emit<kPktPrimitive>(vertices.primitive);
  dirty &= ~(kGroupElements | kGroupPrimitive);
}

void EmitTarget(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  uint32_t& dirty = shadow->dirty[0].groups[0];
  if (!(dirty & (GroupsOf(kTargetGroups) | kGroupClockRatio))) return;
  MiniportShared* shared = buffer->adapter->shared;
  PacketFrame frame(buffer, 5 + 5 * std::size(kTargetGroups));
  if (dirty & kGroupClockRatio) {
    // The ratio changes while the engine is idle; the fence has replaced the control mode.
    uint32_t serial = NextFenceSerial(shared);
    frame.Emit<kPktControl, kPktFenceTag, kPktFenceTag, kPktClockRatio>(kControlFence, serial | kTagWriteBack, serial,
                                                                        shadow->target.clockRatio);
    // The control register now holds kControlFence, so the shadow's own control word has to
    // follow. Marked here, it goes out with WriteGroups in this same frame.
    dirty = (dirty & ~kGroupClockRatio) | kGroupControl;
  }
  // Has to come before WriteGroups, which clears the mark that is tested here.
  if (dirty & kGroupControl) shared->controlMode = shadow->target.control;
  WriteGroups<kTargetGroups>(shadow, frame);
}

void EmitRectangle(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  ShadowDirty& dirty = shadow->dirty[0];
  if (!(dirty.groups[0] & kGroupRectangle)) return;
  PacketFrame frame(buffer, 4);
  // kPktDraw carries the size and also starts the operation, so it stands last in its packet.
  if (dirty.alternateTarget) WriteRegisters<kPktDestination, kPktSource, kPktDraw>(shadow, frame);
  else WriteRegisters<kPktDestination, kPktSource, kPktSize>(shadow, frame);
  dirty.groups[0] &= ~kGroupRectangle;
  // Holds for one rectangle; the next one has to ask for it again.
  dirty.alternateTarget = 0;
}

}  // namespace

CHw3dShadow::CHw3dShadow(CEngineStateOwner* owner)
    : owner(owner),
      previous(nullptr),
      next(owner->shadows),
      dirty{},
      pixels{},
      depth{},
      fog{},
      programs{},
      vertices{},
      target{},
      textures{} {
  if (next) next->previous = this;
  owner->shadows = this;

  // All blocks point to dirty[0], so a mark made through any of them lands where the next emission
  // looks.
  pixels.dirty = depth.dirty = fog.dirty = programs.dirty = vertices.dirty = target.dirty = &dirty[0];
  pixels.fragmentMode = 0x18004014;
  pixels.fragmentBuffer = 0x02800000;
  depth.range[0] = 0x80000000;
  depth.range[1] = 0x7FFFFFFF;
  fog.farCut = 0xFFFFFF;
  vertices.vertexLimit = 0xFFFFFFFF;
  vertices.primitive = 96;
  target.control = 0x360004;
  target.writeMask = 0xFFFFFFFF;
  target.sampleScale = FloatWord(32);
  for (uint32_t& layout : target.layouts) layout = 0x32020000;
  target.clockRatio = owner->adapter->chipWord & 0x10 ? 0x3FF00842 : 0x3FFF8842;
  // What others have left in the engine isn't what this shadow says.
  dirty[0].groups[0] = kAllGroups;
  // dirty[1] and dirty[2] stay zero, since this shadow has written nothing yet.
  dirty[0].groups[1] = kAllStages;
  dirty[0].groups[2] = kAllSamplers;
  TexStageBlockInit(&textures);
  textures.dirty = &dirty[0];
}

// Null is accepted. If the shadow is the head of the list, owner->shadows moves on to the next
// one.
void Hw3dShadowDelete(CHw3dShadow* shadow) {
  if (!shadow) return;
  CEngineStateOwner* owner = shadow->owner;
  DevLockExpect(owner->adapter);
  if (owner->current == shadow) {
    // Must run while the shadow is still current, because the function gets only the owner and
    // reaches the shadow through it.
    EngineStateLoseCurrent(owner);
    owner->current = nullptr;
  }
  (shadow->previous ? shadow->previous->next : owner->shadows) = shadow->next;
  if (shadow->next) shadow->next->previous = shadow->previous;
  delete shadow;
}

// The rectangle comes last because it may start the operation, and the engine needs all other
// state by then.
void Hw3dShadowEmit(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  ShadowDirty& dirty = shadow->dirty[0];
  // Marks of units beyond stageCount don't count. With two units in use, the mask is 0x3F and
  // kCountChanged, so a mark for the third alone sends no textures.
  const uint32_t textures =
      TexStageBlockMarks(shadow->textures) | dirty.groups[2] | (dirty.groups[0] & kGroupSampleScale);
  // If only constants have changed, the other blocks are passed over, and with them the primitive
  // word that EmitVertices would send.
  if (dirty.groups[0] & ~kConstantGroups) {
    EmitGroups<kPixelGroups>(shadow, buffer);
    EmitGroups<kDepthGroups>(shadow, buffer);
    EmitFog(shadow, buffer);
    BltStateEmit(&shadow->programs, buffer);
    EmitVertices(shadow, buffer);
    EmitTarget(shadow, buffer);
  } else if (dirty.groups[0]) {
    BltStateEmit(&shadow->programs, buffer);
  }
  if (textures) TexStageBlockEmit(&shadow->textures, buffer);
  // Tested apart from the branches above, so changed attributes go out even when groups[0] is
  // empty.
  if (dirty.pointCoordinates | dirty.attributes[0] | dirty.attributes[1] | dirty.attributes[2] |
      (dirty.groups[0] & kGroupCoordinates))
    BltStateEmitAttributes(&shadow->programs, buffer);
  EmitRectangle(shadow, buffer);
}

void Hw3dShadowEmitShort(CHw3dShadow* shadow, CIndirectCmdBuffer* buffer) {
  ShadowDirty& dirty = shadow->dirty[0];
  // A keyed copy needs all 16 words: 5 for the surfaces, 4 for mask and colours, 5 for the
  // rectangle and 2 for the spacer. A fill takes 11.
  PacketFrame frame(buffer, 16);
  if (dirty.kind == kEmitFill) {
    WriteRegisters<kPktSurface1, kPktSurface1 + 1, kPktColour>(shadow, frame);
    WriteRegisters<kPktControl, kPktDestination, kPktWriteMask, kPktDraw>(shadow, frame);
  } else {
    WriteRegisters<kPktSurface0, kPktSurface0 + 1, kPktSurface2, kPktSurface2 + 1>(shadow, frame);
    if (dirty.kind == kEmitKeyedCopy) {
      WriteRegisters<kPktWriteMask, kPktColourMask, kPktColour>(shadow, frame);
    } else {
      WriteRegisters<kPktWriteMask>(shadow, frame);
    }
    if (dirty.alternateTarget) WriteRegisters<kPktControl, kPktDestination, kPktSource, kPktDraw>(shadow, frame);
    else WriteRegisters<kPktControl, kPktDestination, kPktSource, kPktSize>(shadow, frame);
  }
  frame.Emit<kPktSpacer>(0);
  buffer->adapter->shared->controlMode = shadow->target.control;
  // Drops every mark, also those of registers that this frame doesn't carry.
  for (uint32_t& groups : dirty.groups) groups = 0;
  dirty.alternateTarget = 0;
}
