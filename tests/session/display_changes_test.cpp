// Views, wide desktops, zooms and modes follow each other at random. After each change every output shows what the last
// request says that was granted, and one that was refused changes nothing.
#include <array>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/display/configs/config_manager.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

constexpr SIZEL kSizes[] = {{64, 48}, {48, 36}};

// What an output shows: colours near its four corners.
using Corners = std::array<host::Rgb, 4>;

enum class Kind { View, EndView, ChooseWide, SetMode, Zoom, Unplug };
struct Change {
  Kind kind;
  uint32_t head, which, part;
};

std::vector<Change> AnyChanges(uint32_t seed, uint32_t count) {
  constexpr Kind kKinds[] = {Kind::View,    Kind::View,    Kind::EndView, Kind::ChooseWide,
                             Kind::SetMode, Kind::SetMode, Kind::Zoom,    Kind::Unplug};
  std::mt19937 random(seed);
  std::vector<Change> changes;
  while (changes.size() < count)
    changes.push_back({kKinds[random() % std::size(kKinds)], random() % 2, random() % 2, random() % 5});
  return changes;
}

class Board {
 public:
  Board() : session_(Profile()) {
    EXPECT_TRUE(session_.Load());
    for (uint32_t head : {0, 1}) SetMode(head, 0);
  }
  ~Board() {
    session_.Unload();
    EXPECT_EQ(session_.LeftBehind(), "");
  }

  // FALSE when an output shows something else than it should.
  bool Make(const Change& change) {
    const auto& [kind, head, which, part] = change;
    const bool isOfFirst = kind == Kind::ChooseWide;
    if (kind != Kind::SetMode && !session_.heads[isOfFirst ? 0 : head]) return true;
    switch (kind) {
      case Kind::View: View(head, which, part); break;
      case Kind::EndView: EndView(head); break;
      case Kind::ChooseWide: ChooseWide(which); break;
      case Kind::SetMode: SetMode(head, which); break;
      case Kind::Zoom: Zoom(head, 1 + which, part % 4); break;
      case Kind::Unplug: Unplug(head); break;
    }
    return Check();
  }
  std::string story;

