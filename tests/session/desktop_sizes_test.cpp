// What a program draws is the same picture on each desktop, and wherever on it that lies.
#include <algorithm>
#include <map>
#include <sstream>

#include "driver/core/pdev.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/draw2d/device2d.h"
#include "host/engine/windows.h"
#include "tests/client/program.h"
#include "tests/d3d/application.h"
#include "tests/session/wide_desktop.h"

namespace {

using namespace drawn;

// One desktop to test on: columns times rows outputs of the same size, side by side or stacked,
// and the board that shows them. Its defaults describe a single 32-bit output, so a test names
// just what differs.
struct Desk {
  uint32_t width, height;  // of each output
  uint32_t columns = 1, rows = 1;
  uint32_t bits = 32;
  uint32_t chipWord = 0x0001;
  uint32_t local = 64, second = 64;  // megabytes
  bool hasRoom = true;               // for each of the programs
  std::map<std::string, uint32_t> options = {};
};
// Used for SCOPED_TRACE, so that a failure names its desktop. The stream goes back to decimal
// after the chip word, or the option values would come out in hex.
std::ostream& operator<<(std::ostream& out, const Desk& desk) {
  out << desk.columns << " x " << desk.rows << " outputs of " << desk.width << " x " << desk.height << ", " << desk.bits
      << " bits, " << desk.local << " + " << desk.second << " MB, chip " << std::hex << desk.chipWord << std::dec;
  for (const auto& [option, value] : desk.options) out << ", " << option << " " << value;
  return out;
}

// ---- A small picture ------------------------------------------------------------------------------------------------

constexpr LONG kWide = 64, kHigh = 32;  // what comes from the viewport is exact then
constexpr RECTL At(POINTL place) { return {place.x, place.y, place.x + kWide, place.y + kHigh}; }

// 28 bytes that serve both vertex formats: after x, y and z the fourth float is read as the
// reciprocal w of a placed corner or as the one blend weight of a corner in space. Order and size
// must fit the formats below, as sizeof(Corner) is also the stride.
struct Corner {
  float x, y, z, w;
  DWORD colour;
  float u, v;
};
constexpr DWORD kPlacedFormat = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1,
                kSpaceFormat = D3DFVF_XYZB1 | D3DFVF_DIFFUSE | D3DFVF_TEX1;  // nobody looks at the weight
enum StepFlag : uint32_t {
  kIsTextured = 1,
  kIsCut = 2,      // by a scissor
  kIsInSpace = 4,  // the viewport brings it to its place
};
// One draw call of the picture. The three states are sent before it, so a step doesn't depend on
// what the step before left in them.
struct Step {
  DWORD kind;
  uint32_t flags;
  struct { DWORD state, value; } states[3];
  std::vector<Corner> corners;
};
constexpr DWORD kGround = 0xFF304050;
// Counted from the picture's left top corner, right and bottom excluded: 20 x 10 pixels.
constexpr RECTL kCut = {35, 10, 55, 20};

// The second triangle lies behind the first one, the texture before both. What is added shows when it's drawn twice.
const std::vector<Step>& Steps() {
  // Depth decides much of the picture: the blended triangle at 0.375 shows over the second
  // triangle at 0.5 and the ground at 1, but not over the first at 0.25 or the texture at 0.125.
  // The cut triangle's long edge runs from 128, 0 to 0, 64 and so through the corner 64, 32: it
  // would fill the whole picture, and just the scissor bounds it. The four points lie on the
  // picture's corner pixels, so a shift by one pixel shows.
  static const std::vector<Step> steps = {
      {D3DPT_TRIANGLELIST, 0, {{D3DRS_ZENABLE, 1}, {D3DRS_ZWRITEENABLE, 1}, {D3DRS_ALPHABLENDENABLE, 0}},
       {{2.25f, 1.25f, 0.25f, 1, 0xFFFF2010, 0, 0},
        {45.25f, 4.75f, 0.25f, 1, 0xFF20FF10, 0, 0},
        {10.75f, 29.25f, 0.25f, 1, 0xFF1020FF, 0, 0},
        {15.25f, 0.75f, 0.5f, 1, 0xFFFFFF00, 0, 0},
        {62.75f, 15.25f, 0.5f, 1, 0xFFFF00FF, 0, 0},
        {4.25f, 30.75f, 0.5f, 1, 0xFF00FFFF, 0, 0}}},
      {D3DPT_TRIANGLELIST, kIsTextured, {{D3DRS_ZENABLE, 1}, {D3DRS_ZWRITEENABLE, 1}, {D3DRS_ALPHABLENDENABLE, 0}},
       {{30, 4, 0.125f, 1, ~0u, 0, 0}, {46, 4, 0.125f, 1, ~0u, 1, 0}, {30, 20, 0.125f, 1, ~0u, 0, 1}}},
      {D3DPT_TRIANGLELIST, kIsInSpace, {{D3DRS_ZENABLE, 1}, {D3DRS_ZWRITEENABLE, 0}, {D3DRS_ALPHABLENDENABLE, 1}},
       {{0.25f, 10.25f, 0.375f, 1, 0x80FF8040, 0, 0},
        {63.75f, 11.25f, 0.375f, 1, 0x80FF8040, 0, 0},
        {32.25f, 31.25f, 0.375f, 1, 0x80FF8040, 0, 0}}},
      {D3DPT_TRIANGLELIST, kIsCut, {{D3DRS_ZENABLE, 0}, {D3DRS_ZWRITEENABLE, 0}, {D3DRS_ALPHABLENDENABLE, 1}},
       {{0, 0, 0.5f, 1, 0xC0204080, 0, 0}, {128, 0, 0.5f, 1, 0xC0204080, 0, 0}, {0, 64, 0.5f, 1, 0xC0204080, 0, 0}}},
      {D3DPT_LINELIST, 0, {{D3DRS_ZENABLE, 0}, {D3DRS_ZWRITEENABLE, 0}, {D3DRS_ALPHABLENDENABLE, 1}},
       {{1, 25, 0.5f, 1, 0xFF404040, 0, 0}, {63, 25, 0.5f, 1, 0xFF404040, 0, 0}}},
      {D3DPT_POINTLIST, 0, {{D3DRS_ZENABLE, 0}, {D3DRS_ZWRITEENABLE, 0}, {D3DRS_ALPHABLENDENABLE, 1}},
       {{0, 0, 0.5f, 1, 0xFF808080, 0, 0}, {63, 0, 0.5f, 1, 0xFF808080, 0, 0}, {63, 31, 0.5f, 1, 0xFF808080, 0, 0},
        {0, 31, 0.5f, 1, 0xFF808080, 0, 0}}}};
  return steps;
}
// Turns a place in the picture into one between -1 and 1, with y pointing up, which a viewport of
// 64 x 32 turns back. For example 0.25, 10.25 becomes -0.9921875, 0.359375; dividing by 32 and 16
// loses nothing. Texture coordinates are dropped, so a step can't be both in space and textured.
Corner InSpace(const Corner& corner) {
  return {corner.x / (kWide / 2) - 1, 1 - corner.y / (kHigh / 2), corner.z, corner.w, corner.colour, 0, 0};
}
constexpr uint32_t kTextureSide = 8;
std::vector<uint32_t> Texels() {
  std::vector<uint32_t> texels(kTextureSide * kTextureSide);
  // From i = 5 on the product needs more than 24 bits. What is over falls into the alpha byte,
  // whose bits are all set already, so each texel stays opaque.
  for (uint32_t i = 0; i < texels.size(); ++i) texels[i] = 0xFF000000 | i * 0x3A61B5;
  return texels;
}

// Channels may be rounded otherwise elsewhere.
std::string Difference(const std::vector<uint32_t>& picture, const std::vector<uint32_t>& expected, uint32_t bits = 32,
                       LONG width = kWide) {
  // Returns an empty string for pictures that match, else the number of wrong pixels and the first
  // of them. The loop goes by the expected picture, so the other one must have at least as many
  // pixels.
  uint32_t wrong = 0, first = 0;
  for (uint32_t i = 0; i < expected.size(); ++i) {
    // A channel may be off by one: 0x38 against 0x39 passes, 0x38 against 0x3A doesn't. With 32
    // bits alpha isn't compared; with 16 bits the channels are 5, 6 and 5 bits wide.
    const auto differ = [&](uint32_t shift, uint32_t mask) {
      return std::abs(int(picture[i] >> shift & mask) - int(expected[i] >> shift & mask)) > 1;
    };
    const bool isWrong = bits == 32 ? differ(0, 255) || differ(8, 255) || differ(16, 255)
                                    : differ(0, 31) || differ(5, 63) || differ(11, 31);
    // The count goes up for wrong pixels alone, and it is still 0 just at the first of them, which
    // is the one remembered.
    if (isWrong && !wrong++) first = i;
  }
  if (!wrong) return "";
  // The index becomes column and row by the width: in a picture 64 wide, 130 is 2, 2.
  return (std::ostringstream() << wrong << " pixels, first at " << first % width << ", " << first / width << ": "
                               << std::hex << picture[first] << " in place of " << expected[first])
      .str();
}

struct Place { const char* name; POINTL at; };
constexpr LONG kReach = 4096;  // the 3D engine's

// They don't overlap.
std::vector<Place> PlacesOn(SIZEL size) {
  std::vector<Place> places = {{"left top", {3, 5}},
                               {"last columns and rows", {size.cx - kWide, size.cy - kHigh}}};
  // The margin of four pictures keeps these places clear of the one in the last columns. A desktop
  // needs 4352 columns for this: 4 x 1280 = 5120 is enough, 4 x 1024 = 4096 isn't and gets the
  // place in the middle.
  if (size.cx >= kReach + 4 * kWide) {
    // Covers columns 4071 to 4134, so the boundary runs through the picture at its own column 25.
    // The next place ends with column 4095, and the third begins at 4133, wholly beyond.
    places.push_back({"across column 4096", {kReach - 25, size.cy / 2}});
    places.push_back({"up to column 4096", {kReach - kWide, 50}});
    places.push_back({"right of column 4096", {kReach + 37, 7}});
  } else if (size.cy >= kReach + 4 * kHigh) {
    // Covers rows 4085 to 4116, with the boundary at the picture's own row 11.
    places.push_back({"across row 4096", {size.cx / 2, kReach - 11}});
    places.push_back({"below row 4096", {11, kReach + 17}});
  } else {
    places.push_back({"in the middle", {size.cx / 2 - 23, size.cy / 2 - 13}});
  }
  return places;
}

// ---- Desktops -------------------------------------------------------------------------------------------------------

class DesktopSizes : public Direct3d {
 protected:
  // Brings up board, miniport, display and DirectDraw for one desktop. The order matters: the
  // options are set before Load, and the desktop gets its full size before DirectDraw is enabled
  // and opened, so programs meet the wide one. A failed ASSERT leaves this method alone, so
  // callers wrap it in ASSERT_NO_FATAL_FAILURE.
  void Begin(const Desk& test) {
    desk = test;
    // The whole desktop, not one output: 4 columns of 1280 x 1024 make 5120 x 1024.
    size = {LONG(desk.width * desk.columns), LONG(desk.height * desk.rows)};
    host::BoardProfile profile = host::PlainProfile(1, desk.chipWord);
    profile.board.localBytes = desk.local << 20;
    profile.board.secondBytes = desk.second << 20;
    profile.miniport.outputs = desk.columns * desk.rows;
    profile.miniport.modes = {{desk.width, desk.height, 60}};
    session = std::make_unique<Session>(profile);
    for (const auto& [option, value] : desk.options) session->miniport.SetOption(option, value);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(desk.width, desk.height, desk.bits)) &&
                Display().EnableSurface());
    if (desk.columns * desk.rows > 1) {
      ASSERT_TRUE(Widen(*session, desk.columns, host::Mode(size.cx, size.cy, desk.bits), desk.rows));
    }
    ASSERT_TRUE(Display().EnableDirectDraw());
    process.emplace();
    directDraw.emplace(Display(), *process);
    ASSERT_TRUE(directDraw->IsOpen());
  }
  const DDPIXELFORMAT& DepthFormat() const { return desk.bits == 32 ? kD24S8 : kD16; }

  // Reads from board memory by the surface's own layout, so it also reaches a buffer that isn't on
  // show. Unlike TakeFromDesktop it leaves the pixels as they are.
  std::vector<uint32_t> Read(host::DrawSurface& surface, POINTL place) {
    const SurfaceLayout& layout = DdSurfaceOf(surface.Local())->layouts[kUsageMemory];
    return session->board.ReadPixels({layout.placement, layout.widthFormat, layout.heightDepth}, place.x, place.y,
                                     kWide, kHigh);
  }
  // Nothing stays there that could be taken for the next picture.
  std::vector<uint32_t> TakeFromDesktop(POINTL place, LONG width = kWide, LONG height = kHigh) {
    // Reads the primary surface by the driver's own record of it, then writes zeros over the same
    // rectangle. A place can thus be taken once for each time it is drawn; a second call would
    // return black.
    const CDevSurface& surface = session->Pdev()->draw2d->primary;
    const host::ImageWords image = {surface.enginePlacement, surface.layout.widthFormat, surface.layout.heightDepth};
    std::vector<uint32_t> pixels = session->board.ReadPixels(image, place.x, place.y, width, height);
    session->board.WritePixels(image, place.x, place.y, width, std::vector<uint32_t>(width * height));
    return pixels;
  }

  void ExpectRefused(const host::SurfaceWish& wish);
  void ExpectPicture(const char* program, const std::vector<uint32_t>& picture, const char* place);
  void PlayInWindow();
  void PlayOnWholeScreen();
  void DrawByOpenGl();

  Desk desk;
  SIZEL size = {};
  // Kept from one desktop to the next within a test, which is what makes desktops comparable.
  // Pictures of 16 and 32 bits have separate entries, since their pixels can't be compared.
  std::map<std::pair<std::string, uint32_t>, std::vector<uint32_t>> pictures;  // by program and bits
};

