/*
 * Turns stb_truetype outlines from the DejaVu files into the fonts, glyph pictures and strings
 * that display drivers read. Font::For finds or makes a RealFont for a target surface, and
 * Glyphs::Of lets RealFonts of the same look share their pictures. A TextLine lays out a text with
 * such a font, and the services at the end cast a driver's pointers back to these types. One lock
 * guards the list of fonts and the shared pictures. A RealFont has to outlive its TextLines, which
 * point into its Glyphs.
 */
#include "host/engine/fonts.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>

#include "host/engine/clip.h"
#include "host/engine/colours.h"
#include "host/engine/engine.h"
#include "host/engine/inside.h"

#define STB_TRUETYPE_IMPLEMENTATION
#define STBTT_STATIC
#include <stb/stb_truetype.h>

namespace host {
namespace {

// Indexed by Face, so the order has to be that of the enumeration.
constexpr const char* kFiles[] = {"DejaVuSans", "DejaVuSans-Bold", "DejaVuSerif", "DejaVuSansMono"};

struct Outlines {
  explicit Outlines(Face face) {
    const std::string name = std::string("/usr/share/fonts/truetype/dejavu/") + kFiles[uint8_t(face)] + ".ttf";
    std::FILE* file = std::fopen(name.c_str(), "rb");
    if (!file) Stop(name.c_str(), "isn't installed");
    std::fseek(file, 0, SEEK_END);
    data.resize(std::ftell(file));
    std::rewind(file);
    const bool isRead = std::fread(data.data(), 1, data.size(), file) == data.size();
    std::fclose(file);
    if (!isRead || !stbtt_InitFont(&info, data.data(), 0)) Stop(name.c_str(), "isn't a font");
  }
  // Takes no lock itself: Glyphs::Of holds fontsLock when it gets here. What is loaded stays until
  // the program ends, so Glyphs may keep a reference to info.
  static const Outlines& Of(Face face) {
    static std::unique_ptr<Outlines> all[std::size(kFiles)];
    auto& outlines = all[uint8_t(face)];
    if (!outlines) outlines = std::make_unique<Outlines>(face);
    return *outlines;
  }

  // stbtt_InitFont keeps a pointer to these bytes, so they must not move or change while info is
  // in use.
  std::vector<uint8_t> data;
  stbtt_fontinfo info;
};

// Fonts come and go on several threads.
std::recursive_mutex fontsLock;
std::vector<Font*> fonts;

}  // namespace

// The pictures of a font's characters in one size. Drivers may look at them as long as a string is drawn.
class Glyphs {
 public:
  // The same for the same look, as long as somebody has them.
  static std::shared_ptr<Glyphs> Of(const FontLook& look) {
    static std::vector<std::weak_ptr<Glyphs>> all;
    std::lock_guard guard(fontsLock);
    std::erase_if(all, [](auto& each) { return each.expired(); });
    for (auto& each : all) {
      auto glyphs = each.lock();
      if (glyphs && glyphs->look == look) return glyphs;
    }
    auto glyphs = std::make_shared<Glyphs>(look);
    all.push_back(glyphs);
    return glyphs;
  }

  explicit Glyphs(const FontLook& look)
      : look(look), info_(Outlines::Of(look.face).info), scale_(stbtt_ScaleForPixelHeight(&info_, look.height)) {
    static ULONG lastUnique = 0;
    unique = ++lastUnique;
    int highest, lowest;
    stbtt_GetFontVMetrics(&info_, &highest, &lowest, nullptr);
    ascent = std::lround(highest * scale_);
  }

  uint32_t Count() const { return info_.numGlyphs; }
  // A character that the font lacks has index 0, the picture for missing ones, and so gets
  // firstHandle itself.
  HGLYPH Handle(char16_t character) const { return look.firstHandle + stbtt_FindGlyphIndex(&info_, character); }
  LONG Advance(HGLYPH handle) const {
    int advance;
    stbtt_GetGlyphHMetrics(&info_, handle - look.firstHandle, &advance, nullptr);
    return std::lround(advance * scale_);
  }

  // Draws a glyph when it is first asked for. Entries of a map don't move, so the pointer stays
  // good while others are added, for as long as the Glyphs lives.
  GLYPHDEF* Picture(HGLYPH handle) {
    std::lock_guard guard(fontsLock);
    Entry& entry = entries_[handle];
    if (!entry.bits) {
      entry.bits = Draw(handle - look.firstHandle);
      entry.definition.pgb = reinterpret_cast<GLYPHBITS*>(entry.bits.get());
    }
    return &entry.definition;
  }

