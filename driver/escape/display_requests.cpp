// Control panels ask for the features of a display, and switch them.
#include <iterator>

#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/head_queries.h"
#include "driver/display/mode_set.h"
#include "driver/escape/display_features.h"
#include "driver/escape/mirror_requests.h"
#include "driver/escape/utility_service.h"
#include "driver/escape/working_head.h"

namespace {

constexpr uint32_t kLayoutChange = 16, kTimingChange = 0x4080;

// Which of the features that share a type is chosen.
BOOL IsChosen(const Feature& feature, const CDisplayHead* head) {
  // Features can share a type and differ only in the variant. With a grid of 2 by 2 on the head,
  // the feature for 3 by 1 is not chosen, and QueryFeature leaves its answer empty. Types without
  // variants pass.
  switch (feature.type) {
    case kConfigWide: return head->parameters.wide.kind == feature.first;
    case kConfigGrid:
      return head->parameters.grid.columns == feature.first && head->parameters.grid.rows == feature.second;
    default: return TRUE;
  }
}

// The counterpart of IsChosen: it writes the variant into the parameters, so the feature for a
// grid of 4 by 1 sets 4 columns and 1 row. Parameters of other types are left as they were.
void Choose(const Feature& feature, ConfigParameters* parameters) {
  if (feature.type == kConfigWide) parameters->wide.kind = feature.first;
  if (feature.type == kConfigGrid) parameters->grid = {feature.first, feature.second};
}

void AnswerDesktop(UtilityReply* reply, SIZEL size, uint32_t bitsPerPixel, uint32_t refresh) {
  reply->words[2] = static_cast<uint32_t>(size.cx);
  reply->words[3] = static_cast<uint32_t>(size.cy);
  reply->words[4] = bitsPerPixel;
  reply->words[5] = refresh;
}

// What the caller has to do for the change to show: a mode set of the answered size, unless the flags are clear of it.
void AnswerChange(CPdev* pdev, CDisplayHead* head, uint32_t change, UtilityReply* reply) {
  // The device that belongs to the head is used where there is one, and the caller's otherwise.
  // Flags, borders and the commit below then all refer to the same device.
  if (CPdev* own = DisplayHeadPdev(head)) pdev = own;  // some features belong to another head
  uint32_t flags = 0;
  DisplayChangeFlags(pdev, head, &flags, &change);
  const ModeRecord& mode = head->layoutMode;
  reply->words[1] = flags;
  const SIZEL size = {static_cast<LONG>(DisplayWidthLessBorders(pdev, head, mode.width)),
                      static_cast<LONG>(DisplayHeightLessBorders(pdev, head, mode.height))};
  AnswerDesktop(reply, size, mode.bitsPerPixel, mode.refreshInUse);
  // A trial gets the same flags and size as a real change, but nothing is committed for it.
  if (!head->trial) DisplayConfigCommit(pdev, head, flags);
}

// Runs last, because it reads the finished reply: words[0] says whether something was done,
// words[1] holds the flags, and words[2] and words[3] the size. A handler that has to alter the
// flags must do it before this call.
void Finish(CPdev* pdev, CDisplayHead* head, const UtilityReply& reply) {
  pdev->headHasChanged = TRUE;
  // A trial neither saves options nor tells anyone, though the device is marked as changed in both
  // cases.
  if (head->trial) return;
  DisplayHeadSaveOptions(head, TRUE);
  CPdev* own = DisplayHeadPdev(head);
  if (reply.words[0] && reply.words[1])
    DisplayChangeTell(own ? own : pdev, reply.words[1], reply.words[2], reply.words[3]);
}

uint32_t QueryAvailability(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->words[0] = EscDisplayConfig(pdev, request.fields[0]);
  return kServed;
}

// ---- State ----------------------------------------------------------------------------------------------------------

uint32_t QueryFeature(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const Feature* feature = FindFeature(request.fields[0]);
  const CDisplayHead* head = feature ? FeatureHead(pdev, feature->number) : nullptr;
  // An unknown number, a feature without a head and a variant that isn't chosen are all served
  // without an answer, not failed.
  if (!head || !IsChosen(*feature, head)) return kServed;
  CDisplayConfigManager* manager = pdev->displayConfigs;
  auto isActive = [&](uint32_t type) { return uint32_t(DisplayConfigIsActive(manager, head, type)); };
  // This is the answer for features that are no more than a configuration type: whether the head
  // has it, and whether it is active. The cases below replace one or both where the state lies in
  // words of the head.
  uint32_t supported = DisplayHasConfig(manager, head, feature->type), enabled = isActive(feature->type);
  switch (feature->number) {
    case kFeatureDefaultModes: supported = head->defaultModesOn; break;
    case kFeatureSpanning:
    case kFeatureSpanning1:
    case kFeatureSpanning2:
      // The answer is the owner itself and not just yes or no, so it can be 2. If the head spans
      // in another way than this feature's, both words are 0.
      supported = enabled = head->spanningKind == feature->first ? head->spanningOwner : 0;
      break;
    case kFeatureOutputState:
    case kFeatureOutputState2:
    case kFeatureOutputState3: supported = 1; break;
    case kFeatureRotation: supported = enabled = isActive(kConfigDesktop) || isActive(kConfigWide); break;
    case kFeatureBorders:
      supported = head->mayHaveBorders;
      enabled = head->hasBorders;
      break;
    // Two features share the desktop type, and singleUse tells them apart: this one needs it clear
    // and the next one needs it set. SetSingleUse keeps the word in step with the switches.
    case kFeatureDesktop: supported = enabled = enabled && !head->singleUse; break;
    case kFeatureDesktop2:
      supported = enabled = !head->spanningKind && supported && head->spanningOwner == 2 && head->singleUse;
      break;
    case kFeatureGaps:
      supported = head->layoutValues[0] != 0;
      // The gaps count as enabled when a layout is in force and its hidden part isn't zero. A
      // layout with a value of zero changes nothing here.
      for (uint32_t layout : {kLayoutTwoColumns, kLayoutThreeColumns, kLayoutFourColumns, kLayoutSquare})
        if (HeadLayoutIs(pdev, head->headIndex, layout) && HeadViewOutputValue(head, layout)) enabled = 1;
      break;
    case kFeaturePreferredMode: supported = enabled = head->prefersOwnMode; break;
  }
  reply->words[0] = supported;
  reply->words[1] = enabled;
  return kServed;
}

// ---- Switches -------------------------------------------------------------------------------------------------------

// The desktop's size without the parts that the edges hide has changed; the configuration that spans the outputs takes
// it.
void AnswerGaps(CPdev* pdev, CDisplayHead* head, UtilityReply* reply) {
  constexpr uint32_t kSizeAndLayout = kDisplayResize | kDisplayLayoutChanged;
  AnswerDesktop(reply, SizeLessGaps(pdev, head), head->layoutMode.bitsPerPixel, 0);
  // The flags are added to those already in the reply. AnswerDesktop has just written the size
  // beside them, with 0 for the refresh rate.
  reply->words[1] |= kSizeAndLayout;
  CDisplayConfigManager* manager = pdev->displayConfigs;
  // A wide desktop goes before a grid. The grid is only a fallback and may be absent too, which is
  // why the type is checked again before its parameters are read and applied.
  const uint32_t type = DisplayHasConfig(manager, head, kConfigWide) ? kConfigWide : kConfigGrid;
  ConfigParameters parameters;
  if (DisplayHasConfig(manager, head, type) && DisplayHeadConfigParams(head, FALSE, type, &parameters))
    DisplayApplyConfig(manager, head, type, &parameters);
  if (!head->trial) DisplayConfigCommit(pdev, head, kSizeAndLayout);
}

// Features that are a word of the head.
BOOL SwitchWord(CPdev* pdev, CDisplayHead* head, const Feature& feature, uint32_t value, UtilityReply* reply) {
  switch (feature.number) {
    case kFeatureDefaultModes:
      head->defaultModesOn = value;
      // Outside of a trial the partner gets the same value, so the two heads agree. In a trial the
      // partner has to stay as it is.
      if (CDisplayHead* partner = DisplayPartnerHead(pdev->displayConfigs, head); partner && !head->trial)
        partner->defaultModesOn = value;
      break;
    case kFeaturePreferredMode: head->prefersOwnMode = value; break;
    case kFeatureSpanning:
    case kFeatureSpanning1:
    case kFeatureSpanning2:
      head->spanningKind = feature.first;
      // Values above 2 count as 2, so 7 is stored as 2, while 0, 1 and 2 are kept.
      head->spanningOwner = value > 2 ? 2 : value;
      head->changeFlags = kChangeSpanning;
      if (CDisplayHead* partner = DisplayPartnerHead(pdev->displayConfigs, head); partner && !head->trial) {
        partner->spanningKind = head->spanningKind;
        partner->spanningOwner = head->spanningOwner;
        // Finish saves the options of the head only, so those of the partner are saved here.
        DisplayHeadSaveOptions(partner, FALSE);
      }
      AnswerChange(pdev, head, kLayoutChange, reply);
      break;
    case kFeatureGaps:
      // With another layout, or the value already in place, the request is finished without an
      // answer: words[0] is not set, and no change is announced.
      if (!HeadLayoutIs(pdev, head->headIndex, kLayoutTwoColumns) || head->layoutValues[0] == value) return TRUE;
      head->layoutValues[0] = value;
      AnswerGaps(pdev, head, reply);
      break;
    default: return FALSE;
  }
  reply->words[0] = 1;
  return TRUE;
}

// Applies the parameters of the chosen variant first and switches the type afterwards. If either
// step fails, the parameters from before are put back and FALSE is returned, so the caller doesn't
// touch the words that follow the feature.
BOOL SwitchType(CPdev* pdev, CDisplayHead* head, const Feature& feature, BOOL enable, UtilityReply* reply) {
  CDisplayConfigManager* manager = pdev->displayConfigs;
  ConfigParameters before, parameters;
  if (!DisplayHeadConfigParams(head, FALSE, feature.type, &before)) return FALSE;
  parameters = before;
  Choose(feature, &parameters);
  uint32_t change = kLayoutChange;
  // Switching off needs no new parameters, so that way goes straight to the change of the type.
  BOOL done = !enable || DisplayApplyConfig(manager, head, feature.type, &parameters);
  // A type that was on has changed the head already, and the switch finds nothing more to change.
  if (done && enable) DisplayChangeFlags(pdev, head, &change, &kLayoutChange);
  MiniportShared* shared = pdev->shared;
  // The marker is up only while the type is being switched, and only if the change has the mode
  // change flag. It is taken down before the result is looked at, so a failure can't leave it set.
  shared->modeChangeMarker = (change & kDisplayModeChange) != 0;
  done = done && DisplaySetConfigType(manager, head, enable, feature.type);
  shared->modeChangeMarker = 0;
  if (done) {
    reply->words[0] = 1;
    AnswerChange(pdev, head, change, reply);
  } else {
    // The same function that read the parameters writes them back when its second argument is
    // TRUE.
    DisplayHeadConfigParams(head, TRUE, feature.type, &before);
  }
  return done;
}

// The words by which a head that is used alone differs from others follow some of the features.
void SetSingleUse(CDisplayHead* head, uint32_t number, BOOL enable) {
  switch (number) {
    case kFeatureDesktop:
    case kFeatureArrangement:
    case kFeatureWide:
    case kFeatureWide1:
    case kFeatureWide2:
    case kFeatureGrid3x1:
      if (!enable) {
        head->singleUse = 1;
        head->spanningOwner = 0;
      } else if (number == kFeatureDesktop) {
        head->singleUse = 0;
      }
      break;
    case kFeatureDesktop2:
      head->singleUse = 1;
      // QueryFeature recognises this variant by the owner being 2 and singleUse being set, so the
      // two words have to be written together.
      head->spanningOwner = enable ? 2 : 0;
      break;
  }
}

// The partner's changes have flags of their own beside the head's.
uint32_t FlagsOfPartner(uint32_t flags) {
  uint32_t result = flags & kDisplayLayoutChanged ? 0x4000 : 0;
  if (flags & kDisplayResize) return result | 0x10000;
  return result | (flags & kDisplaySetAgain ? 0x80 : 0);
}

uint32_t SwitchFeature(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t number, value, isTest; };
  const auto& asked = request.As<Fields>();
  const WorkingHead working(pdev, asked.isTest, FeatureHead(pdev, asked.number));
  const Feature* feature = FindFeature(asked.number);
  CDisplayHead* head = working.Get();
  // No head can mean two things: the working head was refused, which is a failure, or the feature
  // has no head here, which is served with an empty answer.
  if (!head) return working.WasRefused() ? uint32_t{kRequestFailed} : uint32_t{kServed};
  if (feature && !SwitchWord(pdev, head, *feature, asked.value, reply) && feature->type != kConfigNone) {
    if (SwitchType(pdev, head, *feature, asked.value != 0, reply))
      SetSingleUse(head, feature->number, asked.value != 0);
    // AnswerChange has already committed the change with the head's own flags. They are translated
    // only now, and before Finish, which passes words[1] on.
    if (feature->number == kFeaturePartnerDesktop) reply->words[1] = FlagsOfPartner(reply->words[1]);
  }
  Finish(pdev, head, *reply);
  return kServed;
}