// A game that draws the picture in one or several places.
class Game {
 public:
  // Makes the texture and sends the states that no step changes. Draw relies on them and on the
  // context keeping them between calls.
  Game(host::DirectDraw& directDraw, host::DrawSurface& target, host::DrawSurface* depth)
      : context(directDraw, target, depth) {
    texture_ = directDraw.Create(
        {.width = kTextureSide, .height = kTextureSide, .format = kA8R8G8B8, .caps = DDSCAPS_TEXTURE});
    EXPECT_TRUE(context.IsOpen() && texture_ && texture_->Write(Texels()));
    if (!context.IsOpen() || !texture_) return;
    // Culling is off, so the turn of a triangle's corners doesn't matter. Blending adds the
    // source, scaled by its alpha, to what is there. SELECTARG1 hands on the first argument alone,
    // so Draw picks texture or corner colour by setting COLORARG1.
    EXPECT_EQ(context.Send(plain::InitialStates(host::Runtime::Nine)
                               .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                               .Render(D3DRS_LIGHTING, 0)
                               .Render(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA)
                               .Render(D3DRS_DESTBLEND, D3DBLEND_ONE)
                               .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)),
              DD_OK);
  }
  // Puts the picture at all the places with one Send: a single command list, and a single array of
  // corners for all steps of all places. size is that of the whole target, not of the picture.
  HRESULT Draw(const std::vector<Place>& places, SIZEL size) {
    host::D3dCommands commands;
    std::vector<Corner> corners;
    commands.Scene(true).Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
    for (const Place& place : places) {
      const RECTL area = At(place.at);
      commands.Viewport(0, 0, size.cx, size.cy);
      // Clears this place's rectangle and leaves the rest of the target alone. The scissor test is
      // off here on later rounds, since the last step isn't cut.
      commands.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kGround, 1, 0, {&area, 1});
      for (const Step& step : Steps()) {
        const bool isInSpace = step.flags & kIsInSpace, isTextured = step.flags & kIsTextured;
        // A step in space is moved by its viewport, while placed corners are moved by adding the
        // place to them below. Both must end on the same pixels.
        if (isInSpace) commands.Viewport(area.left, area.top, kWide, kHigh);
        else commands.Viewport(0, 0, size.cx, size.cy);
        for (const auto& [state, value] : step.states) commands.Render(state, value);
        // The scissor moves along with the picture: at 3, 5 it becomes 38, 15 to 58, 25.
        commands.Render(D3DRS_SCISSORTESTENABLE, (step.flags & kIsCut) != 0)
            .Scissor({area.left + kCut.left, area.top + kCut.top, area.left + kCut.right, area.top + kCut.bottom});
        commands.Stage(0, D3DTSS_TEXTUREMAP, isTextured ? texture_->Local()->lpSurfMore->dwSurfaceHandle : 0)
            .Stage(0, D3DTSS_COLORARG1, isTextured ? D3DTA_TEXTURE : D3DTA_DIFFUSE);
        commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{isInSpace ? kSpaceFormat : kPlacedFormat});
        // A step is drawn from where its corners begin in the common array. In the first place the
        // steps begin at 0, 6, 9, 12, 15 and 17; the second place goes on at 21.
        const uint32_t first = corners.size(), count = step.corners.size();
        for (Corner corner : step.corners) {
          if (isInSpace) corner = InSpace(corner);
          else corner.x += area.left, corner.y += area.top;
          corners.push_back(corner);
        }
        // From here to the end of the loop's body the name means corners per primitive and hides
        // the array. The first step has 6 / 3 = 2 triangles.
        const uint32_t corners = step.kind == D3DPT_TRIANGLELIST ? 3 : step.kind == D3DPT_LINELIST ? 2 : 1;
        commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{step.kind, first, count / corners});
      }
    }
    commands.Scene(false);
    // The array's address is taken after the last corner is added, as a growing vector moves its
    // contents.
    return context.Send(commands, {.data = corners.data(),
                                   .bytes = uint32_t(corners.size() * sizeof(Corner)),
                                   .count = uint32_t(corners.size())});
  }

  host::D3dContext context;

 private:
  // Held as long as the game, since the commands name the texture by its handle.
  std::shared_ptr<host::DrawSurface> texture_;
};