  uint32_t LargestBytes() {
    std::lock_guard guard(fontsLock);
    // The maximum gathers in seen_ while largest_ stays 0; gathered in largest_, it would end the
    // loop at the first glyph with any bytes. Later calls find largest_ set and skip the loop.
    for (uint32_t i = 0; largest_ == 0 && i < Count(); ++i) seen_ = std::max(seen_, Bytes(Box(i)));
    return largest_ = seen_;
  }

  const FontLook look;
  ULONG unique;
  LONG ascent;

 private:
  struct Entry {
    GLYPHDEF definition;
    std::unique_ptr<uint8_t[]> bits;
  };

  RECTL Box(uint32_t glyph) const {
    int left, top, right, bottom;
    stbtt_GetGlyphBitmapBox(&info_, glyph, scale_, scale_, &left, &top, &right, &bottom);
    return {left, top, right, bottom};
  }
  // Rows end on whole bytes: 9 pixels take 5 bytes at four bits each, and 2 at one bit.
  uint32_t Pitch(const RECTL& box) const {
    const uint32_t width = box.right - box.left;
    return look.isSmooth ? (width + 1) / 2 : (width + 7) / 8;
  }
  uint32_t Bytes(const RECTL& box) const { return Pitch(box) * (box.bottom - box.top); }

  std::unique_ptr<uint8_t[]> Draw(uint32_t glyph) const {
    const RECTL box = Box(glyph);
    const LONG width = box.right - box.left, height = box.bottom - box.top;
    // Rounded up to a multiple of four: 5 bytes of rows make 8.
    const uint32_t readable = (Bytes(box) + 3) & ~3u;
    // Not a byte more than drivers may read.
    const size_t size = std::max(offsetof(GLYPHBITS, aj) + readable, sizeof(GLYPHBITS));
    std::unique_ptr<uint8_t[]> memory(new uint8_t[size]());
    auto* picture = reinterpret_cast<GLYPHBITS*>(memory.get());
    picture->ptlOrigin = {box.left, box.top};
    picture->sizlBitmap = {width, height};
    // A space has no pixels, but TextLine reads the origin and size of each character, so these
    // are filled in first.
    if (IsEmpty(box)) return memory;
    std::vector<uint8_t> coverage(width * height);
    stbtt_MakeGlyphBitmap(&info_, coverage.data(), width, height, width, scale_, scale_, glyph);
    uint8_t* row = memory.get() + offsetof(GLYPHBITS, aj);
    for (LONG y = 0; y < height; ++y, row += Pitch(box)) {
      for (LONG x = 0; x < width; ++x) {
        const uint32_t covered = coverage[y * width + x];
        // Rounds to the nearest of 16 steps: 8 gives 0, 9 gives 1 and 255 gives 15. The left pixel
        // of a pair has the upper four bits.
        if (look.isSmooth) row[x / 2] |= (covered + 8) / 17 << (x & 1 ? 0 : 4);
        else if (covered >= kHalf) row[x / 8] |= 0x80 >> x % 8;
      }
    }
    return memory;
  }

  // Stems of less than a pixel between two of them have to show.
  static constexpr uint32_t kHalf = 112;