// ---- Parameters -----------------------------------------------------------------------------------------------------

// What borders are taken away from.
SIZEL BorderedSize(CPdev* pdev, const CDisplayHead* head) {
  const COutputInformation information(pdev, 1);
  if (information && information->largestWidth)
    return {static_cast<LONG>(information->largestWidth), static_cast<LONG>(information->largestHeight)};
  return {static_cast<LONG>(head->currentMode.width), static_cast<LONG>(head->currentMode.height)};
}

// Bit n of the mask names a value, but n is not always its place. For the arrangement, the default
// modes and the partner views, values[n] takes what ReadParameters answers in words[n + 1], so an
// answer can be sent back as it came.
struct FeatureParameters {
  uint32_t number, isTest, mask;
  uint32_t values[17];
};
constexpr uint32_t kViewKinds[] = {2, 3, 4, 1};  // by quarter turns, the last one standing for none

// Answers only what the mask asks for. Bits set in words[0] tell the caller which of the words
// behind it are filled, and values that weren't asked for are not written.
uint32_t ReadParameters(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const uint32_t number = request.fields[0], mask = request.fields[1];
  CDisplayHead* head = FeatureHead(pdev, number);
  if (!head) return kServed;
  const auto& parameters = head->parameters;
  uint32_t* words = reply->words;
  // Several values go into consecutive words from the given place on. An empty list only marks the
  // bit as answered, which is of use when the data is copied separately.
  auto give = [&](uint32_t bit, uint32_t at, std::initializer_list<uint32_t> values) {
    if (!(mask >> bit & 1)) return;
    words[0] |= 1u << bit;
    for (uint32_t value : values) words[at++] = value;
  };
  switch (number) {
    case kFeatureArrangement:
      give(0, 2, {parameters.arrangement.isSecond ? 2u : 1u});
      give(1, 3, {parameters.arrangement.word});
      give(3, 4, {parameters.arrangement.reflection});
      give(2, 1, {11});
      break;
    case kFeatureDefaultModes: {
      const DefaultModesParameters& modes = parameters.defaultModes;
      const uint32_t values[] = {head->defaultModesOn, modes.aspect,     modes.isCut,
                                 modes.aspectMode,     modes.drawnFilms, modes.ignoresPace};
      // Here bit and place run together: bit 0 is answered in words[1] and bit 5 in words[6].
      for (uint32_t i = 0; i < std::size(values); ++i) give(i, 1 + i, {values[i]});
      break;
    }
    case kFeatureWide:
      give(1, 2, {parameters.wide.isSideBySide ? 2u : 8u});
      give(0, 1, {10});
      break;
    case kFeaturePartnerView:
    case kFeaturePartnerView2:
    case kFeaturePartnerView3: {
      const PartnerViewParameters& view = parameters.partnerView;
      const RECTL& area = view.view;
      give(0, 1, {uint32_t(area.left), uint32_t(area.top), uint32_t(area.right), uint32_t(area.bottom)});
      give(1, 5, {view.scalerOption});
      // Bit 2 has two meanings: for this feature it is the pan mode, and for the other two views
      // it is the list of modes.
      if (number == kFeaturePartnerView) {
        give(2, 6, {view.panMode});
        break;
      }
      constexpr uint32_t kListStart = 11, kMostModes = 64;
      struct Modes { UtilityMode list[kMostModes]; };
      const CArenaBlock<Modes> modes(pdev);
      // The list is fetched for bit 2, which returns it, and for bit 3, which may need its first
      // entry. If the arena has no block to give, the count is 0 and the rest is answered without
      // a list.
      const uint32_t count = modes && mask & 12 ? HeadModeListQuery(pdev, 1, kMostModes, modes->list) : 0;
      give(2, 0, {});
      // Each mode takes 16 bytes, or four words: mode 0 starts at words[11] and mode 63 at
      // words[263].
      for (uint32_t i = 0; i < count && mask & 4; ++i) MemCopyBytes(&words[kListStart + 4 * i], &modes->list[i], 16);
      // A view without a mode of its own, which a first word of 0 shows, is answered with the
      // first mode of the list. If the list is empty as well, the view's zeros are given.
      const uint32_t* timing = view.mode[0] || !count ? view.mode : &modes->list[0].width;
      give(3, number == kFeaturePartnerView2 ? kListStart : 6, {timing[0], timing[1], timing[2], timing[3]});
      if (number == kFeaturePartnerView3) break;
      give(4, 7, {1, 2, 4});
      // Rotation 0 wraps to a large number when 1 is taken away, fails the comparison and takes
      // the last entry, which is 1. Rotations 1, 2 and 3 give 2, 3 and 4.
      give(5, 6, {kViewKinds[view.rotation - 1 < 3 ? view.rotation - 1 : 3]});
      break;
    }
    case kFeatureOutputState: {
      const uint32_t selector = 4;
      // Zeroed beforehand because the result of the call isn't looked at.
      OutputFlagsReply flags = {};
      MiniportGetOutputFlags(&pdev->miniport, &selector, &flags);
      give(0, 1, {flags.words[3]});
      give(1, 2, {static_cast<uint32_t>(OutputCodeMap(1, HeadQueryState(pdev)))});
      break;
    }
    case kFeatureMonitorWords: {
      uint32_t answer[8] = {};
      MiniportRequest232204(&pdev->miniport, &pdev->headIndex, answer);
      give(0, 1, {answer[0]});
      give(1, 2, {answer[1]});
      give(2, 3, {0x80000});
      give(3, 4, {answer[3]});
      give(4, 5, {answer[4]});
      break;
    }
    case kFeatureRotation: {
      const uint32_t rotation = head->currentMode.rotation;
      // Turns are given as single bits, 1, 2, 4 and 8 for rotations 0 to 3, and 15 has all four of
      // them. Without the dual head status only the bit for no turn is offered.
      give(1, 1, {DualHeadStatusQuery(pdev) ? 15u : 1u});
      give(0, 2, {rotation ? 1u << (rotation & 3) : 1u});
      give(3, 3, {DisplayHasConfig(pdev->displayConfigs, head, kConfigWide) ? 3u : 0u});
      give(2, 4, {parameters.wide.rotation});
      break;
    }
    case kFeatureBorders: {
      constexpr uint8_t kFixed = 1u << 4;
      if (pdev->shared->headOptions & kFixed) break;
      const SIZEL size = BorderedSize(pdev, head);
      const uint32_t width = static_cast<uint32_t>(size.cx), height = static_cast<uint32_t>(size.cy);
      auto border = [&](uint32_t id) { return MiniportGetParam(pdev, id); };
      // The miniport keeps the right and the bottom border as distances from the far edges, and
      // the caller gets coordinates: with a width of 1920 and a right border of 20 the answer is
      // 1900. StoreBorders turns it round again.
      give(1, 5, {border(kParameterBorderLeft), border(kParameterBorderTop), width - border(kParameterBorderRight),
                  height - border(kParameterBorderBottom)});
      give(0, 1, {0, 0, width, height});
      give(2, 9, {border(kParameterHasNoBorders)});
      give(3, 10, {head->mayHaveBorders});
      break;
    }
    case kFeatureColourBars: give(0, 1, {parameters.colourBars.pattern}); break;
    case kFeatureGaps: {
      const ModeRecord& mode = head->layoutMode;
      const SIZEL cell = ModeCellSize(mode);
      give(0, 1,
           {static_cast<uint32_t>(cell.cx), static_cast<uint32_t>(cell.cy), mode.bitsPerPixel, mode.refreshInUse});
      struct { uint32_t bit, layout; } const values[] = {
          {1, kLayoutTwoColumns}, {2, kLayoutThreeColumns}, {3, kLayoutFourColumns}, {20, kLayoutSquare}};
      // The place follows the order in this table and not the bit: the four layouts start at
      // words[5], words[9], words[13] and words[17], the square one being last although its bit is
      // 20.
      for (uint32_t i = 0; i < std::size(values); ++i) {
        LayoutValueRange range = {};
        HeadLayoutValueGet(head, values[i].layout, &range);
        give(values[i].bit, 5 + 4 * i, {range.valid, range.value, range.maximum, range.step});
      }
      break;
    }
  }
  return kServed;
}