// An OpenGL program that draws it in its window.
class GlPicture : public client::Program {
 public:
  static constexpr uint32_t kTexture = 10;
  GlPicture(Session& session, POINTL place) : Program(session, At(place)) {}

  // Returns 0 or the first status that isn't; without an open program no texture is made. It must
  // succeed before Draw, which refers to that texture.
  uint32_t Start(SIZEL size) {
    if (const uint32_t status = GlProgram::Open(size.cx, size.cy)) return status;
    return MakeTexture(kTexture, kTextureSide, Texels());
  }
  // All coordinates count from the window's corner, so nothing here knows where the window lies,
  // and the corners go out unmoved. That is the difference from Game::Draw, which works in
  // coordinates of its target. Returns the status of Send, 0 when all went well.
  uint32_t Draw(uint32_t target) {
    constexpr uint32_t kParts = host::kGlPlace4 | host::kGlColour | host::kGlCoordinates;
    // Corners from InSpace are already between -1 and 1, so both matrices have to leave them
    // alone.
    constexpr D3DMATRIX kSame = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    host::GlCommands commands;
    commands.Drawables(target, client::kDepth)
        .Viewport(0, 0, kWide, kHigh)
        .Scissor(0, 0, kWide, kHigh)
        .Matrix(host::kGlModelView, kSame)
        .Matrix(host::kGlProjection, kSame)
        .Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kGround, {0, 0, kWide, kHigh});
    commands.Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_LIGHTING, 0)
        .Render(D3DRS_ZFUNC, D3DCMP_LESSEQUAL)
        .Render(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA)
        .Render(D3DRS_DESTBLEND, D3DBLEND_ONE)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    // The pattern begins in the window's corner.
    for (uint32_t row = 0; row < 32; ++row)
      commands.Render(D3DRENDERSTATE_STIPPLEPATTERN00 + row, 0x80000003 ^ 0x11 << row / 4);
    for (const Step& step : Steps()) {
      const bool isInSpace = step.flags & kIsInSpace, isTextured = step.flags & kIsTextured;
      for (const auto& [state, value] : step.states) commands.Render(state, value);
      if (step.flags & kIsCut)
        commands.Scissor(kCut.left, kCut.top, kCut.right - kCut.left, kCut.bottom - kCut.top);
      else commands.Scissor(0, 0, kWide, kHigh);
      // The cut step alone is drawn through the stipple pattern. Its rows change every four lines,
      // from 0x80000012 in rows 0 to 3 to 0x80000021 in rows 4 to 7, so a pattern that begins
      // elsewhere gives another picture.
      commands.Render(D3DRENDERSTATE_STIPPLEENABLE, (step.flags & kIsCut) != 0);
      commands.Sampler(0, kSamplerTexture, isTextured ? kTexture : 0)
          .Stage(0, D3DTSS_COLORARG1, isTextured ? D3DTA_TEXTURE : D3DTA_DIFFUSE);
      std::vector<Corner> corners;
      for (const Corner& corner : step.corners) corners.push_back(isInSpace ? InSpace(corner) : corner);
      const host::GlPrimitive kind = step.kind == D3DPT_TRIANGLELIST ? host::kGlTriangles
                                     : step.kind == D3DPT_LINELIST   ? host::kGlLines
                                                                     : host::kGlPoints;
      // The negation binds first and the product comes before the or: placed corners add the
      // on-screen flag, corners in space add 0.
      commands.Vertices(kind, host::GlInputOf(kParts | !isInSpace * host::kGlOnScreen), corners.data(), corners.size());
    }
    return Send(commands);
  }
};

