// Views, wide desktops, zooms, modes and full-screen programs follow each other at random. After each change every
// output shows what the last request says that was granted, with the pointer where it points; one that was refused
// changes nothing.
#include <random>

#include "driver/core/device_lock.h"
#include "driver/display/configs/config_manager.h"
#include "driver/draw2d/draw_users.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Both sizes, and their halves, are multiples of the 8 by 6 blocks that Paint draws, so quarters
// and enlarged parts begin and end between blocks. 48 by 36 has 6 by 6 blocks, and a quarter of it
// 3 by 3.
constexpr SIZEL kSizes[] = {{64, 48}, {48, 36}};

enum class Kind { View, EndView, ChooseWide, SetMode, Zoom, Unplug, Visit, Game, Point, Bars, Smaller, Ramps, Film };
struct Change {
  Kind kind;
  // What these mean depends on the kind: which is 0 or 1 and names a size, a followed desktop or a
  // choice; part runs from 0 to 4; any is a raw random number from which Make takes what else it
  // needs.
  uint32_t head = 0, which = 0, part = 0, any = 0;
};

std::vector<Change> AnyChanges(uint32_t seed, uint32_t count) {
  // Kinds that are listed twice come up twice as often.
  constexpr Kind kKinds[] = {Kind::View,    Kind::View, Kind::EndView, Kind::ChooseWide, Kind::SetMode, Kind::SetMode,
                             Kind::Zoom,    Kind::Zoom, Kind::Unplug,  Kind::Visit,      Kind::Game,    Kind::Point,
                             Kind::Point,   Kind::Bars, Kind::Smaller, Kind::Ramps, Kind::Film, Kind::Film};
  std::mt19937 random(seed);
  std::vector<Change> changes;
  // The values in the braces are drawn from left to right, as the language demands, so a seed
  // always stands for the same changes.
  while (changes.size() < count)
    changes.push_back({kKinds[random() % std::size(kKinds)], random() % 2, random() % 2, random() % 5, random()});
  return changes;
}

class Board {
 public:
  // Every other one draws its pointers, and every other two have wide desktops side by side.
  explicit Board(uint32_t number) : isStacked_(number & 2), session_(Profile(number)) {
    EXPECT_TRUE(session_.Load());
    // Both heads start with a desktop of 64 by 48 at 32 bits.
    for (uint32_t head : {0, 1}) SetMode(head, 0);
  }
  // Games, films and guests hold displays of the driver, so they have to go before it is unloaded.
  // Games and films may run on a guest and go first.
  ~Board() {
    for (auto& game : games_) game.reset();
    for (auto& film : films_) film.reset();
    for (auto& guest : guests_) guest.reset();
    session_.Unload();
    EXPECT_EQ(session_.LeftBehind(), "");
  }

  // FALSE when an output shows something else than it should.
  bool Make(const Change& change) {
    const auto& [kind, head, which, part, any] = change;
    // These two concern the first desktop, whichever head the random change names.
    const bool isOfFirst = kind == Kind::ChooseWide || kind == Kind::Bars;
    const uint32_t asked = isOfFirst ? 0 : head;
    const bool isDevices = kind == Kind::SetMode || kind == Kind::Unplug || isOfFirst;
    // A change that makes no sense now is skipped and counts as right. While a user is away, his
    // device's own changes are left out and others need a guest on the head; only the visit itself
    // can always end. Otherwise a head that is off can only get a mode.
    if (isAway_[asked] ? isDevices || (kind != Kind::Visit && !IsOn(asked)) : kind != Kind::SetMode && !IsOn(asked))
      return true;
    switch (kind) {
      case Kind::View: View(head, which, part, any % 2); break;
      case Kind::EndView: EndView(head); break;
      case Kind::ChooseWide: ChooseWide(which); break;
      case Kind::SetMode: SetMode(head, which, any % 3 ? 32 : 16); break;
      case Kind::Ramps: LoadRamps(head, any % 2); break;
      case Kind::Smaller: Smaller(head, which); break;
      case Kind::Zoom: Zoom(head, any % 3 ? 2 : 1, part % 4); break;
      case Kind::Unplug: Unplug(head); break;
      case Kind::Visit: Visit(head, which, part); break;
      case Kind::Game: Game(head); break;
      // The pointer is judged first and moved away again, so that it isn't in the pictures which
      // Check compares.
      case Kind::Point: return Point(head, any) && Check();
      case Kind::Bars: Bars(); break;
      case Kind::Film: Film(head); break;
    }
    return Check();
  }
  // One line for each change, and below them what was wrong on which output.
  std::string story;