// Puts the values that the mask names into the parameters of the feature's type. The result names those that were
// taken.
uint32_t TakeValues(const FeatureParameters& asked, ConfigParameters* parameters, uint32_t* change) {
  uint32_t taken = 0;
  // A null target marks the value as taken without storing it, for values that are kept elsewhere
  // or handled beside this call.
  auto take = [&](uint32_t bit, uint32_t* to, uint32_t value) {
    if (!(asked.mask >> bit & 1)) return;
    taken |= 1u << bit;
    if (to) *to = value;
  };
  const uint32_t* values = asked.values;
  *change = kLayoutChange;
  switch (asked.number) {
    case kFeatureArrangement:
      take(0, &parameters->arrangement.isSecond, values[1] == 2);
      take(1, &parameters->arrangement.word, values[2]);
      take(3, &parameters->arrangement.reflection, values[3]);
      break;
    case kFeatureDefaultModes: {
      DefaultModesParameters& modes = parameters->defaultModes;
      // The first value is a word of the head and not of these parameters. TakeTypeParameters
      // stores it once the configuration has been accepted.
      uint32_t* const words[] = {nullptr,           &modes.aspect,     &modes.isCut,
                                 &modes.aspectMode, &modes.drawnFilms, &modes.ignoresPace};
      for (uint32_t i = 0; i < std::size(words); ++i) take(i, words[i], values[i]);
      *change = kDisplaySetAgain;
      break;
    }
    case kFeatureWide: {
      // Either bit of a group will do, which fits the 2 and 8 that ReadParameters answers. If both
      // groups are set, side by side wins, and if neither is, the value doesn't count as taken.
      constexpr uint32_t kSideBySide = 3, kAbove = 12;
      if (values[1] & (kSideBySide | kAbove)) take(1, &parameters->wide.isSideBySide, (values[1] & kSideBySide) != 0);
      break;
    }
    case kFeaturePartnerView:
    case kFeaturePartnerView2:
    case kFeaturePartnerView3: {
      PartnerViewParameters& view = parameters->partnerView;
      const RECTL area = {int32_t(values[0]), int32_t(values[1]), int32_t(values[2]), int32_t(values[3])};
      // An empty or inverted area is left out of the result and the old one stays. The other
      // values of the request are still taken.
      if (area.left < area.right && area.top < area.bottom && asked.mask & 1) {
        take(0, nullptr, 0);
        view.view = area;
      }
      take(1, &view.scalerOption, values[4]);
      // The two other views accept the bit, since it asks for their list of modes when reading,
      // but there is nothing to store for them.
      take(2, asked.number == kFeaturePartnerView ? &view.panMode : nullptr, values[5]);
      if (asked.number == kFeaturePartnerView) break;
      const uint32_t first = asked.number == kFeaturePartnerView2 ? 10 : 5;
      if (asked.mask & 8) MemCopyBytes(view.mode, &values[first], 4 * sizeof(uint32_t));
      take(3, nullptr, 0);
      if (asked.number == kFeaturePartnerView2) {
        take(4, nullptr, 0);
        // The reverse of kViewKinds: 2, 3 and 4 become rotations 1, 2 and 3. Smaller values wrap
        // or, like larger ones, fail the comparison and give 0.
        take(5, &view.rotation, values[5] - 2 < 3 ? values[5] - 1 : 0);
      }
      // 0x28 is bits 3 and 5, a new mode and a new rotation. Only these add the timing flags to
      // the change.
      if (taken & 0x28) *change |= kTimingChange;
      break;
    }
    case kFeatureColourBars: take(0, &parameters->colourBars.pattern, values[0]); break;
  }
  return taken;
}