// Who asks for memory that isn't there hears it at once.
void DesktopSizes::ExpectRefused(const host::SurfaceWish& wish) {
  // Asks once more, because callers have merely a missing surface and not the reason for it. A
  // refusal passes just on a desktop that is listed as having no room.
  HRESULT why = DD_OK;
  EXPECT_FALSE(directDraw->Create(wish, &why));
  EXPECT_EQ(why, DDERR_OUTOFVIDEOMEMORY);
  EXPECT_FALSE(desk.hasRoom);
}

// The first one, on the smallest desktop, is what the others are to look like.
void DesktopSizes::ExpectPicture(const char* program, const std::vector<uint32_t>& picture, const char* place) {
  // A program's first picture at this depth finds an empty entry and becomes the reference.
  std::vector<uint32_t>& expected = pictures[{program, desk.bits}];
  if (expected.empty()) {
    expected = picture;
    // The reference would match itself whatever it shows. Therefore more than 500 of its 2047
    // neighbouring pairs must differ, which rules out an empty or plain picture.
    uint32_t changes = 0;
    for (uint32_t i = 1; i < picture.size(); ++i) changes += picture[i] != picture[i - 1];
    EXPECT_GT(changes, 500u);
  }
  EXPECT_EQ(Difference(picture, expected, desk.bits), "") << program << ", " << place;
}