  const stbtt_fontinfo& info_;
  const float scale_;
  std::map<HGLYPH, Entry> entries_;
  uint32_t largest_ = 0, seen_ = 0;
};

// ---- Fonts ----------------------------------------------------------------------------------------------------------

RealFont::RealFont(std::shared_ptr<Glyphs> shared) : FONTOBJ{}, glyphs(std::move(shared)) {
  iUniq = glyphs->unique;
  iFace = 1 + uint32_t(glyphs->look.face);
  iFile = iTTUniq = iFace;
  flFontType = FO_TYPE_TRUETYPE | (glyphs->look.isSmooth ? FO_GRAY16 : 0);
  sizLogResPpi = {96, 96};
  ulStyleSize = glyphs->look.height;
}

Font::Font(const FontLook& look) : look_(look) {
  std::lock_guard guard(fontsLock);
  fonts.push_back(this);
}

Font::~Font() {
  // Outlives the lock, so that the driver is called without it. By then real_ is empty, and Forget
  // can't end the same fonts again.
  std::vector<Ready> last;
  {
    std::lock_guard guard(fontsLock);
    std::erase(fonts, this);
    last.swap(real_);
  }
  for (Ready& ready : last) Destroy(ready);
}

void Font::Destroy(Ready& ready) {
  if (ready.driver && ready.driver->DrvDestroyFont) ready.driver->DrvDestroyFont(ready.font.get());
}

// Has to run while the driver can still be called. The lock is held meanwhile; being recursive, it
// lets the driver come back into this code on the same thread.
void Font::Forget(const Driver& driver) {
  std::lock_guard guard(fontsLock);
  for (Font* font : fonts) {
    std::erase_if(font->real_, [&](Ready& ready) {
      if (ready.driver != &driver) return false;
      Destroy(ready);
      return true;
    });
  }
}

RealFont& Font::For(const SURFOBJ& target) {
  std::lock_guard guard(fontsLock);
  const HDEV device = target.hdev;
  FontLook look = look_;
  // The look that is compared and stored below is this reduced one, so a font may have both a
  // smooth and a plain RealFont.
  look.isSmooth &= !PaletteOf(target).IsIndexed() && (!device || device->abilities & GCAPS_GRAY16);
  const Driver* driver = target.dhsurf ? device->driver : nullptr;
  const uint32_t serial = driver ? device->serial : 0;
  for (Ready& ready : real_) {
    // The serial tells devices of one driver apart, even if a new one lies at the address of one
    // that is gone.
    if (ready.driver == driver && ready.device == serial && ready.font->glyphs->look == look) return *ready.font;
  }
  // Each RealFont has its own allocation, so references handed out earlier stay good when real_
  // grows.
  return *real_.emplace_back(driver, serial, std::make_unique<RealFont>(Glyphs::Of(look))).font;
}

// ---- Strings --------------------------------------------------------------------------------------------------------

TextLine::TextLine(RealFont& font, std::u16string_view text, POINTL at, uint32_t longest)
    : STROBJ{}, longestRun(longest ? longest : ~0u) {
  Glyphs& all = *font.glyphs;
  const bool isFixed = all.look.face == Face::Fixed;
  cGlyphs = text.size();
  cells = {at.x, at.y, at.x, at.y + LONG(all.look.height)};
  rclBkGround = cells;
  for (char16_t character : text) {
    const HGLYPH handle = all.Handle(character);
    GLYPHDEF* definition = all.Picture(handle);
    const POINTL place = {cells.right, at.y + all.ascent};
    const LONG advance = all.Advance(handle);
    if (isFixed) ulCharInc = advance;
    // Where all are equally wide, the others' places aren't worked out.
    const bool isFirst = glyphs.size() % longestRun == 0;
    // With runs of 3, glyphs 0, 3 and 6 have a place even in a fixed font; within a run the driver
    // goes on by ulCharInc.
    glyphs.push_back({handle, definition, isFixed && !isFirst ? POINTL{} : place});
    cells.right += advance;
    const GLYPHBITS& picture = *definition->pgb;
    const LONG left = place.x + picture.ptlOrigin.x, top = place.y + picture.ptlOrigin.y;
    rclBkGround = {std::min(rclBkGround.left, left), std::min(rclBkGround.top, top),
                   std::max(rclBkGround.right, left + picture.sizlBitmap.cx),
                   std::max(rclBkGround.bottom, top + picture.sizlBitmap.cy)};
  }
  rclBkGround.right = std::max(rclBkGround.right, cells.right);
  // Set only after the loop, as the array may move while it grows. With runs pgp stays null, and
  // the driver has to ask STROBJ_bEnum.
  if (!longest) pgp = glyphs.data();
}

}  // namespace host

using namespace host;

extern "C" {

void DDICALL FONTOBJ_vGetInfo(FONTOBJ* pfo, ULONG cjSize, FONTINFO* pfi) {
  Glyphs& glyphs = *static_cast<RealFont*>(pfo)->glyphs;
  FONTINFO info = {sizeof(FONTINFO), 0, glyphs.Count(), 0, 0, 0, 0};
  (glyphs.look.isSmooth ? info.cjMaxGlyph4 : info.cjMaxGlyph1) = glyphs.LargestBytes();
  std::memcpy(pfi, &info, std::min<size_t>(cjSize, sizeof(info)));
}

// With a null phg it only counts. Otherwise phg needs room for as many handles as that count.
ULONG DDICALL FONTOBJ_cGetAllGlyphHandles(FONTOBJ* pfo, HGLYPH* phg) {
  const Glyphs& glyphs = *static_cast<RealFont*>(pfo)->glyphs;
  for (uint32_t i = 0; phg && i < glyphs.Count(); ++i) phg[i] = glyphs.look.firstHandle + i;
  return glyphs.Count();
}

void DDICALL STROBJ_vEnumStart(STROBJ* pstro) { static_cast<TextLine*>(pstro)->next = 0; }

// Answers whether glyphs are left behind this run: 7 in runs of 3 come as 3, 3 and 1, with TRUE,
// TRUE and FALSE. A further call gives a count of 0 and FALSE.
BOOL DDICALL STROBJ_bEnum(STROBJ* pstro, ULONG* pc, GLYPHPOS** ppgpos) {
  auto* line = static_cast<TextLine*>(pstro);
  const uint32_t left = line->glyphs.size() - line->next;
  *pc = std::min(left, line->longestRun);
  *ppgpos = line->glyphs.data() + line->next;
  line->next += *pc;
  return *pc < left;
}

}  // extern "C"