uint32_t TakeGaps(CPdev* pdev, CDisplayHead* head, const FeatureParameters& asked, UtilityReply* reply) {
  struct { uint32_t bit, layout; } const values[] = {
      {1, kLayoutTwoColumns}, {2, kLayoutThreeColumns}, {3, kLayoutFourColumns}, {20, kLayoutSquare}};
  uint32_t taken = 0;
  // The same value goes to each layout that the mask names. A layout that refuses it is missing
  // from the result, and the others keep what they were given.
  for (const auto& value : values)
    if (asked.mask >> value.bit & 1 && HeadLayoutValueSet(head, value.layout, asked.values[0]))
      taken |= 1u << value.bit;
  // The desktop is measured once, after all layouts have their values, so the size in the answer
  // includes each of them.
  if (taken) AnswerGaps(pdev, head, reply);
  return taken;
}

// An output that switches between two standards.
uint32_t TakeOutputState(CPdev* pdev, CDisplayHead* head, const FeatureParameters& asked, UtilityReply* reply) {
  const uint32_t taken = asked.mask & 3;
  const int32_t state = OutputCodeMap(2, asked.values[1]);
  // The bits count as taken without a switch when the state wasn't asked for, when the code stands
  // for no state, or when the output is in that state already.
  if (!(taken & 2) || state < 0 || static_cast<uint32_t>(state) == HeadQueryState(pdev)) return taken;
  if (head->trial) return taken;
  // A failed switch takes back bit 0 as well, so the caller sees that nothing was done.
  if (!HeadSetState(pdev, static_cast<uint32_t>(state))) return 0;
  TakePending(head);
  head->changeFlags = kChangeOutputs;
  AnswerChange(pdev, head, kDisplayLayoutChanged, reply);
  // The output shows the mode by its other standard.
  ModeSetParameters mode = head->parameters.modeSet;
  DisplayApplyConfig(pdev->displayConfigs, head, kConfigModeSet, &mode);
  return taken;
}