// In buffers of the window's size, which are copied into it, and on the screen itself.
void DesktopSizes::PlayInWindow() {
  const Surface screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE});
  const Surface target = Target(kWide, kHigh, screen->Format()), depth = Depth(kWide, kHigh, DepthFormat());
  ASSERT_TRUE(screen && target && depth);
  {
    // The picture is drawn once, into the buffer, and copied from there to each place, so a
    // difference comes from the copying. The block ends this game before the next one draws on the
    // screen itself.
    Game game(*directDraw, *target, depth.get());
    EXPECT_EQ(game.Draw({{"", {0, 0}}}, {kWide, kHigh}), DD_OK);
    for (const Place& place : PlacesOn(size)) {
      const host::Window window(*Display().Surface(), At(place.at));
      EXPECT_EQ(screen->Blt(At(place.at), *target, {0, 0, kWide, kHigh}, {.window = &window, .presents = true}), DD_OK);
      ExpectPicture("a game in a window", TakeFromDesktop(place.at), place.name);
    }
  }
  // Drawing straight to the screen takes a depth buffer as large as the desktop. This is where a
  // small board may run out, and then the rest is skipped.
  const Surface all = Depth(size.cx, size.cy, DepthFormat());
  if (!all) return ExpectRefused({.format = DepthFormat(), .caps = DDSCAPS_ZBUFFER});
  Game game(*directDraw, *screen, all.get());
  EXPECT_EQ(game.Draw(PlacesOn(size), size), DD_OK);
  for (const Place& place : PlacesOn(size))
    ExpectPicture("a game on the desktop", TakeFromDesktop(place.at), place.name);
}