 private:
  static host::BoardProfile Profile(uint32_t number) {
    host::BoardProfile profile = host::PlainProfile(2);
    profile.miniport.modes.clear();
    for (const SIZEL& size : kSizes) profile.miniport.modes.push_back({uint32_t(size.cx), uint32_t(size.cy), 60});
    // The two lowest bits of the number choose the set-up: 0 is side by side, 1 the same with a
    // drawn pointer, 2 stacked, and 3 stacked with a drawn pointer.
    profile.miniport.parameters[kParameterSideBySide] = !(number & 2);
    profile.miniport.parameters[kParameterDrawnPointer] = number & 1;
    return profile;
  }

  struct Desktop {
    SIZEL cell;
    // Choosing a wide desktop only sets becomesWide. The next mode set makes it real, and until
    // then the outputs must show the old arrangement.
    bool isWide = false, becomesWide = false;
    uint32_t zoom = 1, bits = 32;
    bool isInverted = false;
    SIZEL shown = cell;  // a smaller mode shows a part of it
  };
  struct View_ {
    // Heads are 0 and 1, so 2 means that there is no view.
    uint32_t head = 2, followed = 0;
    bool pans = false;
  };

  // While the user is away only a guest counts; his own device still exists but shows nothing. Of
  // and what builds on it may be called only when this is true.
  bool IsOn(uint32_t head) const { return isAway_[head] ? guests_[head] != nullptr : session_.heads[head].has_value(); }
  host::Display& Of(uint32_t head) { return guests_[head] ? *guests_[head] : *session_.heads[head]; }
  CPdev* PdevOn(uint32_t head) { return PdevOf(Of(head).Pdev()); }
  host::ControlPanel Panel(uint32_t head) { return {*session_.driver, Of(head)}; }

  static constexpr LONG kBlockX = 8, kBlockY = 6, kPointer = 4;
  host::Rgb ColourAt(uint32_t desktop, LONG x, LONG y) const {
    // A colour that no depth changes.
    const auto wide = [](uint32_t value, uint32_t bits) { return value << (8 - bits) | value >> (2 * bits - 8); };
    // The upper byte tells the desktop and the round, the middle one the row and the lowest the
    // column of the block. Column 2 gives 3, widened to 3 << 3 | 3 >> 2 = 24, which five bits hold
    // without loss. The bytes stay below 0xE0, so a block is never taken for the white pointer.
    return wide(1 + 12 * desktop + round_ % 11, 5) << 16 | wide(2 + y / kBlockY * 3, 6) << 8 |
           wide(1 + x / kBlockX, 5);
  }
  // Colours of the engine have red in the lowest byte, pictures and DirectDraw have it in the
  // upper one: 0x112233 becomes 0x332211.
  static uint32_t Exchanged(host::Rgb bgr) { return (bgr & 0xFF) << 16 | (bgr & 0xFF00) | (bgr >> 16 & 0xFF); }
  template <class Fill>
  void PaintBlocks(uint32_t head, Fill fill) {
    const SIZEL size = Of(head).Surface()->sizlBitmap;
    for (LONG y = 0; y < size.cy; y += kBlockY)
      for (LONG x = 0; x < size.cx; x += kBlockX) fill(RECTL{x, y, x + kBlockX, y + kBlockY}, ColourAt(head, x, y));
  }
  void Paint(uint32_t head) {
    // A running game owns the screen, so its back buffer is painted and flipped instead of the
    // desktop.
    if (games_[head]) {
      host::DrawSurface& back = games_[head]->screen->Back();
      PaintBlocks(head, [&](const RECTL& area, host::Rgb colour) {
        // DirectDraw fills with a value in the surface's own format, so at 16 bits the colour is
        // packed into 5, 6 and 5 bits: 0xFF0000 becomes 0xF800.
        const uint32_t rgb = Exchanged(colour);
        const bool isWide = desktops_[head].bits == 32;
        EXPECT_EQ(back.Fill(area, isWide ? rgb : (rgb >> 8 & 0xF800) | (rgb >> 5 & 0x7E0) | (rgb >> 3 & 0x1F)), DD_OK);
      });
      EXPECT_EQ(games_[head]->screen->Flip(), DD_OK);
      return;
    }
    // The film gets a new colour in each round as well, but the desktop around it is painted too.
    if (films_[head]) {
      EXPECT_EQ(films_[head]->film->Back().Fill({0, 0, 24, 18}, FilmColour()), DD_OK);
      EXPECT_EQ(films_[head]->film->Flip(), DD_OK);
    }
    host::Canvas canvas(*Of(head).Surface());
    PaintBlocks(head, [&](const RECTL& area, host::Rgb colour) {
      host::Brush brush(colour);
      canvas.Fill(area, brush);
    });
  }