uint32_t TakeMonitorWords(CPdev* pdev, const FeatureParameters& asked, UtilityReply* reply) {
  // The test flag is passed on in the question, so here the miniport is called in a trial too.
  const uint32_t question[5] = {pdev->headIndex, asked.isTest, asked.mask & 0x18, asked.values[3], asked.values[4]};
  uint32_t answer[6] = {};
  if (!MiniportRequest232208(&pdev->miniport, question, answer)) return 0;
  reply->words[1] = answer[1] & 5;
  // Only bits 3 and 4 can be set by this request, and the miniport's answer says which of them it
  // took.
  return answer[0] & 0x18;
}

uint32_t TakeRotation(CPdev* pdev, CDisplayHead* head, const FeatureParameters& asked, UtilityReply* reply) {
  // The reverse of the bits in ReadParameters: 2, 4 and 8 give rotations 1, 2 and 3. Anything
  // else, 1 included, means no turn.
  const uint32_t kind = asked.values[1], rotation = kind == 2 ? 1 : kind == 4 ? 2 : kind == 8 ? 3 : 0;
  // Bits 1 and 3 are acknowledged without any effect. Bits 2 and 0 are added only if the mode
  // could be applied again, and only they lead to an announced change.
  uint32_t taken = asked.mask & 10;
  if (asked.mask & 4 && HeadReapplyMode(pdev, head, asked.values[3])) taken |= 4;
  if (asked.mask & 1 && HeadReapplyMode(pdev, head, rotation)) taken |= 1;
  if (taken & 5) AnswerChange(pdev, head, kLayoutChange, reply);
  return taken;
}

uint32_t TakeBoardSwitch(CPdev* pdev, CDisplayHead* head, const FeatureParameters& asked, UtilityReply* reply) {
  if (!(asked.mask & 1)) return 0;
  const uint32_t isOn = asked.values[0] == 2;
  uint32_t answer = 0;
  // In a trial the miniport isn't asked, and the switch is answered as if it had agreed.
  if (!head->trial && !MiniportRequest2320B0(&pdev->miniport, &isOn, &answer)) return 0;
  TakePending(head);
  head->changeFlags = kChangeSpanning;
  AnswerChange(pdev, head, 0, reply);
  return 1;
}

// All of them or none.
BOOL StoreBorders(CPdev* pdev, const CDisplayHead* head, const uint32_t* edges) {
  const SIZEL size = BorderedSize(pdev, head);
  // The edges come as coordinates. The right and the bottom one are turned into distances from the
  // far side: 1900 of 1920 is stored as 20.
  const struct { uint32_t id, value; } borders[] = {
      {kParameterBorderLeft, edges[0]},
      {kParameterBorderTop, edges[1]},
      {kParameterBorderRight, static_cast<uint32_t>(size.cx) - edges[2]},
      {kParameterBorderBottom, static_cast<uint32_t>(size.cy) - edges[3]}};
  uint32_t before[std::size(borders)];
  // Each old value is read just before it is replaced. If the bottom border is refused at index 3,
  // the entries 2, 1 and 0 get their old values back, and the refused one needs no repair.
  for (uint32_t i = 0; i < std::size(borders); ++i) {
    before[i] = MiniportGetParam(pdev, borders[i].id);
    if (MiniportSetParam(pdev, borders[i].id, borders[i].value)) continue;
    while (i--) MiniportSetParam(pdev, borders[i].id, before[i]);
    return FALSE;
  }
  return TRUE;
}