// Draws a frame into the back buffer and flips, twice, so that both buffers should hold the
// picture at all places. The screen with its back buffer, or the depth buffer, may be refused on a
// desktop without room.
void DesktopSizes::PlayOnWholeScreen() {
  const host::SurfaceWish wish = {.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 1};
  const Surface screen = directDraw->Create(wish);
  if (!screen) return ExpectRefused(wish);
  const Surface depth = Depth(size.cx, size.cy, DepthFormat());
  if (!depth) return ExpectRefused({.format = DepthFormat(), .caps = DDSCAPS_ZBUFFER});
  std::vector<Place> places = PlacesOn(size);
  Game game(*directDraw, screen->Back(), depth.get());
  for (uint32_t frame = 0; frame < 2; ++frame) {
    EXPECT_EQ(game.Draw(places, size), DD_OK);
    EXPECT_EQ(screen->Flip(), DD_OK);
    // The second frame draws the places from last to first, and the order mustn't show. After two
    // turns the list is as it was.
    std::reverse(places.begin(), places.end());
  }
  for (const Place& place : places)
    for (host::DrawSurface* buffer : {screen.get(), &screen->Back()})
      ExpectPicture("a game on the whole screen", Read(*buffer, place.at), place.name);
}

// Two programs draw in turn, each in another place every time.
void DesktopSizes::DrawByOpenGl() {
  // The programs start in the first two places, and PlacesOn gives at least three.
  const std::vector<Place> places = PlacesOn(size);
  GlPicture programs[] = {{*session, places[0].at}, {*session, places[1].at}};
  for (GlPicture& program : programs) {
    // One refusal ends the method, as the rounds below need both programs. No other status is
    // accepted, nor a refusal where there is room.
    const uint32_t status = program.Start(size);
    if (!status) continue;
    EXPECT_EQ(status, uint32_t{kClientResourceRefused});
    EXPECT_FALSE(desk.hasRoom);
    return;
  }
  // One round more than there are places, so the last puts the programs where they began, now with
  // other targets if the number of places is odd. With three places they stand at 0 and 1, 1 and
  // 2, 2 and 0, then 0 and 1 again; even rounds use the back buffer, odd ones the front.
  for (uint32_t i = 0; i <= places.size(); ++i) {
    const Place* const now[] = {&places[i % places.size()], &places[(i + 1) % places.size()]};
    const bool isOnScreen = i % 2;  // without a buffer behind it
    // Both windows are moved and drawn before either is presented or read, so a program that
    // spoils the other's picture is noticed.
    for (const uint32_t k : {0, 1}) {
      programs[k].window.Move(At(now[k]->at));
      EXPECT_EQ(programs[k].Draw(isOnScreen ? client::kFront : client::kBack), 0u);
    }
    for (const uint32_t k : {0, 1}) {
      if (!isOnScreen) {
        EXPECT_EQ(programs[k].Present(kWide, kHigh), 0u);
      }
      ExpectPicture("an OpenGL program", TakeFromDesktop(now[k]->at), now[k]->name);
    }
  }
}

}  // namespace