  // The bars belong to the first desktop; they reach the second output only when that desktop is
  // wide.
  bool IsCovered(uint32_t output) const { return hasBars_ && (output == 0 || desktops_[0].isWide); }
  // A view appears on the output that isn't the followed desktop's own, whichever head asked for
  // it.
  bool ShowsView(uint32_t output) const { return view_.head < 2 && output == 1 - view_.followed; }
  // What an output shows: a part of a desktop.
  struct Part {
    uint32_t desktop;
    RECTL area;
  };
  std::optional<Part> PartOn(uint32_t output) {
    // The order is that of precedence: a view hides what else the output would show, then a wide
    // first desktop takes both outputs, and only then comes the output's own desktop.
    if (ShowsView(output) && IsOn(view_.followed)) return Part{view_.followed, viewArea_};
    const uint32_t desktop = IsOn(0) && desktops_[0].isWide ? 0 : output;
    if (!IsOn(desktop)) return {};
    const auto [width, height] = desktops_[desktop].shown;
    if (desktops_[desktop].zoom > 1) {
      // The pointer may have pushed the enlarged part, so the driver is asked where it begins.
      // Only its size is worked out here: 64 by 48 enlarged twice shows 32 by 24.
      const auto view = Panel(desktop).Ask(kAskView);
      const LONG left = view[0], top = view[1], zoom = desktops_[desktop].zoom;
      return Part{desktop, {left, top, left + width / zoom, top + height / zoom}};
    }
    // The number is 1 only for the second output of a wide desktop. With cells of 64 by 48 that
    // output shows 64 to 128 across when side by side, or 48 to 96 down when stacked.
    const LONG number = desktop == output ? 0 : 1, left = isStacked_ ? 0 : number * width,
               top = isStacked_ ? number * height : 0;
    return Part{desktop, {left, top, left + width, top + height}};
  }
  void Draw() {
    // Drawing is first pushed out of the driver, then run by the board, and then both pipes pass
    // two blanks; only after that may the outputs be looked at.
    for (uint32_t head : {0, 1})
      if (IsOn(head)) DrvSynchronizeSurface(Of(head).Surface(), nullptr, DSS_TIMER_EVENT);
    session_.board.Run();
    for (uint32_t blanks = 0; blanks < 2; ++blanks)
      for (uint32_t pipe : {0, 1}) session_.board.Blank(pipe);
  }
  static bool Holds(const RECTL& area, POINTL at) {
    // The right and bottom edges don't belong to the area, so two neighbouring parts never both
    // hold a point.
    return at.x >= area.left && at.x < area.right && at.y >= area.top && at.y < area.bottom;
  }
  static std::string Text(POINTL at) { return std::to_string(at.x) + ", " + std::to_string(at.y); }