 private:
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile(2);
    profile.miniport.modes.clear();
    for (const SIZEL& size : kSizes) profile.miniport.modes.push_back({uint32_t(size.cx), uint32_t(size.cy), 60});
    profile.miniport.parameters[kParameterSideBySide] = 1;
    return profile;
  }

  struct Desktop {
    SIZEL cell;
    bool isWide = false, becomesWide = false;
    uint32_t zoomed = 4;  // the quarter that its output shows alone; 4: all
  };
  struct View_ {
    uint32_t head = 2, followed = 0, part = 4;
  };

  static host::Rgb ColourOf(uint32_t desktop, uint32_t column, uint32_t quarter, uint32_t round) {
    return (1 + desktop * 2 + column) * 0x300000 + (quarter + 1) * 0x3000 + round % 12 * 16 + 8;
  }
  void Paint(uint32_t head) {
    SURFOBJ& surface = *session_.heads[head]->Surface();
    const SIZEL cell = desktops_[head].cell;
    for (uint32_t column = 0; column < (desktops_[head].isWide ? 2u : 1u); ++column) {
      for (uint32_t quarter = 0; quarter < 4; ++quarter) {
        const LONG left = column * cell.cx + quarter % 2 * cell.cx / 2, top = quarter / 2 * cell.cy / 2;
        host::Brush brush(ColourOf(head, column, quarter, round_));
        host::Canvas(surface).Fill({left, top, left + cell.cx / 2, top + cell.cy / 2}, brush);
      }
    }
  }

  // All 0 where it is dark.
  Corners Expected(uint32_t output) const {
    Corners corners = {};
    const auto part = [&](uint32_t desktop, uint32_t column, uint32_t quarter) {
      for (uint32_t i = 0; i < 4; ++i) corners[i] = ColourOf(desktop, column, quarter < 4 ? quarter : i, round_);
    };
    if (view_.head < 2 && output == 1 - view_.followed && session_.heads[view_.followed])
      part(view_.followed, 0, view_.part);
    else if (session_.heads[0] && desktops_[0].isWide) part(0, output, 4);
    else if (session_.heads[output]) part(output, 0, desktops_[output].zoomed);
    return corners;
  }
  bool Check() {
    ++round_;
    for (uint32_t head : {0, 1})
      if (session_.heads[head]) Paint(head);
    for (auto& head : session_.heads)
      if (head) DrvSynchronizeSurface(head->Surface(), nullptr, DSS_TIMER_EVENT);
    session_.board.Run();
    for (uint32_t blanks = 0; blanks < 2; ++blanks)
      for (uint32_t pipe : {0, 1}) session_.board.Blank(pipe);
    bool isRight = true;
    for (uint32_t output : {0, 1}) {
      const host::Picture picture = session_.board.Look(output);
      const Corners expected = Expected(output);
      for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t x = picture.width * (1 + 2 * (i % 2)) / 4, y = picture.height * (1 + 2 * (i / 2)) / 4;
        const host::Rgb bgr = expected[i];
        const uint32_t wanted = (bgr & 0xFF) << 16 | (bgr & 0xFF00) | (bgr >> 16 & 0xFF);
        const uint32_t found = picture.width ? host::NarrowColour(picture.At(x, y)) : 0;
        if (found == wanted) continue;
        story += "\n   output " + std::to_string(output) + (picture.width ? " shows " : " is dark ") + Hex(found) +
                 " and not " + Hex(wanted) + " in corner " + std::to_string(i);
        isRight = false;
        break;
      }
    }
    return isRight;
  }
  static std::string Hex(uint32_t value) {
    char text[16];
    std::snprintf(text, sizeof text, "%06X", value);
    return text;
  }
  void Tell(const std::string& what, bool done) { story += "\n  " + what + (done ? "" : ": refused"); }

  // ---- Changes
  void View(uint32_t head, uint32_t followed, uint32_t part) {
    const SIZEL cell = desktops_[followed].cell;
    PartnerViewParameters asked = {};
    const LONG left = part % 2 * cell.cx / 2, top = part / 2 * cell.cy / 2;
    asked.view = part < 4 ? RECTL{left, top, left + cell.cx / 2, top + cell.cy / 2} : RECTL{0, 0, cell.cx, cell.cy};
    asked.bounds = {0, 0, 1000, 1000};
    asked.panMode = 1;
    asked.followedHead = followed;
    CPdev* pdev = session_.Pdev(head);
    const CDevLockGuard lock(pdev);
    const bool done = DisplayApplyOrKeep(pdev->displayConfigs, pdev->displayHead, kConfigPartnerView, &asked) &&
                      DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, TRUE, kConfigPartnerView);
    if (done) view_ = {head, followed, part};
    Tell("head " + std::to_string(head) + " views quarter " + std::to_string(part) + " of " + std::to_string(followed),
         done);
  }
  void EndView(uint32_t head) {
    CPdev* pdev = session_.Pdev(head);
    const CDevLockGuard lock(pdev);
    const bool done = DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, FALSE, kConfigPartnerView);
    if (done && view_.head == head) view_ = {};
    Tell("head " + std::to_string(head) + " ends its view", done);
  }
  void ChooseWide(bool isOn) {
    const bool done = session_.Panel().SwitchFeature(kFeatureWide, isOn).isDone;
    if (done) desktops_[0].becomesWide = isOn;
    Tell(isOn ? "wide" : "not wide", done);
  }
  void SetMode(uint32_t head, uint32_t size) {
    Desktop& desktop = desktops_[head];
    const bool isOther = kSizes[size].cx != desktop.cell.cx;
    desktop = {kSizes[size], desktop.becomesWide, desktop.becomesWide};
    Leave(head);
    const SIZEL whole = {desktop.cell.cx * (desktop.isWide ? 2 : 1), desktop.cell.cy};
    const bool done =
        session_.EnableHead(head, host::Mode(whole.cx, whole.cy, 32)) && session_.heads[head]->EnableSurface();
    EXPECT_TRUE(done);
    // The second desktop gets its output back when it changes its size.
    if (view_.head == head || (head == 1 && (view_.followed == 1 || (isOther && !desktops_[0].isWide)))) view_ = {};
    Tell("mode " + std::to_string(size) + " on " + std::to_string(head), done);
    if (isOther && view_.head < 2 && view_.followed == head) View(view_.head, head, view_.part);
  }
  void Leave(uint32_t head) {
    session_.DisableHead(head);
    if (!session_.heads[1 - head]) desktops_[1 - head].cell = {};  // the driver has forgotten it, too
  }
  void Unplug(uint32_t head) {
    Leave(head);
    // A view of the first desktop comes back with that.
    if (view_.head == head || (head == 1 && view_.followed == 1)) view_ = {};
    Tell("monitor " + std::to_string(head) + " goes", true);
  }
  void Zoom(uint32_t head, uint32_t factor, uint32_t quarter) {
    host::ControlPanel panel = session_.Panel(head);
    const bool done = panel.Zoom(factor);
    const SIZEL cell = desktops_[head].cell;
    if (done) desktops_[head].zoomed = factor == 2 ? quarter : 4;
    if (done && factor == 2) panel.MoveView({LONG(quarter % 2 * cell.cx / 2), LONG(quarter / 2 * cell.cy / 2)});
    Tell("zoom " + std::to_string(factor) + " to " + std::to_string(quarter) + " on " + std::to_string(head), done);
  }

  Session session_;
  Desktop desktops_[2] = {{kSizes[0]}, {kSizes[0]}};
  View_ view_;
  uint32_t round_ = 0;
};

}  // namespace

// How it came to the first wrong picture; empty when there was none.
std::string Play(const std::vector<Change>& changes) {
  Board board;
  for (const Change& change : changes)
    if (!board.Make(change)) return board.story;
  return "";
}

// The same fault after fewer changes.
std::string Shorten(std::vector<Change> changes, std::string story) {
  for (size_t i = changes.size(); i-- > 0;) {
    std::vector<Change> fewer = changes;
    fewer.erase(fewer.begin() + i);
    const std::string shorter = Play(fewer);
    if (shorter.empty()) continue;
    changes.swap(fewer);
    story = shorter;
  }
  return story;
}

TEST(DisplayChanges, ShowWhatWasAskedForLast) {
  constexpr uint32_t kLength = 20;
  for (uint32_t seed = Given("SEED"), end = seed + Given("CALLS", 200) / kLength; seed < end; ++seed) {
    const std::vector<Change> changes = AnyChanges(seed, kLength);
    const std::string story = Play(changes);
    if (!story.empty()) ADD_FAILURE() << "seed " << seed << ":" << Shorten(changes, story);
  }
}