// The order of the desktops matters: the first supplies the 32-bit references. The one with 16
// bits is compared with its own first places.
TEST_F(DesktopSizes, GiveProgramsTheSamePictures) {
  for (const Desk& test : {Desk{.width = 640, .height = 480},
                           {.width = 2560, .height = 1600},
                           {.width = 2560, .height = 1600, .local = 32, .second = 0, .hasRoom = false},
                           {.width = 1024, .height = 768, .columns = 4},
                           {.width = 1280, .height = 1024, .columns = 4},
                           {.width = 1280, .height = 1024, .rows = 4, .bits = 16, .chipWord = 0x0401},
                           {.width = 2560, .height = 1600, .columns = 2}}) {
    SCOPED_TRACE(testing::Message() << test);
    ASSERT_NO_FATAL_FAILURE(Begin(test));
    PlayInWindow();
    PlayOnWholeScreen();
    if (desk.bits == 32) DrawByOpenGl();  // as its clients ask for their buffers
    End();
  }
}

// ---- Triangles over the whole desktop -------------------------------------------------------------------------------

namespace {

// Each pass adds its colour, and sees whether the one before has touched each pixel once and left its depth there.
class WholeDesktops : public DesktopSizes {
 protected:
  enum Way : uint32_t { kInSpace, kPlaced, kByOpenGl };
  // No channel carries into the next: 10 + 20, 20 + 10 and 30 + 08 make 0x303038.
  static constexpr uint32_t kFirst = 0x102030, kSecond = 0x201008, kSum = 0x303038;