  void Follow(uint32_t head) {
    // Only a panning view moves by itself. Its new place is read from the parameters of the head
    // that shows it.
    if (view_.head < 2 && view_.followed == head && view_.pans)
      viewArea_ = PdevOn(view_.head)->displayHead->parameters.partnerView.view;
  }
  // It stands on the pixel at which it points, if that is shown.
  static std::string PointerFault(const host::Picture& picture, const std::optional<Part>& part, uint32_t head,
                                  POINTL at) {
    bool isFound = false;
    // Starts beyond every picture here, so the minimum below becomes the upper left corner of what
    // is white.
    POINTL found = {1000, 1000};
    for (LONG y = 0; y < LONG(picture.height); ++y) {
      for (LONG x = 0; x < LONG(picture.width); ++x) {
        if ((host::NarrowColour(picture.At(x, y)) & 0xE0E0E0) != 0xE0E0E0) continue;
        isFound = true;
        found = {std::min(found.x, x), std::min(found.y, y)};
      }
    }
    const POINTL end = {at.x + kPointer - 1, at.y + kPointer - 1};
    // The pointer is demanded only where all of its 4 by 4 pixels are in the part. Where it is cut
    // by an edge it may be seen or not; elsewhere it must be missing.
    if (!part || part->desktop != head || !(Holds(part->area, at) && Holds(part->area, end))) {
      const bool isPartly = part && part->desktop == head && end.x >= part->area.left && at.x < part->area.right &&
                            end.y >= part->area.top && at.y < part->area.bottom;
      return isFound && !isPartly ? "has a pointer at " + Text(found) : "";
    }
    if (!isFound) return "has no pointer";
    // An enlarged part has fewer pixels than the picture: 64 columns that show 32 give a scale of
    // 2.
    const double scaleX = double(picture.width) / (part->area.right - part->area.left),
                 scaleY = double(picture.height) / (part->area.bottom - part->area.top);
    const double x = (at.x - part->area.left) * scaleX, y = (at.y - part->area.top) * scaleY;
    // One pixel of the output and one of the desktop are allowed. At a scale of 2, a pointer at 20
    // in a part that begins at 16 is due at 8 and accepted from 5 to 11.
    if (std::abs(found.x - x) <= 1 + scaleX && std::abs(found.y - y) <= 1 + scaleY) return "";
    return "has the pointer at " + Text(found) + " and not at " + Text({LONG(x), LONG(y)});
  }
  // The pointer pushes what is enlarged or viewed.
  bool Point(uint32_t head, uint32_t any) {
    SURFOBJ* desktop = Of(head).Surface();
    const SIZEL size = desktops_[head].shown;
    const uint32_t columns = desktops_[head].isWide && !isStacked_ ? 2 : 1,
                   rows = desktops_[head].isWide && isStacked_ ? 2 : 1;
    // The place stays at least 8 pixels before the far edges, so the pointer of 4 pixels never
    // hangs over the desktop. At a width of 64, x runs from 0 to 55.
    const POINTL at = {LONG(any % (size.cx * columns - 8)), LONG(any / 256 % (size.cy * rows - 8))};
    // The shape is set anew when the head has none, while the first desktop is wide, and now and
    // then by chance; otherwise the pointer is only moved.
    if (!hasPointer_[head] || desktops_[0].isWide || any & 1 << 20) {
      host::Bitmap white(kPointer, 2 * kPointer, BMF_1BPP);
      // A mask of one bit has two halves. The upper, zero here, clears the screen below, and the
      // lower, with its first four bits set, turns those pixels white.
      for (LONG y = 0; y < 2 * kPointer; ++y) white.Bytes()[y * white->lDelta] = y < kPointer ? 0 : 0xF0;
      RECTL all = {0, 0, kPointer, kPointer};
      hasPointer_[head] = DrvSetPointerShape(desktop, white.Object(), nullptr, nullptr, 0, 0, at.x, at.y, &all, 0) ==
                          SPS_ACCEPT_NOEXCLUDE;
    } else {
      DrvMovePointer(desktop, at.x, at.y, nullptr);
    }
    Tell("pointer to " + Text(at) + " on " + std::to_string(head), hasPointer_[head]);
    // Moving the pointer may have moved a panning view, so the area is read again before the
    // outputs are judged.
    Follow(head);
    Draw();
    bool isRight = true;
    for (uint32_t output : {0, 1}) {
      const std::optional<Part> part = PartOn(output);
      std::string wrong;
      const bool isPushed =
          part && part->desktop == head && (ShowsView(output) ? view_.pans : desktops_[head].zoom > 1);
      // Whatever the pointer pushes must have been pushed far enough to contain it.
      if (isPushed && !Holds(part->area, at)) wrong = "isn't where the pointer is";
      // The engine draws it below films.
      const bool isSeen = hasPointer_[head] && !films_[head] && !IsCovered(output) && !desktops_[0].isInverted &&
                          !desktops_[1].isInverted;
      // The picture is searched for white only where that tells something: not below bars, with a
      // film on, or while a ramp is inverted, which would change white as well.
      if (wrong.empty() && isSeen) wrong = PointerFault(session_.board.Look(output), part, head, at);
      if (wrong.empty()) continue;
      story += "\n   output " + std::to_string(output) + " " + wrong;
      isRight = false;
    }
    // A place of -1 hides the pointer, so it can't cover blocks that Check looks at next.
    DrvMovePointer(desktop, -1, -1, nullptr);
    return isRight;
  }

