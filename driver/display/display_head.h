// What the driver remembers of a head: its mode, its options, and the parameters of each type of configuration.
#pragma once

#include "driver/core/notify.h"
#include "driver/display/configs/config_parameters.h"

class CBackEndScaler;

// A trial works on a copy of the whole object.
class CDisplayHead : public DevObject {
 public:
  explicit CDisplayHead(CPdev* pdev);

  uint32_t initialised = 0;  // 0: the head counts as missing
  uint32_t trial = 0;        // this is such a copy: nothing reaches the hardware
  uint32_t applying = 0;     // a mode set is under way
  uint32_t switchDone = 0;   // 0 while the head's configurations are being brought back
  uint32_t changeFlags = 0;  // HeadChange: what the last operation would change, or has changed
  uint32_t isFlipping = 0;   // a program flips surfaces of the size of the screen

  // What the head is about to show ...
  ModeRecord layoutMode = {};
  ConfigBlock defaultBlock = {};
  uint32_t hasPending = 0;  // a switch has filled these in, and no mode set has taken them yet
  // ... and what it shows.
  ModeRecord currentMode = {};
  OutputRecord outputs[4] = {};
  ConfigBlock currentBlock = {};
  uint32_t refresh = 0;
  RECTL modeRect = {};

  HeadParameters parameters = {};
  uint32_t defaultModesOn = 0;
  MirrorMode mirror = {};

  // The type to go back to after the next mode set, with four words of a partner view.
  struct {
    uint32_t type;
    uint32_t words[4];
  } restore = {};

  // Options that belong to no type.
  uint32_t outputWord = 0;        // for the miniport, with the colour bars
  uint32_t isPartitioned = 0;     // each head has its own part of video memory
  uint32_t partitions = 0;
  uint32_t mayHaveBorders = 0, hasBorders = 0;
  uint32_t spanningMember = 0;    // both heads draw from one memory
  uint32_t spanningOwner = 0;     // 0-2: who has the memory that both share
  uint32_t spanningKind = 0;      // 0-2: which of the features that do this
  uint32_t singleUse = 0;
  uint32_t prefersOwnMode = 0;
  uint32_t layoutValues[5] = {};  // whether there are gaps between outputs, and how wide each is

  uint32_t headIndex;
  uint32_t boardClass;
  POINTL pointer = {};               // as the configurations were last told
  CBackEndScaler* scaler = nullptr;  // a trial copy leaves it alone
  CAdapter* adapter;
};

// Reads the head's options from the miniport.
BOOL DisplayHeadInit(CDisplayHead* head, CPdev* pdev);
// `all`: those of the zoom, of the arrangement and of the default modes as well.
BOOL DisplayHeadSaveOptions(CDisplayHead* head, BOOL all);
inline void DisplayHeadCopy(CDisplayHead* to, const CDisplayHead* from) { *to = *from; }

// Stores the parameters of a type, or reads them. FALSE for a type without parameters. ModeSetParameters::kept isn't
// stored.
BOOL DisplayHeadConfigParams(CDisplayHead* head, BOOL store, uint32_t type, void* parameters);

// The enabled device of the head, or null.
inline CPdev* DisplayHeadPdev(const CDisplayHead* head) { return FindPdevByHead(head->adapter, head->headIndex); }

// What describes the output that shows the head's desktop.
OutputRecord* DisplayHeadShownOutput(CDisplayHead* head);
// Where the head's outputs stand in its current mode, and whether its configuration offers a kind of mode.
OutputTable* DisplayHeadOutputTable(CDisplayHead* head);
BOOL DisplayHeadOffersKind(const CDisplayHead* head, uint32_t kind);