  // Twice as wide and high as the desktop, so its long edge passes through the desktop's far
  // corner and the rest is covered. In space -1 to 3 is the same double width. The depth slopes
  // from 0.25 at the left top to 0.625 at the far corner, so the second pass has to find the right
  // value at each pixel.
  std::vector<Corner> Triangle(Way way, DWORD colour) const {
    const float right = 2 * size.cx, bottom = 2 * size.cy;
    if (way == kPlaced)
      return {{0, 0, 0.25f, 1, colour, 0, 0}, {right, 0, 0.75f, 1, colour, 0, 0}, {0, bottom, 0.5f, 1, colour, 0, 0}};
    return {{-1, 1, 0.25f, 1, colour, 0, 0}, {3, 1, 0.75f, 1, colour, 0, 0}, {-1, -3, 0.5f, 1, colour, 0, 0}};
  }
  template <typename Commands>
  static void SetPass(Commands& commands, uint32_t pass) {
    // Pass 0 writes depth and counts its touches in the stencil; pass 1 writes neither and draws
    // just where depth is equal and the count is 1. A pixel touched twice by pass 0 counts 2,
    // refuses pass 1 and keeps 0x204060; one never touched stays 0.
    commands.Render(D3DRS_ZENABLE, 1)
        .Render(D3DRS_ZWRITEENABLE, !pass)
        .Render(D3DRS_ZFUNC, pass ? D3DCMP_EQUAL : D3DCMP_LESSEQUAL)
        .Render(D3DRS_STENCILENABLE, 1)
        .Render(D3DRS_STENCILFUNC, pass ? D3DCMP_EQUAL : D3DCMP_ALWAYS)
        .Render(D3DRS_STENCILREF, 1)
        .Render(D3DRS_STENCILMASK, 255)
        .Render(D3DRS_STENCILWRITEMASK, 255)
        .Render(D3DRS_STENCILPASS, pass ? D3DSTENCILOP_KEEP : D3DSTENCILOP_INCR);
    commands.Render(D3DRS_ALPHABLENDENABLE, 1)
        .Render(D3DRS_SRCBLEND, D3DBLEND_ONE)
        .Render(D3DRS_DESTBLEND, D3DBLEND_ONE)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_LIGHTING, 0);
  }
  void DrawAsGame(Way way) {
    const Surface screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE}),
                  depth = Depth(size.cx, size.cy);
    ASSERT_TRUE(screen && depth);
    host::D3dContext context(*directDraw, *screen, depth.get());
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Scene(true).Viewport(0, 0, size.cx, size.cy);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{way == kPlaced ? kPlacedFormat : kSpaceFormat});
    commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Corner)});
    std::vector<Corner> corners = Triangle(way, kFirst), second = Triangle(way, kSecond);
    corners.insert(corners.end(), second.begin(), second.end());
    // Pass 0 runs twice with a clear of colour, depth and stencil before each. If the second clear
    // missed a pixel, its count would reach 2 and pass 1 would leave it out.
    for (const uint32_t pass : {0, 0, 1}) {
      if (!pass) commands.Clear(7, 0, 1, 0);
      SetPass(commands, pass);
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 3 * pass, 1});
    }
    EXPECT_EQ(context.Send(commands.Scene(false),
                           {.data = corners.data(), .bytes = uint32_t(corners.size() * sizeof(Corner)), .count = 6}),
              DD_OK);
    // A call that changes nothing leaves nothing behind that others would wait for.
    commands = host::D3dCommands().Scene(true).Render(D3DRS_SCISSORTESTENABLE, 1).Scissor({0, 0, 0, 0}).Clear(1, ~0u);
    EXPECT_EQ(context.Send(commands.Scene(false)), DD_OK);
    host::DrawSurface::Pixels pixels;
    // The screen has to be lockable even though the call before changed nothing.
    EXPECT_EQ(screen->Lock(pixels), DD_OK);
    EXPECT_EQ(screen->Unlock(), DD_OK);
    session->board.Run();
  }
  // Hides the method of the same name in DesktopSizes; here one program has the whole desktop as
  // its window and draws to the front buffer.
  void DrawByOpenGl() {
    client::Program program(*session, {0, 0, size.cx, size.cy});
    ASSERT_EQ(program.GlProgram::Open(size.cx, size.cy), 0u);
    host::GlCommands commands;
    constexpr D3DMATRIX kSame = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    commands.Drawables(client::kFront, client::kDepth)
        .Viewport(0, 0, size.cx, size.cy)
        .Scissor(0, 0, size.cx, size.cy)
        .Matrix(host::kGlModelView, kSame)
        .Matrix(host::kGlProjection, kSame)
        .Clear(7, 0, {0, 0, size.cx, size.cy});
    for (const uint32_t pass : {0, 1}) {
      SetPass(commands, pass);
      // The colour's bytes are red, green, blue.
      const uint32_t colour = pass ? kSecond : kFirst,
                     bytes = (colour & 0xFF00) | colour >> 16 | (colour & 255) << 16;
      commands.Vertices(host::kGlTriangles,
                        host::GlInputOf(host::kGlPlace4 | host::kGlColour | host::kGlCoordinates),
                        Triangle(kByOpenGl, bytes).data(), 3);
    }
    EXPECT_EQ(program.Send(commands), 0u);
    session->board.Run();
  }
};

}  // namespace

TEST_F(WholeDesktops, AreCoveredOnce) {
  // Programs and their runtime place the corners then.
  const std::map<std::string, uint32_t> hasNoVertexEngine = {{"3D.TessaryEnable", 0}},
                                        clearsFast = {{"3D.EnableZinit", 1}};
  // Two pixels in one direction keep the pictures small, 5120 x 2 being 10240 pixels, while the
  // other direction reaches or passes 4096.
  for (const Desk& test : {Desk{.width = 1024, .height = 2, .columns = 4},
                           {.width = 2560, .height = 2, .columns = 2},
                           {.width = 2560, .height = 2, .columns = 2, .options = hasNoVertexEngine},
                           {.width = 2560, .height = 2, .columns = 2, .options = clearsFast},
                           {.width = 2, .height = 2560, .rows = 2}}) {
    SCOPED_TRACE(testing::Message() << test);
    ASSERT_NO_FATAL_FAILURE(Begin(test));
    for (const Way way : {kInSpace, kPlaced, kByOpenGl}) {
      if (test.options == hasNoVertexEngine && way != kPlaced) continue;
      SCOPED_TRACE(way == kInSpace ? "from space" : way == kPlaced ? "placed" : "by OpenGL");
      if (way == kByOpenGl) DrawByOpenGl();
      else DrawAsGame(way);
      const std::vector<uint32_t> expected(size.cx * size.cy, kSum);
      // Taking the picture also blackens the desktop, so the next way can't pass on what this one
      // drew.
      EXPECT_EQ(Difference(TakeFromDesktop({0, 0}, size.cx, size.cy), expected, 32, size.cx), "");
    }
    End();
  }
}