  bool Check() {
    // A new round gives new colours, so an output that still shows an older picture is found out.
    ++round_;
    for (uint32_t head : {0, 1})
      if (IsOn(head)) Paint(head);
    Draw();
    bool isRight = true;
    for (uint32_t output : {0, 1}) {
      if (IsCovered(output)) continue;
      const host::Picture picture = session_.board.Look(output);
      const std::optional<Part> part = PartOn(output);
      // An output without a part to show may still have a mode, but then the middle of its picture
      // must be black.
      if (!part && picture.width && picture.At(picture.width / 2, picture.height / 2)) {
        story += "\n   output " + std::to_string(output) + " isn't dark";
        isRight = false;
      }
      if (!part) continue;
      const RECTL& area = part->area;
      uint32_t wrong = 0;
      for (LONG y = kBlockY / 2; y < area.bottom; y += kBlockY) {
        for (LONG x = kBlockX / 2; x < area.right; x += kBlockX) {
          // The samples are the middles of the desktop's blocks. Those outside the shown part are
          // skipped, and so are those on its outermost pixels.
          if (x <= area.left || y <= area.top || x + 1 == area.right || y + 1 == area.bottom) continue;
          // Maps the middle of a desktop pixel to the picture. For a part that begins at 32 and is
          // 32 wide, shown on 64 columns, x = 36 gives (2 * 4 + 1) * 64 / 32 / 2 = 9, within the
          // columns 8 and 9 of that pixel.
          const uint32_t atX = (2 * (x - area.left) + 1) * picture.width / (area.right - area.left) / 2,
                         atY = (2 * (y - area.top) + 1) * picture.height / (area.bottom - area.top) / 2;
          const uint32_t found = picture.width ? host::NarrowColour(picture.At(atX, atY)) : 0;
          const bool isFilm = films_[part->desktop] && Holds(kFilm, {x, y});
          uint32_t wanted = isFilm ? FilmColour() : Exchanged(ColourAt(part->desktop, x, y));
          // Ramps change the desktop but not the film above it, so the film's colour is expected
          // unchanged.
          if (!isFilm && desktops_[part->desktop].isInverted) wanted ^= 0xFFFFFF;
          // A view may have the ramps of either desktop.
          const bool isAsWanted =
              IsNear(found, wanted) || (!isFilm && ShowsView(output) && IsNear(found ^ 0xFFFFFF, wanted));
          // Only the first wrong sample of an output goes into the story; the others are counted
          // and passed over.
          if (isAsWanted || wrong++) continue;
          story += "\n   output " + std::to_string(output) + (picture.width ? " shows " : " is dark ") + Hex(found) +
                   " and not " + Hex(wanted) + ", pixel " + Text({x, y}) + " of " + std::to_string(part->desktop);
          isRight = false;
        }
      }
    }
    return isRight;
  }
  static bool IsNear(uint32_t a, uint32_t b) {
    for (uint32_t shift : {0, 8, 16})
      if (std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)) > 3) return false;
    return true;
  }
  static std::string Hex(uint32_t value) {
    char text[16];
    std::snprintf(text, sizeof text, "%06X", value);
    return text;
  }
  // The last test searches the story for the word that is added here when something wasn't
  // granted.
  void Tell(const std::string& what, bool done) { story += "\n  " + what + (done ? "" : ": refused"); }

  // ---- Changes
  struct Game_ {
    explicit Game_(host::Display& display)
        : draw(display), screen(draw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2})) {}
    // Has to be declared before the surface, which is created from it. The surface is null if it
    // was refused, and Game looks at that.
    host::DirectDraw draw;
    std::shared_ptr<host::DrawSurface> screen;
  };
  // As large as the film's 24 by 18 pixels, so nothing is scaled, and with its edges between
  // blocks: a sample lies wholly in the film or wholly beside it.
  static constexpr RECTL kFilm = {16, 12, 40, 30};
  struct Film_ {
    explicit Film_(host::Display& display)
        : draw(display),
          screen(draw.Create({.caps = DDSCAPS_PRIMARYSURFACE})),
          film(draw.Create({.width = 24,
                            .height = 18,
                            .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                            .caps = DDSCAPS_OVERLAY,
                            .backBuffers = 1})) {}
    host::DirectDraw draw;
    std::shared_ptr<host::DrawSurface> screen, film;
  };
  // Eleven colours that take turns. The largest step adds 0x50 to each channel, which never
  // carries into the next: 0x60 grows to 0xB0 at most.
  uint32_t FilmColour() const { return 0x602040 + round_ % 11 * 0x080808; }
  void Film(uint32_t head) {
    // A game has the whole screen, so films are neither started nor ended while one runs.
    if (games_[head]) return;
    const bool isOn = !films_[head];
    films_[head].reset();
    bool done = true;
    if (isOn) {
      films_[head] = std::make_unique<Film_>(Of(head));
      Film_& film = *films_[head];
      // The film counts as running only if both surfaces exist and the overlay was placed;
      // otherwise what was created goes again at once.
      done = film.screen && film.film && film.film->UpdateOverlay(*film.screen, kFilm, {0, 0, 24, 18}) == DD_OK;
      if (!done) films_[head].reset();
    }
    Tell((isOn ? "film on " : "no film on ") + std::to_string(head), done);
  }
  void Game(uint32_t head) {
    // The game takes the screen over, so the film goes first. Forgetting the pointer makes the
    // next Point set its shape anew.
    films_[head].reset();
    hasPointer_[head] = false;
    const bool isOn = !games_[head];
    games_[head].reset();
    if (isOn) games_[head] = std::make_unique<Game_>(Of(head));
    // Told before the failed game is dropped, because the answer is read from its surface.
    Tell((isOn ? "game on " : "no game on ") + std::to_string(head), !isOn || games_[head]->screen);
    if (isOn && !games_[head]->screen) games_[head].reset();
  }
  // Another program has the screen for a while, or nobody.
  void Visit(uint32_t head, uint32_t size, uint32_t part) {
    films_[head].reset();
    games_[head].reset();
    host::Display& display = *session_.heads[head];
    // Kept from before the switch, since the last line has to know whether the size or the depth
    // on this head has changed.
    const Desktop before = desktops_[head];
    if (isAway_[head]) {
      if (guests_[head]) Gone(head);
      // The guest's display must be gone before the owner gets the head back.
      guests_[head].reset();
      isAway_[head] = false;
      desktops_[head] = away_[head];
      const bool done = display.AssertMode(true);
      EXPECT_TRUE(done);
      Tell(std::to_string(head) + " is back", done);
    } else {
      bool done = display.AssertMode(false);
      Gone(head);
      isAway_[head] = true;
      // What the owner finds on his return: his desktop in full size and not enlarged, with the
      // depth and the ramps he had.
      away_[head] = desktops_[head];
      away_[head].zoom = 1;
      away_[head].shown = away_[head].cell;
      // Parts 0 to 2 bring a guest, 3 and 4 only a pause. There is no guest while the first
      // desktop is wide or about to be.
      if (part < 3 && !desktops_[head].isWide && !desktops_[head].becomesWide) {
        auto guest = std::make_unique<host::Display>(*session_.driver, session_.miniport.Device(head));
        done = done && guest->Enable(host::Mode(kSizes[size].cx, kSizes[size].cy, 32));
        guests_[head] = std::move(guest);
        desktops_[head] = {kSizes[size]};
      }
      EXPECT_TRUE(done);
      Tell((IsOn(head) ? "visit of size " + std::to_string(size) : "pause") + " on " + std::to_string(head), done);
      if (!IsOn(head)) return;
    }
    HasNewMode(head, desktops_[head].shown.cx != before.shown.cx || desktops_[head].bits != before.bits);
  }
  void View(uint32_t head, uint32_t followed, uint32_t part, bool pans) {
    if (hasBars_) return;
    const SIZEL cell = desktops_[followed].shown;
    // Parts 0 to 3 are the quarters, row by row, and 4 is the whole desktop. Part 3 of 64 by 48 is
    // 32, 24 to 64, 48.
    const LONG left = part % 2 * cell.cx / 2, top = part / 2 * cell.cy / 2;
    const RECTL whole = {0, 0, cell.cx, cell.cy}, quarter = {left, top, left + cell.cx / 2, top + cell.cy / 2};
    View(head, followed, part < 4 ? quarter : whole, pans);
  }
  void View(uint32_t head, uint32_t followed, const RECTL& area, bool pans) {
    PartnerViewParameters asked = {};
    asked.view = area;
    asked.bounds = {0, 0, 1000, 1000};
    asked.panMode = pans ? 2 : 1;
    asked.followedHead = followed;
    bool done;
    {
      CPdev* pdev = PdevOn(head);
      const CDevLockGuard lock(pdev);
      // The parameters have to be accepted first; only then is the view switched on. If either is
      // refused, view_ stays and the old picture is expected.
      done = DisplayApplyOrKeep(pdev->displayConfigs, pdev->displayHead, kConfigPartnerView, &asked) &&
             DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, TRUE, kConfigPartnerView);
    }
    OverlaysFollowViews(PdevOn(head));  // as after each request of a utility
    if (done) {
      view_ = {head, followed, pans};
      viewArea_ = area;
    }
    Tell("head " + std::to_string(head) + " views " + Text({area.left, area.top}) + " to " +
             Text({area.right, area.bottom}) + " of " + std::to_string(followed) + (pans ? ", panning" : ""),
         done);
  }
  void EndView(uint32_t head) {
    CPdev* pdev = PdevOn(head);
    const CDevLockGuard lock(pdev);
    const bool done = DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, FALSE, kConfigPartnerView);
    // Ending a view on a head that has none may be granted too, but it mustn't make the test
    // forget the other head's view.
    if (done && view_.head == head) view_ = {};
    Tell("head " + std::to_string(head) + " ends its view", done);
  }
  void ChooseWide(bool isOn) {
    const bool done = Panel(0).SwitchFeature(kFeatureWide, isOn).isDone;
    if (done) desktops_[0].becomesWide = isOn;
    Tell(isOn ? "wide" : "not wide", done);
  }
  void Bars() {
    // Bars aren't switched on over a view, just as View isn't asked for while there are bars;
    // switching them off is always tried.
    if (view_.head < 2 && !hasBars_) return;
    const bool done = Panel(0).SwitchFeature(kFeatureColourBars, !hasBars_).isDone;
    if (done) hasBars_ = !hasBars_;
    Tell(hasBars_ ? "bars" : "no bars", done);
  }
  // The second desktop gets its output back when it changes its size.
  void HasNewMode(uint32_t head, bool isOther) {
    Gone(head);
    HasNewView(head, isOther);
  }
  void HasNewView(uint32_t head, bool isOther) {
    if (head == 1 && view_.followed == 0 && isOther && !(IsOn(0) && desktops_[0].isWide)) view_ = {};
    const SIZEL cell = desktops_[head].shown;
    // A view of a desktop whose size has changed would show the wrong area, so it is asked for
    // again with the whole new desktop.
    if (isOther && view_.head < 2 && view_.followed == head && IsOn(view_.head))
      View(view_.head, head, {0, 0, cell.cx, cell.cy}, view_.pans);
  }
  // A view of the first desktop comes back with that.
  void Gone(uint32_t head) {
    desktops_[head].zoom = 1;
    hasPointer_[head] = false;
    if (head == 0) hasBars_ = false;
    // A view of the first desktop stays noted while that desktop is off; PartOn leaves it out
    // until the desktop is on again.
    if (view_.head == head || (head == 1 && view_.followed == 1)) view_ = {};
  }
  void LoadRamps(uint32_t head, bool isInverted) {
    GammaRamp256 ramp;
    // Straight or falling over the full range: entry 0 is 0 or 65535, and entry 255 the other one.
    for (uint32_t i = 0; i < 256; ++i) ramp.red[i] = ramp.green[i] = ramp.blue[i] = 257 * (isInverted ? 255 - i : i);
    const bool done = DrvIcmSetDeviceGammaRamp(Of(head).Pdev(), 1, &ramp);
    if (done) desktops_[head].isInverted = isInverted;
    Tell((isInverted ? "inverted " : "plain ") + std::to_string(head), done);
  }
  // The desktop stays, and its output shows a part.
  void Smaller(uint32_t head, uint32_t size) {
    Desktop& desktop = desktops_[head];
    const SIZEL shown = kSizes[size];
    // Comparing widths is enough, since the narrower of the two sizes is also the lower one.
    if (desktop.isWide || desktop.becomesWide || hasBars_ || shown.cx > desktop.cell.cx) return;
    const bool isOther = shown.cx != desktop.shown.cx;
    const bool done = Panel(head).Ask(kSetMode, {0, 0, uint32_t(shown.cx), uint32_t(shown.cy), desktop.bits, 0, 0})[0];
    if (done) desktop.shown = shown;
    Tell("part of size " + std::to_string(size) + " on " + std::to_string(head), done);
    if (!done) return;
    const View_ before = view_;
    Gone(head);
    // Gone forgets a view of the second desktop, but here that desktop stays on, so a view held by
    // the other head is put back.
    if (before.head < 2 && before.followed == head && before.head != head) view_ = before;
    HasNewView(head, isOther);
  }
  void SetMode(uint32_t head, uint32_t size, uint32_t bits = 32) {
    Desktop& desktop = desktops_[head];
    // Has to be worked out before the next line overwrites the old size and depth.
    const bool isOther = kSizes[size].cx != desktop.shown.cx || bits != desktop.bits;
    // A new mode begins without zoom and with plain ramps, and here the choice of a wide desktop
    // takes effect.
    desktop = {kSizes[size], desktop.becomesWide, desktop.becomesWide, 1, bits};
    Leave(head);
    // A wide desktop of 64 by 48 cells is asked for as 128 by 48 side by side, or as 64 by 96
    // stacked.
    const SIZEL whole = {desktop.cell.cx * (desktop.isWide && !isStacked_ ? 2 : 1),
                         desktop.cell.cy * (desktop.isWide && isStacked_ ? 2 : 1)};
    const bool done = session_.EnableHead(head, host::Mode(whole.cx, whole.cy, bits)) &&
                      session_.heads[head]->EnableSurface() && session_.heads[head]->EnableDirectDraw();
    EXPECT_TRUE(done);
    Tell("mode " + std::to_string(size) + " of " + std::to_string(bits) + " bits on " + std::to_string(head), done);
    HasNewMode(head, isOther);
  }
  void Leave(uint32_t head) {
    // Films and games run on the head's device, so they end before it is disabled.
    films_[head].reset();
    games_[head].reset();
    session_.DisableHead(head);
    if (!session_.heads[1 - head]) desktops_[1 - head].shown = {};  // the driver has forgotten it, too
  }
  void Unplug(uint32_t head) {
    Leave(head);
    Gone(head);
    Tell("monitor " + std::to_string(head) + " goes", true);
  }
  void Zoom(uint32_t head, uint32_t factor, uint32_t quarter) {
    host::ControlPanel panel = Panel(head);
    const bool done = panel.Zoom(factor);
    const SIZEL cell = desktops_[head].shown;
    if (done) desktops_[head].zoom = factor;
    // The quarter is set only after the enlargement was granted. Where the view really ended up
    // isn't noted, because PartOn asks the driver.
    if (done && factor == 2) panel.MoveView({LONG(quarter % 2 * cell.cx / 2), LONG(quarter / 2 * cell.cy / 2)});
    Follow(head);  // as if the pointer had moved
    Tell("zoom " + std::to_string(factor) + " to " + std::to_string(quarter) + " on " + std::to_string(head), done);
  }

  const bool isStacked_;
  // Declared before the games, films and guests, which depend on it; members are destroyed in the
  // reverse order.
  Session session_;
  Desktop desktops_[2] = {{kSizes[0]}, {kSizes[0]}};
  View_ view_;
  RECTL viewArea_ = {};
  std::unique_ptr<Game_> games_[2];
  std::unique_ptr<Film_> films_[2];
  std::unique_ptr<host::Display> guests_[2];
  bool isAway_[2] = {};
  Desktop away_[2] = {};
  bool hasPointer_[2] = {}, hasBars_ = false;
  uint32_t round_ = 0;
};

}  // namespace

