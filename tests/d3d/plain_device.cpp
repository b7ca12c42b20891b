/*
 * Holds the state of a software Direct3D device, reads its command buffers and carries out clears.
 * Send walks a buffer and Run stores each record under a key in states_, acts on images or
 * buffers, or hands the command to RunShader and RunDraw. State is read through Get, which falls
 * back on first values, so a key need not be in states_ to have a value. Commands write state
 * through Set, which also notes the key for state blocks being recorded. Surfaces have to be added
 * before SetTarget or a command names them, as both look up handles in surfaces_. SetAgain turns
 * stored values back into the commands that Run reads.
 */
#include "tests/d3d/plain_device.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "tests/d3d/plain_inside.h"

namespace plain {
namespace {

constexpr D3DMATRIX kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// The map sorts by state number, so InitialStates sends them in ascending order whatever the order
// of this list. Floats are kept by their bits, as commands carry them: AsBits(1) is 0x3F800000.
// Get answers 0 for a state that isn't listed.
const std::map<DWORD, DWORD>& FirstRenderStates() {
  static const std::map<DWORD, DWORD> states = {
      {D3DRS_ZENABLE, D3DZB_FALSE},
      {D3DRS_FILLMODE, D3DFILL_SOLID},
      {D3DRS_SHADEMODE, D3DSHADE_GOURAUD},
      {D3DRS_ZWRITEENABLE, 1},
      {D3DRS_ALPHATESTENABLE, 0},
      {D3DRS_LASTPIXEL, 1},
      {D3DRS_SRCBLEND, D3DBLEND_ONE},
      {D3DRS_DESTBLEND, D3DBLEND_ZERO},
      {D3DRS_CULLMODE, D3DCULL_CCW},
      {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
      {D3DRS_ALPHAREF, 0},
      {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
      {D3DRS_DITHERENABLE, 0},
      {D3DRS_ALPHABLENDENABLE, 0},
      {D3DRS_FOGENABLE, 0},
      {D3DRS_SPECULARENABLE, 0},
      {D3DRS_FOGCOLOR, 0},
      {D3DRS_FOGTABLEMODE, D3DFOG_NONE},
      {D3DRS_FOGSTART, 0},
      {D3DRS_FOGEND, AsBits(1)},
      {D3DRS_FOGDENSITY, AsBits(1)},
      {D3DRS_EDGEANTIALIAS, 0},
      {D3DRS_RANGEFOGENABLE, 0},
      {D3DRS_STENCILENABLE, 0},
      {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
      {D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP},
      {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
      {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
      {D3DRS_STENCILREF, 0},
      {D3DRS_STENCILMASK, 0xFFFFFFFF},
      {D3DRS_STENCILWRITEMASK, 0xFFFFFFFF},
      {D3DRS_TEXTUREFACTOR, 0xFFFFFFFF},
      {D3DRS_CLIPPING, 1},
      {D3DRS_LIGHTING, 1},
      {D3DRS_AMBIENT, 0},
      {D3DRS_FOGVERTEXMODE, D3DFOG_NONE},
      {D3DRS_COLORVERTEX, 1},
      {D3DRS_LOCALVIEWER, 1},
      {D3DRS_NORMALIZENORMALS, 0},
      {D3DRS_DIFFUSEMATERIALSOURCE, D3DMCS_COLOR1},
      {D3DRS_SPECULARMATERIALSOURCE, D3DMCS_COLOR2},
      {D3DRS_AMBIENTMATERIALSOURCE, D3DMCS_MATERIAL},
      {D3DRS_EMISSIVEMATERIALSOURCE, D3DMCS_MATERIAL},
      {D3DRS_VERTEXBLEND, D3DVBF_DISABLE},
      {D3DRS_CLIPPLANEENABLE, 0},
      {D3DRS_POINTSIZE, AsBits(1)},
      {D3DRS_POINTSIZE_MIN, AsBits(1)},
      {D3DRS_POINTSPRITEENABLE, 0},
      {D3DRS_POINTSCALEENABLE, 0},
      {D3DRS_POINTSCALE_A, AsBits(1)},
      {D3DRS_POINTSCALE_B, 0},
      {D3DRS_POINTSCALE_C, 0},
      {D3DRS_MULTISAMPLEANTIALIAS, 1},
      {D3DRS_MULTISAMPLEMASK, 0xFFFFFFFF},
      {D3DRS_POINTSIZE_MAX, AsBits(64)},
      {D3DRS_INDEXEDVERTEXBLENDENABLE, 0},
      {D3DRS_COLORWRITEENABLE, 15},
      {D3DRS_TWEENFACTOR, 0},
      {D3DRS_BLENDOP, D3DBLENDOP_ADD},
      {D3DRS_SCISSORTESTENABLE, 0},
      {D3DRS_SLOPESCALEDEPTHBIAS, 0},
      {D3DRS_DEPTHBIAS, 0},
  };
  return states;
}

// Stage 0 modulates and the later stages are disabled, so a fresh device blends with one stage.
// TEXCOORDINDEX is the stage's own number: stage 3 takes coordinate set 3. States without a case,
// the texture handle among them, start at 0.
DWORD FirstStageState(uint32_t stage, DWORD state) {
  switch (state) {
    case D3DTSS_COLOROP: return stage ? D3DTOP_DISABLE : D3DTOP_MODULATE;
    case D3DTSS_ALPHAOP: return stage ? D3DTOP_DISABLE : D3DTOP_SELECTARG1;
    case D3DTSS_COLORARG1:
    case D3DTSS_ALPHAARG1: return D3DTA_TEXTURE;
    case D3DTSS_COLORARG0:
    case D3DTSS_ALPHAARG0:
    case D3DTSS_COLORARG2:
    case D3DTSS_ALPHAARG2:
    case D3DTSS_RESULTARG: return D3DTA_CURRENT;
    case D3DTSS_TEXCOORDINDEX: return stage;
    case D3DTSS_ADDRESSU:
    case D3DTSS_ADDRESSV:
    case D3DTSS_ADDRESSW: return D3DTADDRESS_WRAP;
    case D3DTSS_MAGFILTER:
    case D3DTSS_MINFILTER: return D3DTEXF_POINT;
    case D3DTSS_MAXANISOTROPY: return 1;
    default: return 0;
  }
}

// Turns a record into DWORDs so that unlike records fit into one map. The size must be a multiple
// of four, since the division rounds down while memcpy takes all bytes. A D3DMATRIX of 64 bytes
// gives 16 values.
template <typename Record>
Values ToValues(const Record& record) {
  Values values(sizeof(record) / sizeof(DWORD));
  std::memcpy(values.data(), &record, sizeof(record));
  return values;
}

}  // namespace

// Built from the same tables that Get falls back on, so a driver that got this list and a Device
// that got nothing start alike, but for the mip filter of the seventh runtime. The states held
// back from older runtimes are 174, 175 and 195.
host::D3dCommands InitialStates(host::Runtime runtime) {
  host::D3dCommands commands;
  for (const auto& [state, value] : FirstRenderStates())
    // The last ones came with the ninth.
    if (runtime == host::Runtime::Nine || state < D3DRS_SCISSORTESTENABLE) commands.Render(state, value);
  const bool hasOldFilters = runtime == host::Runtime::Seven;
  for (uint32_t stage = 0; stage < 8; ++stage)
    for (DWORD state = D3DTSS_COLOROP; state <= D3DTSS_RESULTARG; ++state) {
      // This one means U and V together, and both are sent on their own in the next two rounds.
      if (state == D3DTSS_ADDRESS) continue;
      // The seventh runtime counts its mip filters from D3DTFP_NONE, which is 1, so the table's 0
      // for "none" doesn't fit there.
      const bool isOldFilter = hasOldFilters && state == D3DTSS_MIPFILTER;
      commands.Stage(stage, state, isOldFilter ? DWORD{D3DTFP_NONE} : FirstStageState(stage, state));
    }
  return commands;
}

// ---- Surfaces -------------------------------------------------------------------------------------------------------

Device::Device(host::Runtime runtime) : runtime_(runtime) {}

static DWORD NameOf(host::DrawSurface& surface) { return surface.Local()->lpSurfMore->dwSurfaceHandle; }

// Image i is level i % levels of face i / levels: with 4 levels, i = 6 is level 2 of face 1. Back
// therefore has to give the attached surfaces face by face, with the levels in order. All places
// share one Texture, which lives as long as one of them points to it. When a surface can't be
// locked, those before it stay registered.
bool Device::Add(host::DrawSurface& first, uint32_t levels, uint32_t faces) {
  auto texture = std::make_shared<Texture>();
  texture->faces = faces;
  texture->levels = levels;
  texture->isInVideoMemory = !(first.Caps() & DDSCAPS_SYSTEMMEMORY);
  texture->images.resize(faces * levels);
  for (uint32_t i = 0; i < faces * levels; ++i) {
    host::DrawSurface& surface = i ? first.Back(i - 1) : first;
    if (!Load(surface, texture->images[i])) return false;
    surfaces_[NameOf(surface)] = {texture, i / levels, i % levels};
  }
  return true;
}

// Keeps the bytes as they are at this moment; adding the same handle again replaces them.
void Device::Add(host::D3dBuffer& buffer) { buffers_[buffer.Handle()] = buffer.Read(); }

// A handle that was never added gives an empty Place, which tests as false. That is how "no
// surface" is expressed, so it isn't an error here.
Device::Place Device::Find(DWORD handle) const {
  const auto found = surfaces_.find(handle);
  return found == surfaces_.end() ? Place{} : found->second;
}

// The place holds on to its texture. If the same surface is added again later, target_ and depth_
// still show the earlier images until they are set anew. A null or unknown surface leaves the
// place empty, and Clear passes over it.
void Device::SetTarget(host::DrawSurface* target, host::DrawSurface* depth) {
  target_ = target ? Find(NameOf(*target)) : Place{};
  depth_ = depth ? Find(NameOf(*depth)) : Place{};
}

// Unlike Find, this throws std::out_of_range for a surface that was never added.
Image& Device::Of(host::DrawSurface& surface) { return surfaces_.at(NameOf(surface)).Pixels(); }

std::string Device::Difference(host::DrawSurface& surface, uint32_t steps, uint32_t spared) {
  Image found;
  return Load(surface, found) ? plain::Difference(found, Of(surface), steps, spared) : "can't be locked";
}

// ---- States ---------------------------------------------------------------------------------------------------------

const Values& Device::Get(const Key& key) const {
  // A first value is worked out once and kept apart from states_, so that asking for a state
  // doesn't make it look set to All and Everything. The map of first values is shared by all
  // devices, so nothing below may depend on runtime_. References stay valid while other keys are
  // added, but a later Set of the same key changes what they show.
  const auto found = states_.find(key);
  if (found != states_.end()) return found->second;
  static std::map<Key, Values> first;
  Values& values = first[key];
  // An empty vector means that first[key] has just been made. Each case below must therefore give
  // at least one value, which callers that read element 0 rely on, too.
  if (!values.empty()) return values;
  const auto& [kind, index, state] = key;
  switch (kind) {
    case Kind::Render: {
      const auto known = FirstRenderStates().find(index);
      return values = {known == FirstRenderStates().end() ? 0 : known->second};
    }
    case Kind::Stage: return values = {FirstStageState(index, state)};
    case Kind::Transform: return values = ToValues(kIdentity);
    case Kind::Scissor: return values = {0, 0, 0x7FFFFFFF, 0x7FFFFFFF};
    case Kind::DepthRange: return values = {0, AsBits(1)};
    case Kind::Viewport: return values = {0, 0, 640, 480};
    case Kind::ClipPlane:
    case Kind::PixelConstant:
    case Kind::VertexConstant: return values = Values(4);
    // Sizes are those of the records in DWORDs: D3DMATERIAL7 has four colours of four floats and a
    // power, 17 in all, and D3DLIGHT7 has 26. The other kinds that end in the default read only
    // the first few of its zeros.
    case Kind::Material: return values = Values(17);
    default: return values = Values(26);
  }
}

// The counterpart of Run: the parts after each operation must follow the field order of the record
// that Run takes for it. A new kind needs a case in both, or Everything would drop it silently.
void Device::SetAgain(host::D3dCommands& commands, const Key& key, const Values& values) const {
  const bool isNine = runtime_ == host::Runtime::Nine;
  const auto again = [&](D3DHAL_DP2OPERATION operation, const auto&... parts) { commands.Add(operation, parts...); };
  const auto& [kind, index, state] = key;
  switch (kind) {
    case Kind::Render:
      // Scene capture tells a driver that a scene begins or ends; sent again, it would announce a
      // scene instead of restoring a state.
      if (index != D3DRENDERSTATE_SCENECAPTURE) commands.Render(index, values[0]);
      break;
    case Kind::Stage:
      // Run writes U and V from this state, so sending it again could overwrite the values that
      // they hold under their own keys.
      if (state != D3DTSS_ADDRESS) commands.Stage(index, state, values[0]);
      break;
    case Kind::Transform: again(D3DDP2OP_SETTRANSFORM, index, values); break;
    case Kind::ClipPlane: again(D3DDP2OP_SETCLIPPLANE, index, values); break;
    case Kind::Material: again(D3DDP2OP_SETMATERIAL, values); break;
    case Kind::LightData: again(D3DDP2OP_SETLIGHT, index, DWORD{D3DHAL_SETLIGHT_DATA}, values); break;
    case Kind::LightOn: commands.LightOn(index, values[0]); break;
    case Kind::Viewport: again(D3DDP2OP_VIEWPORTINFO, values); break;
    case Kind::DepthRange: again(D3DDP2OP_ZRANGE, values); break;
    case Kind::Scissor: again(D3DDP2OP_SETSCISSORRECT, values); break;
    case Kind::PixelShader: again(D3DDP2OP_SETPIXELSHADER, values[0]); break;
    case Kind::PixelConstant: again(D3DDP2OP_SETPIXELSHADERCONST, index, DWORD{1}, values); break;
    case Kind::VertexConstant: again(D3DDP2OP_SETVERTEXSHADERCONST, index, DWORD{1}, values); break;
    // The ninth runtime sets declaration and function apart. The others name both by one handle,
    // so the next case has nothing to send for them.
    case Kind::Declaration: again(isNine ? D3DDP2OP_SETVERTEXSHADERDECL : D3DDP2OP_SETVERTEXSHADER, values[0]); break;
    case Kind::Function:
      if (isNine) again(D3DDP2OP_SETVERTEXSHADERFUNC, values[0]);
      break;
    case Kind::Stream:
      // Stored as handle, stride, offset, but the command wants handle, offset, stride. Without a
      // handle the vertices lie in the program's memory, and only the stride is sent.
      if (values[0]) again(D3DDP2OP_SETSTREAMSOURCE2, index, values[0], values[2], values[1]);
      else again(D3DDP2OP_SETSTREAMSOURCEUM, index, values[1]);
      break;
    case Kind::Indices: again(D3DDP2OP_SETINDICES, values[0], values[1]); break;
  }
}

host::D3dCommands Device::Everything() const {
  host::D3dCommands commands;
  // Keys sort by kind in the order of the enum, so a light's data goes out before the command that
  // turns it on. Targets and wRange_ aren't in states_ and have to be set separately.
  for (const auto& [key, values] : states_) SetAgain(commands, key, values);
  return commands;
}

void Device::Set(const Key& key, Values values) {
  // Only the key is noted, and its value is read when the recording ends. A state set twice while
  // recording is thus kept once, with its last value.
  for (auto& [handle, keys] : recorded_) keys.insert(key);
  states_[key] = std::move(values);
}
template <typename Record>
void Device::SetRecord(const Key& key, const Record& record) {
  Set(key, ToValues(record));
}

// Which states a block of a given type holds.
bool Device::IsInSet(const Key& key, DWORD type) const {
  const auto isIn = [](DWORD state, std::initializer_list<std::pair<DWORD, DWORD>> ranges) {
    return std::any_of(ranges.begin(), ranges.end(),
                       [&](auto& range) { return state >= range.first && state <= range.second; });
  };
  const auto& [kind, index, state] = key;
  // D3DSBT_ALL makes both flags true, so such a block takes the union of the two lists. Render
  // state 9 is in both, 22 only in the vertex list and 7 only in the pixel list. This filter is
  // for blocks created by type; recorded ones take whatever was set.
  const bool isVertex = type != D3DSBT_PIXELSTATE, isPixel = type != D3DSBT_VERTEXSTATE, isAll = type == D3DSBT_ALL;
  // True for the eighth runtime alone. With the others, no created block holds a declaration or
  // function, and only a D3DSBT_PIXELSTATE block holds the pixel shader.
  const bool hasShaders = runtime_ == host::Runtime::Eight;
  switch (kind) {
    case Kind::Render:
      return (isVertex && isIn(index, {{9, 9},
                                       {22, 22},
                                       {28, 29},
                                       {34, 38},
                                       {48, 48},
                                       {136, 137},
                                       {139, 143},
                                       {145, 148},
                                       {151, 164},
                                       {166, 167},
                                       {170, 170}})) ||
             (isPixel && isIn(index, {{7, 10},
                                      {14, 16},
                                      {19, 20},
                                      {23, 27},
                                      {33, 33},
                                      {36, 38},
                                      {40, 40},
                                      {47, 47},
                                      {52, 60},
                                      {128, 135},
                                      {168, 168},
                                      {171, 171},
                                      {174, 175},
                                      {195, 195}}));
    case Kind::Stage:
      // State 0 is the texture itself, so blocks created by type leave textures alone. A vertex
      // block takes just the two coordinate states.
      return state && state != D3DTSS_ADDRESS &&
             (isPixel || state == D3DTSS_TEXCOORDINDEX || state == D3DTSS_TEXTURETRANSFORMFLAGS);
    case Kind::LightData:
    case Kind::LightOn:
    case Kind::VertexConstant: return isVertex;
    case Kind::PixelConstant: return isPixel;
    case Kind::Viewport:
    case Kind::Scissor:
    case Kind::DepthRange:
    case Kind::Transform:
    case Kind::ClipPlane:
    case Kind::Material: return isAll;
    case Kind::Declaration:
    case Kind::Function: return isVertex && hasShaders;
    case Kind::PixelShader: return isPixel && (hasShaders || !isAll);
    default: return false;
  }
}

void Device::StateBlock(const D3DHAL_DP2STATESET& record) {
  const DWORD handle = record.dwParam;
  // Does nothing if the handle isn't being recorded, so other operations can call it first. The
  // values must be read before states_ goes back to what it was, or the block would get the old
  // ones. With several recordings open, only the end of the last one restores the states.
  const auto endRecording = [&](bool isKept) {
    const auto recorded = recorded_.find(handle);
    if (recorded == recorded_.end()) return;
    if (isKept)
      for (const Key& key : recorded->second) blocks_[handle][key] = Get(key);
    recorded_.erase(recorded);
    if (recorded_.empty()) states_ = std::exchange(saved_, {});
  };
  switch (record.dwOperation) {
    case D3DHAL_STATESETBEGIN:
      endRecording(false);
      // Only the first open recording saves the states; a second one would save what the first has
      // already changed.
      if (recorded_.empty()) saved_ = states_;
      // The empty set marks the recording as open, even if no state is set before it ends.
      recorded_[handle];
      blocks_[handle] = {};
      break;
    case D3DHAL_STATESETEND: endRecording(true); break;
    case D3DHAL_STATESETDELETE:
      endRecording(false);
      blocks_.erase(handle);
      break;
    case D3DHAL_STATESETEXECUTE:
      // This goes past Set, so open recordings don't note these keys. A handle without a block
      // changes nothing.
      for (const auto& [key, values] : blocks_[handle]) states_[key] = values;
      break;
    case D3DHAL_STATESETCAPTURE:
      // Refreshes the keys that the block already has and adds none.
      for (auto& [key, values] : blocks_[handle]) values = Get(key);
      break;
    case D3DHAL_STATESETCREATE: {
      endRecording(false);
      States& block = blocks_[handle] = {};
      // What nobody has set yet is in it, too.
      for (DWORD i = 0; i < 256; ++i)
        for (const Kind kind : {Kind::Render, Kind::VertexConstant})
          if (IsInSet({kind, i, 0}, record.sbType)) block[{kind, i, 0}] = Get({kind, i, 0});
      for (DWORD stage = 0; stage < 8; ++stage)
        for (DWORD state = 0; state <= D3DTSS_RESULTARG; ++state)
          if (const Key key = {Kind::Stage, stage, state}; IsInSet(key, record.sbType)) block[key] = Get(key);
      for (DWORD i = 0; i < 288; ++i)
        for (const Kind kind :
             {Kind::Transform, Kind::ClipPlane, Kind::PixelConstant, Kind::Material, Kind::Viewport, Kind::DepthRange,
              Kind::Scissor, Kind::Declaration, Kind::Function, Kind::PixelShader}) {
          const Key key = {kind, i, 0};
          // The loop runs as far as the kind with the most entries, and this drops the numbers
          // that the others don't have, such as clip planes from 6 on. The transforms reach
          // D3DTS_WORLD, which is 256, and the 31 after it.
          const DWORD count = kind == Kind::Transform       ? 288
                              : kind == Kind::ClipPlane     ? 6
                              : kind == Kind::PixelConstant ? 8
                                                            : 1;
          if (i < count && IsInSet(key, record.sbType)) block[key] = Get(key);
        }
      // Picks up what the loops above don't reach: lights have no highest number here, so a block
      // holds only those that were set.
      for (const auto& [key, values] : states_)
        if (IsInSet(key, record.sbType)) block[key] = values;
      break;
    }
  }
}

// ---- Commands -------------------------------------------------------------------------------------------------------

void Device::Send(const host::D3dCommands& commands, const host::D3dVertices& vertices) {
  // Replaced by each Send, so vertices of an earlier call are gone. Without data the length is 0,
  // whatever vertices.bytes says.
  const auto* data = static_cast<const uint8_t*>(vertices.data);
  program_.assign(data, data + (data ? vertices.bytes : 0));
  // A command is a header with its records right behind it. Run has to take exactly the bytes that
  // belong to the command, or the next header would be read from the middle of a record.
  Reader reader(commands.Bytes(), vertices);
  while (!reader.IsAtEnd()) Run(reader, reader.Take<D3DHAL_DP2COMMAND>());
}

void Device::Run(Reader& reader, const D3DHAL_DP2COMMAND& command) {
  // The record type is deduced from the method that is passed, so the method's parameter decides
  // how many bytes are taken each time.
  const auto each = [&]<typename Record>(void (Device::*act)(const Record&)) {
    for (uint32_t i = 0; i < command.wStateCount; ++i) (this->*act)(reader.Take<Record>());
  };
  // Registers past the end are read but not stored, which keeps the reader in step. Of 4 pixel
  // constants from register 6 on, 6 and 7 are kept, while 8 and 9 are skipped.
  const auto constants = [&](Kind kind, DWORD most) {
    const auto record = reader.Take<D3DHAL_DP2SETSHADERCONST>();
    for (DWORD i = 0; i < record.dwCount; ++i) {
      const auto value = reader.Take<std::array<DWORD, 4>>();
      if (record.dwRegister + i < most) SetRecord({kind, record.dwRegister + i, 0}, value);
    }
  };
  switch (command.bCommand) {
    case D3DDP2OP_TEXBLT: return each(&Device::CopyTexture);
    case D3DDP2OP_VOLUMEBLT: return each(&Device::CopyVolume);
    case D3DDP2OP_BUFFERBLT: return each(&Device::CopyBuffer);
    case D3DDP2OP_BLT:
    case D3DDP2OP_SURFACEBLT: return each(&Device::CopySurface);
    case D3DDP2OP_COLORFILL: return each(&Device::Fill);
    case D3DDP2OP_STATESET: return each(&Device::StateBlock);
    case D3DDP2OP_CLEAR: {
      const auto record = reader.Take<D3DHAL_DP2CLEAR>();
      std::vector<RECTL> parts;
      for (uint32_t i = 0; i < command.wStateCount; ++i) parts.push_back(reader.Take<RECTL>());
      return Clear(record, parts);
    }
  }
  // Either returns true for a command that it has dealt with. Both must be asked before the loop,
  // whose default case fails the test.
  if (RunShader(reader, command) || RunDraw(reader, command)) return;
  // A break leaves only the switch, and the loop goes on with the next record. FAIL returns from
  // Run, which works because Run is void.
  for (uint32_t i = 0; i < command.wStateCount; ++i) switch (command.bCommand) {
      case D3DDP2OP_RENDERSTATE: {
        const auto record = reader.Take<D3DHAL_DP2RENDERSTATE>();
        Set({Kind::Render, record.RenderState, 0}, {record.dwState});
        break;
      }
      case D3DDP2OP_TEXTURESTAGESTATE: {
        const auto record = reader.Take<D3DHAL_DP2TEXTURESTAGESTATE>();
        Set({Kind::Stage, record.wStage, record.TSState}, {record.dwValue});
        if (record.TSState != D3DTSS_ADDRESS) break;
        Set({Kind::Stage, record.wStage, D3DTSS_ADDRESSU}, {record.dwValue});
        Set({Kind::Stage, record.wStage, D3DTSS_ADDRESSV}, {record.dwValue});
        break;
      }
      case D3DDP2OP_SETTRANSFORM: {
        const auto record = reader.Take<D3DHAL_DP2SETTRANSFORM>();
        SetRecord({Kind::Transform, TransformOf(record.xfrmType), 0}, record.matrix);
        break;
      }
      case D3DDP2OP_MULTIPLYTRANSFORM: {
        const auto record = reader.Take<D3DHAL_DP2MULTIPLYTRANSFORM>();
        const Key key = {Kind::Transform, TransformOf(record.xfrmType), 0};
        D3DMATRIX before, after = {};
        // A matrix that nobody has set counts as the identity. The new one stands on the left, so
        // with row vectors it acts on a vertex before the old one does.
        std::memcpy(&before, Get(key).data(), sizeof(before));
        for (int row = 0; row < 4; ++row)
          for (int column = 0; column < 4; ++column)
            for (int k = 0; k < 4; ++k) after.m[row][column] += record.matrix.m[row][k] * before.m[k][column];
        SetRecord(key, after);
        break;
      }
      case D3DDP2OP_VIEWPORTINFO: SetRecord({Kind::Viewport, 0, 0}, reader.Take<D3DHAL_DP2VIEWPORTINFO>()); break;
      case D3DDP2OP_ZRANGE: SetRecord({Kind::DepthRange, 0, 0}, reader.Take<D3DHAL_DP2ZRANGE>()); break;
      case D3DDP2OP_WINFO: wRange_ = reader.Take<D3DHAL_DP2WINFO>(); break;
      case D3DDP2OP_SETSCISSORRECT: SetRecord({Kind::Scissor, 0, 0}, reader.Take<RECTL>()); break;
      case D3DDP2OP_SETMATERIAL: SetRecord({Kind::Material, 0, 0}, reader.Take<D3DMATERIAL7>()); break;
      case D3DDP2OP_SETCLIPPLANE: {
        const auto record = reader.Take<D3DHAL_DP2SETCLIPPLANE>();
        SetRecord({Kind::ClipPlane, record.dwIndex, 0}, record.plane);
        break;
      }
      case D3DDP2OP_SETLIGHT: {
        const auto record = reader.Take<D3DHAL_DP2SETLIGHT>();
        // Only this type has a D3DLIGHT7 behind the record. The other types carry just a switch,
        // kept as 1 for enable and 0 otherwise.
        if (record.dwDataType == D3DHAL_SETLIGHT_DATA)
          SetRecord({Kind::LightData, record.dwIndex, 0}, reader.Take<D3DLIGHT7>());
        else Set({Kind::LightOn, record.dwIndex, 0}, {record.dwDataType == D3DHAL_SETLIGHT_ENABLE});
        break;
      }
      case D3DDP2OP_SETVERTEXSHADERCONST: constants(Kind::VertexConstant, 256); break;
      case D3DDP2OP_SETPIXELSHADERCONST: constants(Kind::PixelConstant, 8); break;
      case D3DDP2OP_SETRENDERTARGET: {
        const auto record = reader.Take<D3DHAL_DP2SETRENDERTARGET>();
        target_ = Find(record.hRenderTarget);
        depth_ = Find(record.hZBuffer);
        break;
      }
      case D3DDP2OP_SETRENDERTARGET2: target_ = Find(reader.Take<D3DHAL_DP2SETRENDERTARGET2>().hRenderTarget); break;
      case D3DDP2OP_SETDEPTHSTENCIL: depth_ = Find(reader.Take<D3DHAL_DP2SETDEPTHSTENCIL>().hZBuffer); break;
      default: FAIL() << "command " << int(command.bCommand);
    }
}

// Older names of the same matrices.
DWORD Device::TransformOf(DWORD type) {
  // D3DTRANSFORMSTATE_WORLD is 1 and becomes 256; WORLD1 to WORLD3 are 4 to 6 and become 257 to
  // 259. View and projection, 2 and 3, keep their numbers. Setting, multiplying and reading must
  // agree on one key for each matrix.
  if (type == D3DTRANSFORMSTATE_WORLD) return D3DTS_WORLD;
  return type >= D3DTRANSFORMSTATE_WORLD1 && type < D3DTRANSFORMSTATE_WORLD1 + 3
             ? D3DTS_WORLD + 1 + type - D3DTRANSFORMSTATE_WORLD1
             : type;
}

// ---- Clears and copies ----------------------------------------------------------------------------------------------

RECTL Device::ViewportPart() const {
  // The state has a position and a size, the result has edges: {10, 20, 100, 50} gives {10, 20,
  // 110, 70}.
  const Values& port = Get({Kind::Viewport, 0, 0});
  return {LONG(port[0]), LONG(port[1]), LONG(port[0] + port[2]), LONG(port[1] + port[3])};
}

void Device::Clear(const D3DHAL_DP2CLEAR& record, std::vector<RECTL> parts) {
  // With this flag the parts are cut to the viewport, and no parts means all of it. Without the
  // flag they are taken as they come, and an empty list clears nothing.
  if (record.dwFlags & D3DCLEAR_COMPUTERECTS) {
    if (parts.empty()) parts = {ViewportPart()};
    for (RECTL& part : parts) part = Common(part, ViewportPart());
  }
  if (Render(D3DRS_SCISSORTESTENABLE)) {
    const Values& scissor = Get({Kind::Scissor, 0, 0});
    for (RECTL& part : parts)
      part = Common(part, {LONG(scissor[0]), LONG(scissor[1]), LONG(scissor[2]), LONG(scissor[3])});
  }
  // Changes only the bits in mask and keeps the others. Parts are cut to the image first, so At
  // stays in range; parts that don't overlap it come out with crossed edges, and the loops skip
  // them.
  const auto write = [&](Image& image, uint32_t pixel, uint32_t mask) {
    const auto& masks = image.format.masks;
    const uint32_t all = masks[0] | masks[1] | masks[2] | masks[3];
    for (const RECTL& part : parts) {
      const RECTL inside = Common(part, Whole(image));
      for (LONG y = inside.top; y < inside.bottom; ++y)
        for (LONG x = inside.left; x < inside.right; ++x) {
          uint32_t& old = image.At(x, y);
          old = (old & ~mask) | (pixel & mask);
          if (image.format.masks[0] & mask) image.SetSlack(image.Index(x, y), 0);
          // Only a write to all channels ends the open mark, so a clear of depth without stencil
          // leaves it as it was when the format has both.
          if ((mask & all) == all) image.SetOpen(image.Index(x, y), false);
        }
    }
  };
  if (record.dwFlags & D3DCLEAR_TARGET && target_) {
    Image& image = target_.Pixels();
    const uint32_t mask = WriteMask(image.format, Render(D3DRS_COLORWRITEENABLE));
    write(image, ToPixel(image.format, FromArgb(record.dwFillColor)), mask);
  }
  if (record.dwFlags & (D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL) && depth_) {
    Image& image = depth_.Pixels();
    const auto& masks = image.format.masks;
    // countr_zero(0) is 32, too far to shift a 32-bit value, so a format without stencil gets 0. A
    // stencil mask of 0xFF000000 gives 24, and a write mask of 0x0F then covers 0x0F000000.
    const int shift = masks[1] ? std::countr_zero(masks[1]) : 0;
    uint32_t mask = 0;
    if (record.dwFlags & D3DCLEAR_ZBUFFER) mask |= masks[0];
    if (record.dwFlags & D3DCLEAR_STENCIL) mask |= masks[1] & Render(D3DRS_STENCILWRITEMASK) << shift;
    write(image, ToPixel(image.format, {record.dvFillDepth, 0, 0, 0}) | (record.dwFillStencil << shift & masks[1]),
          mask);
  }
}

}  // namespace plain