uint32_t TakeBorders(CPdev* pdev, CDisplayHead* head, const FeatureParameters& asked) {
  uint32_t taken = asked.mask & 6;  // what the miniport refuses isn't
  if (head->trial) return taken;
  // The two parts are independent: if the edges are refused, the word for no borders can still be
  // taken. The four edges start at values[4], where bit 1 has its place in the answer of
  // ReadParameters.
  if (taken & 2 && !StoreBorders(pdev, head, &asked.values[4])) taken &= ~2u;
  if (taken & 4 && !MiniportSetParam(pdev, kParameterHasNoBorders, asked.values[8])) taken &= ~4u;
  // The scaler is set up anew only after at least one value has been stored.
  if (taken) ScalerReconfigure(pdev->displayConfigs);
  return taken;
}

uint32_t TakeTypeParameters(CPdev* pdev, CDisplayHead* head, const FeatureParameters& asked, UtilityReply* reply) {
  // The lookup can't give null here, because SetParameters calls this only for numbers that have a
  // row in the table of features.
  const uint32_t type = FindFeature(asked.number)->type;
  ConfigParameters parameters;
  uint32_t change;
  DisplayHeadConfigParams(head, FALSE, type, &parameters);
  const uint32_t taken = TakeValues(asked, &parameters, &change);
  // With nothing taken, or with parameters that the configuration refuses, the result is 0 and no
  // change is announced.
  if (!taken || !DisplayApplyOrKeep(pdev->displayConfigs, head, type, &parameters)) return 0;
  // Stored after the parameters were accepted, so that a refused request leaves the word of the
  // head alone.
  if (asked.number == kFeatureDefaultModes && taken & 1) head->defaultModesOn = asked.values[0];
  AnswerChange(pdev, head, change, reply);
  return taken;
}

uint32_t SetParameters(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<FeatureParameters>();
  // Timings belong to an output and not to a head, and SetOutputParameters is the request that
  // takes them.
  if (asked.number == kFeatureTimings) return kRequestFailed;
  const WorkingHead working(pdev, asked.isTest, FeatureHead(pdev, asked.number));
  CDisplayHead* head = working.Get();
  if (!head) return working.WasRefused() ? uint32_t{kRequestFailed} : uint32_t{kServed};
  switch (asked.number) {
    case kFeatureOutputState: reply->words[0] = TakeOutputState(pdev, head, asked, reply); break;
    case kFeatureMonitorWords: reply->words[0] = TakeMonitorWords(pdev, asked, reply); break;
    case kFeatureRotation: reply->words[0] = TakeRotation(pdev, head, asked, reply); break;
    case kFeatureBoardSwitch: reply->words[0] = TakeBoardSwitch(pdev, head, asked, reply); break;
    case kFeatureBorders: reply->words[0] = TakeBorders(pdev, head, asked); break;
    case kFeatureGaps: reply->words[0] = TakeGaps(pdev, head, asked, reply); break;
    case kFeatureArrangement:
    case kFeatureDefaultModes:
    case kFeatureWide:
    case kFeaturePartnerView:
    case kFeaturePartnerView2:
    case kFeaturePartnerView3:
    case kFeatureColourBars: reply->words[0] = TakeTypeParameters(pdev, head, asked, reply); break;
    // A feature without parameters gets only the flags. As no value is reported as taken, Finish
    // has nothing to announce.
    default: reply->words[1] = kLayoutChange;
  }
  Finish(pdev, head, *reply);
  return kServed;
}

// ---- Trial ----------------------------------------------------------------------------------------------------------

uint32_t TryFeature(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer {
    uint32_t done, width, height, bitsPerPixel;
    ModeRecord mode;
  };
  const auto& asked = request.As<FeatureParameters>();
  const WorkingHead working(pdev, TRUE, pdev->displayHead);
  CDisplayHead* head = working.Get();
  if (!head) return kRequestFailed;
  CDisplayConfigManager* manager = pdev->displayConfigs;
  const Feature* feature = FindFeature(asked.number);
  ConfigParameters parameters;
  // The feature has to be known, be a configuration type and be available now. Otherwise the five
  // types below are switched off on the trial head, and the answer describes the mode without
  // them.
  if (feature && feature->type != kConfigNone && EscDisplayConfig(pdev, asked.number) &&
      DisplayHeadConfigParams(head, FALSE, feature->type, &parameters)) {
    uint32_t change;
    Choose(*feature, &parameters);
    TakeValues(asked, &parameters, &change);
    if (!DisplayApplyConfig(manager, head, feature->type, &parameters) ||
        !DisplaySetConfigType(manager, head, TRUE, feature->type))
      return kServed;
  } else {
    for (uint32_t type : {kConfigPartnerView, kConfigWide, kConfigGrid, kConfigArrangement, kConfigDefaultModes})
      DisplaySetConfigType(manager, head, FALSE, type);
  }
  // A width of 0 means that there is no layout mode, and the current mode is given in its place.
  const ModeRecord& mode = head->layoutMode.width ? head->layoutMode : head->currentMode;
  // One and three quarter turns are odd and swap the sides: 1920 by 1080 is answered as 1080 by
  // 1920.
  const bool isTurned = mode.rotation & 1;
  reply->As<Answer>() = {1, isTurned ? mode.height : mode.width, isTurned ? mode.width : mode.height, mode.bitsPerPixel,
                         mode};
  return kServed;
}

// ---- Parameters of an output ----------------------------------------------------------------------------------------

// The head's timings become those of the output.
BOOL ChooseOutput(CPdev* pdev, CDisplayHead* head, uint32_t output) {
  TimingParameters timing = head->parameters.timing;
  timing.output = output;
  timing.adjustment = timing.store = 0;
  return DisplayApplyConfig(pdev->displayConfigs, head, kConfigTimings, &timing);
}