// How it came to the first wrong picture; empty when there was none.
std::string Play(const std::vector<Change>& changes, uint32_t number) {
  // Each run gets a fresh board, so the same changes and number can be played again and again from
  // the same start.
  Board board(number);
  for (const Change& change : changes)
    if (!board.Make(change)) return board.story;
  return "";
}

// The same fault after fewer changes.
std::string Shorten(std::vector<Change> changes, uint32_t number, std::string story) {
  // Goes backwards and tries the list without each change once. If the run is then right, the
  // change is needed and stays; otherwise it is dropped, which leaves the numbers of the earlier
  // ones as they were.
  for (size_t i = changes.size(); i-- > 0;) {
    std::vector<Change> fewer = changes;
    fewer.erase(fewer.begin() + i);
    const std::string shorter = Play(fewer, number);
    if (shorter.empty()) continue;
    changes.swap(fewer);
    story = shorter;
  }
  return story;
}

TEST(DisplayChanges, ShowWhatWasAskedForLast) {
  constexpr uint32_t kLength = 20;
  // By default 160 / 20 = 8 seeds. The seed is also the board's number, so eight in a row meet
  // each of the four set-ups twice.
  for (uint32_t seed = Given("SEED"), end = seed + Given("CALLS", 160) / kLength; seed < end; ++seed) {
    const std::vector<Change> changes = AnyChanges(seed, kLength);
    const std::string story = Play(changes, seed);
    // Only a failing seed is played again in shorter forms; the message then holds the story of
    // the shortest one found.
    if (!story.empty()) ADD_FAILURE() << "seed " << seed << ":" << Shorten(changes, seed, story);
  }
}