uint32_t ReadOutputParameters(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t number, which, mask; };
  const auto& asked = request.As<Fields>();
  uint32_t* words = reply->words;
  if (asked.number != kFeatureTimings && asked.number != kFeaturePreferredMode) return kRequestFailed;
  if (asked.which >= kOutputs) return kServed;
  if (asked.number == kFeatureTimings) {
    // Even a read moves the head's timings to the output asked about, and they must be looked at
    // after this call. Before it they can be those of another output.
    if (!ChooseOutput(pdev, pdev->displayHead, asked.which)) return kServed;
    const TimingParameters& timing = pdev->displayHead->parameters.timing;
    words[0] = asked.mask & 0x3F;
    if (asked.mask & 1) words[1] = HeadOutputOptionGet(pdev, asked.which);
    if (asked.mask & 2) words[2] = timing.refresh;
    if (asked.mask & 4) words[3] = timing.selector;
    if (asked.mask & 8) words[4] = timing.accepted;
    return kServed;
  }
  words[0] = asked.mask & 7;
  // 2 stands for on and 1 for off, and TakePreferredMode accepts 2 for on in the same way.
  if (asked.mask & 1) words[1] = MiniportGetHeadParam(pdev, kParameterPreferredMode, asked.which) ? 2 : 1;
  if (asked.mask & 4) {
    PreferredModeReply current = {};
    UtilityMode mode = {};
    if (MiniportRequest2320D8(&pdev->miniport, &asked.which, &current) && current.valid) {
      // If the head doesn't list the mode by its number, it is put together from the size and the
      // refresh rate that the miniport gave. The depth is 32 bits in both cases.
      if (!HeadModeFind(pdev, current.mode.id, &mode)) {
        mode.width = current.mode.width;
        mode.height = current.mode.height;
        mode.refresh = current.mode.refresh;
      }
      mode.bitsPerPixel = 32;
      MemCopyBytes(&words[2], &mode, sizeof mode);
    }
  }
  if (asked.mask & 2) {
    constexpr uint32_t kMostModes = 43, kListStart = 14;
    // The list lies behind the words used above and must end inside the service buffer. Raising
    // either constant is checked when compiling.
    static_assert(kListStart * 4 + kMostModes * sizeof(UtilityMode) <= kServiceBytes);
    HeadModeListQuery(pdev, asked.which, kMostModes, reinterpret_cast<UtilityMode*>(&words[kListStart]));
  }
  return kServed;
}

struct OutputParameters {
  uint32_t number, which, isTest, mask;
  uint32_t values[6];
};

uint32_t TakeTimings(CPdev* pdev, CDisplayHead* head, const OutputParameters& asked, UtilityReply* reply) {
  const uint32_t* values = asked.values;
  if (!ChooseOutput(pdev, head, asked.which)) return 0;
  // The copy is taken after ChooseOutput, so it holds the output asked for, and a cleared
  // adjustment and store word. These two are set again only if their bits are in the mask.
  TimingParameters timing = head->parameters.timing;
  uint32_t taken = asked.mask & 0x3E;
  // The option goes to the output directly and isn't part of the timings. In a trial it is
  // acknowledged without being sent.
  if (asked.mask & 1 && (head->trial || HeadOutputOptionSend(pdev, values[0], asked.which))) {
    taken |= 1;
    reply->words[1] |= kDisplayLayoutChanged;
  }
  if (taken & 2) timing.refresh = values[1];
  if (taken & 0x20) timing.adjustment = values[5];
  if (taken & 0x10) timing.store = values[4];
  // With an empty mask there is nothing to apply and 0 is returned. If the configuration refuses
  // the timings, the result is 0 too.
  return !taken || DisplayApplyConfig(pdev->displayConfigs, head, kConfigTimings, &timing) ? taken : 0;
}

uint32_t TakePreferredMode(CPdev* pdev, CDisplayHead* head, const OutputParameters& asked, UtilityReply* reply) {
  const uint32_t* values = asked.values;
  uint32_t taken = asked.mask & 5;  // what the miniport refuses isn't
  if (taken & 1 && !head->trial && !MiniportSetHeadParam(pdev, kParameterPreferredMode, asked.which, values[0] == 2))
    taken &= ~1u;
  if (taken & 4 && !head->trial) {
    // The question is built from single values: values[3] isn't passed on, and of values[5] only
    // the low byte is.
    const uint32_t question[5] = {asked.which, values[1], values[2], values[4], values[5] & 0xFF};
    uint32_t done = 0;
    if (!MiniportRequest2320DC(&pdev->miniport, question, &done)) taken &= ~4u;
  }
  if (!taken) return 0;
  // With default modes on the head, the caller is told to set the mode again. Otherwise the
  // partner view is applied once more with its own unchanged parameters.
  if (DisplayHasConfig(pdev->displayConfigs, head, kConfigDefaultModes)) {
    reply->words[1] |= kDisplaySetAgain;
  } else {
    PartnerViewParameters view = head->parameters.partnerView;
    DisplayApplyConfig(pdev->displayConfigs, head, kConfigPartnerView, &view);
  }
  return taken;
}

uint32_t SetOutputParameters(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<OutputParameters>();
  if (asked.number != kFeatureTimings && asked.number != kFeaturePreferredMode) return kRequestFailed;
  // An output number that is too high is served without an answer, and no working head is set up
  // for it.
  if (asked.which >= kOutputs) return kServed;
  const WorkingHead working(pdev, asked.isTest, pdev->displayHead);
  CDisplayHead* head = working.Get();
  if (!head) return kRequestFailed;
  reply->words[0] = asked.number == kFeatureTimings ? TakeTimings(pdev, head, asked, reply)
                                                    : TakePreferredMode(pdev, head, asked, reply);
  Finish(pdev, head, *reply);
  return kServed;
}

// ---- Order of the outputs -------------------------------------------------------------------------------------------