TEST(DisplayChanges, LeaveTheRestWhereDesktopsCoverOthers) {
  // As in the random changes, part 4 views the whole desktop and part 1 its upper right quarter.
  // For a mode, any = 1 means 32 bits, and for ramps it means inverted.
  constexpr Change kWide = {Kind::ChooseWide, 0, TRUE}, kPlain = {Kind::ChooseWide}, kFilm = {Kind::Film, 1},
                   kView = {Kind::View, 1, 1, 4}, kEndView = {Kind::EndView, 1}, kMode = {Kind::SetMode, 0, 0, 0, 1},
                   kOther = {Kind::View, 0, 0, 4}, kEndOther = {Kind::EndView, 0}, kInvert = {Kind::Ramps, 0, 0, 0, 1},
                   kRestore = {Kind::Ramps}, kUpper = {Kind::View, 0, 1, 1}, kSameMode = {Kind::Smaller, 1};
  Board board(0);
  // The first desktop becomes wide and covers both outputs while the second, with its film, lies
  // beneath. Views bring up one or the other, ramps change in between, and at the end the desktop
  // is plain again. Here a refusal is a failure as well, unlike in the random runs.
  for (const Change& change :
       {kFilm, kWide, kMode, kView, kInvert, kEndView, kView, kFilm, kFilm, kRestore, kEndView, kOther, kInvert,
        kEndOther, kRestore, kUpper, kSameMode, kEndOther, kPlain, kMode})
    ASSERT_TRUE(board.Make(change) && board.story.find("refused") == std::string::npos) << board.story;
}