BOOL MayChangeOrder(CPdev* pdev) {
  const CDisplayHead& head = *pdev->displayHead;
  const uint32_t cells = head.currentMode.columns * head.currentMode.rows;
  // Only desktops of two or three cells qualify: 3 by 1 passes, while a single output and 2 by 2
  // don't. A wide desktop that is turned is excluded too.
  if (cells <= 1 || cells > 3 || head.parameters.wide.rotation) return FALSE;
  const CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  if (!status || !MiniportQueryInfo(&pdev->miniport, &selector, &*status) || status->hasGapOptions) return FALSE;
  const COutputInformation information(pdev, 0);
  return information && !information->isUnusable36;
}

uint32_t ReadOutputOrder(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = 1;
  if (!MayChangeOrder(pdev)) return kServed;
  const uint32_t order = MiniportGetHeadParam(pdev, kParameterOutputOrder, pdev->headIndex);
  // Each byte holds an output plus one, and 0 is an empty place. An order of 0x0102 gives output
  // 1, then output 0, and 0xFFFFFFFF for the places behind them, which is also what SetOutputOrder
  // reads as none.
  for (uint32_t i = 0; i < kOutputs; ++i) reply->words[1 + i] = (order >> 8 * i & 0xFF) - 1;
  // words[0] is 1 in either case. This word is set only when the order may be changed and has been
  // filled in.
  reply->words[5] = 1;
  return kServed;
}

uint32_t SetOutputOrder(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Fields { uint32_t isTest, outputs[kOutputs]; };
  constexpr uint32_t kNone = 0xFFFFFFFF;
  const auto& asked = request.As<Fields>();
  const CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  if (!status || !MiniportQueryInfo(&pdev->miniport, &selector, &*status)) return kRequestFailed;
  uint32_t named = 0;
  // All outputs are checked before anything is altered. One that is out of range, not attached or
  // named twice fails the whole request, and empty places are skipped.
  for (uint32_t output : asked.outputs) {
    if (output == kNone) continue;
    if (output >= kOutputs || !status->outputs[output].isAttached || named >> output & 1) return kRequestFailed;
    named |= 1u << output;
  }
  uint32_t order;
  if (!MiniportReadParam(pdev, kParameterOutputOrder, pdev->headIndex, &order)) return kRequestFailed;
  // Only places that hold one of the named outputs are refilled, in the order asked for, and the
  // others keep theirs. With 0, 1, 2 stored and 2, 0 asked for, the result is 2, 1, 0, or 0x030201
  // turned into 0x010203. Each place is read before it is written, so a changed one is never
  // looked at again.
  for (uint32_t position = 0, next = 0; position < kOutputs; ++position) {
    const uint32_t shift = 8 * position, stored = (order >> shift & 0xFF) - 1;
    if (stored >= kOutputs || !(named >> stored & 1)) continue;
    while (next < kOutputs && asked.outputs[next] == kNone) ++next;
    if (next == kOutputs) break;
    order = (order & ~(0xFFu << shift)) | (asked.outputs[next++] + 1) << shift;
  }
  // A test goes through the same checks and gets the same answer, and only the write is left out.
  // If the miniport refuses the write, the request is served without an answer.
  if (!asked.isTest && !MiniportSetHeadParam(pdev, kParameterOutputOrder, pdev->headIndex, order)) return kServed;
  reply->words[0] = 1;
  // Tells the caller whether the head has a desktop over several outputs, wide or grid, when the
  // order changes.
  reply->words[1] = DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, kConfigWide) ||
                    DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, kConfigGrid);
  pdev->headHasChanged = TRUE;
  return kServed;
}

// ---- Passed on to the miniport --------------------------------------------------------------------------------------

uint32_t ReadMiniportWords(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const uint32_t question = 0;
  uint32_t answer[4] = {};
  MiniportRequest232200(&pdev->miniport, &question, answer);
  // The second word of the answer is left out, so the caller finds the third and the fourth
  // directly behind the first. If the miniport fills nothing in, they are zero.
  const uint32_t words[] = {answer[0], answer[2], answer[3]};
  MemCopyBytes(reply->words, words, sizeof words);
  return kServed;
}

// One of the modes that the head's configuration offers.
uint32_t ConfigModeSize(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const CArenaBlock<ConfigModeRequest> question(pdev);
  if (!question) return kServed;
  question->block = pdev->displayHead->currentBlock;
  question->index = request.fields[0];
  ConfigModeReply listed;
  // An index for which there is no valid mode leaves the answer empty. The leading 1 in the words
  // below tells a found mode from that.
  if (!ConfigBlockCache(pdev, *question, &listed) || !listed.valid) return kServed;
  const uint32_t words[] = {1, listed.mode.width,          listed.mode.height, listed.mode.bitsPerPixel,
                            0, listed.mode.refreshRates[0]};
  MemCopyBytes(reply->words, words, sizeof words);
  return kServed;
}

uint32_t HasMirrorOptions(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = (pdev->shared->boardFeatures & kFeatureMirrorOptions) != 0;
  return kServed;
}

uint32_t AskMiniport(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  // The fields go to the miniport as they came and it writes its answer straight into the reply.
  // Its result isn't looked at, so the request counts as served in any case.
  MiniportRequest23220C(&pdev->miniport, request.fields, reply->words);
  return kServed;
}

}  // namespace

uint32_t UtilEscDisplay(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskFeatureAvailable, QueryAvailability},
      {kAskFeature, QueryFeature},
      {kSetFeature, SwitchFeature},
      {kAskFeatureParameters, ReadParameters},
      {kSetFeatureParameters, SetParameters},
      {kAskMiniport232200, ReadMiniportWords},
      {kAskListedMode, ConfigModeSize},
      {kAskMiniport23220C, AskMiniport},
      {kTryFeature, TryFeature},
      {kAskOutputParameters, ReadOutputParameters},
      {kSetOutputParameters, SetOutputParameters},
      {kAskOutputOrder, ReadOutputOrder},
      {kSetOutputOrder, SetOutputOrder},
      {kShowNextFilm, ShowNextFilm},
      {kSetFilmProcess, FollowProcess},
      {kSetFilmOptions, ChooseMirrorOptions},
      {kAskFilmOptions, HasMirrorOptions},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}
