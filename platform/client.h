// How the board's OpenGL client, a part of the program that draws, talks to the driver: escape 100000 with a request
// that names one of the functions below, and a reply that begins with a status. Both have exactly the size of their
// structure. Fields without a name aren't read.
#pragma once

#include "platform/ddi.h"

inline constexpr uint32_t kEscapeOpenGlCommand = 0x1100;  // refused: commands come another way
inline constexpr uint32_t kEscapeOpenGlInfo = 0x1101;     // which client a program loads
inline constexpr uint32_t kEscapeFollowWindow = 0x1102;
inline constexpr uint32_t kEscapeClient = 100000;

// Answers 0 when a function has done its work.
enum ClientStatus : uint32_t {
  kClientDone = 0,
  kClientNoDevice = 3,
  kClientNoInput = 4,
  kClientWrongInputSize = 5,
  kClientNoOutput = 6,
  kClientWrongOutputSize = 7,
  kClientUnknownFunction = 8,
  kClientUnknown = 9,
  kClientOfOtherDevice = 10,
  kClientLost = 11,  // the mode has changed: it has to attach itself again
  kClientDisabled = 12,
  kClientNoResource = 13,
  kClientUnknownResource = 14,
  kClientPresentsNothing = 15,
  kClientNoSource = 16,
  kClientSwapNoSurface = 17,
  kClientSwapNoMemory = 18,
  kClientSourceIsNoTarget = 19,
  kClientNoSecondSource = 20,
  kClientSecondSourceIsNoTarget = 21,
  kClientNoDestination = 22,
  kClientDestinationIsNoTarget = 23,
  kClientNoPair = 24,
  kClientResourceRefused = 25,
  kClientUpdateRefused = 26,
  kClientListNoSurface = 27,
  kClientListWrongMode = 28,
  kClientListNoEntry = 29,
  kClientLockRefused = 30,
  kClientShaderRefused = 31,
  kClientDualSurfaceRefused = 32,
  kClientPair64Refused = 33,
  kClientPair128Refused = 34,
  kClientSource256Refused = 35,
  kClientCopyNoResource = 36,
  kClientCopyNoTarget = 37,
  kClientCopyNoWindow = 38,
  kClientCopyUnnamedWindow = 39,
  kClientCopyNoDeviceSurface = 40,
  kClientCopyWrongBitmap = 41,
  kClientCopyNotAssociated = 42,
  kClientCopyNotLocked = 43,
  kClientCopyFailed = 44,
  kClientReadFailed = 45,
  kClientFlipNoSurface = 46,
  kClientFlipRefused = 47,
  kClientSwapNoWindow = 48,
  kClientSwapPending = 49,
  kClientSwapTooEarly = 50,
  kClientSwapBusy = 51,
  kClientNoBuffers = 52,
  kClientBufferZero = 53,
  kClientBufferInUse = 54,
  kClientBufferNotEntered = 55,
  kClientBufferRefused = 56,
  kClientUnknownBuffer = 57,
  kClientContextRefused = 58,
  kClientContextZero = 59,
  kClientUnknownContext = 60,
  kClientContextIsClosed = 61,
  kClientNoTarget = 62,
  kClientNoVertexBuffer = 63,
  kClientWindowIsHidden = 64,
  kClientListZero = 65,
  kClientListInUse = 66,
  kClientListNotEntered = 67,
  kClientListRefused = 68,
  kClientUnknownList = 69,
  kClientStreamZero = 70,
  kClientStreamInUse = 71,
  kClientStreamNotEntered = 72,
  kClientStreamRefused = 73,
  kClientUnknownStream = 74,
  kClientUploadFailed = 75,
  kClientMirrorRefused = 76,
  kClientNotInitialised = 77,
  kClientNotEntered = 78,
  kClientNotListed = 79,
  kClientNotAttached = 80,
  kClientOutOfMemory = 83,
  kClientUnknownPacket = 85,
  kClientCopyNoWindows = 89,
  kClientUnknownWindow = 90,
};

// ---- Requests -------------------------------------------------------------------------------------------------------

struct ClientRequest {
  uint32_t function = 0;
  uint32_t : 32;
  uint32_t client = 0;  // that function 4 has answered
  uint32_t : 32, : 32, : 32;
};
struct ClientReply { uint32_t status; };

template <uint32_t number, class Answer = ClientReply>
struct ClientFunction : ClientRequest {
  static constexpr uint32_t kNumber = number;
  using Reply = Answer;
  ClientFunction() { function = number; }
};

struct ClientStateReply : ClientReply { uint32_t deviceEnabled, lost; };
struct ClientQueryState : ClientFunction<1, ClientStateReply> {};

// What the board can do, and what the settings are.
struct ClientConfigReply : ClientReply {
  uint32_t transformsVertices, isServed, polygonOffset, wideSpan;
  float guardBand[4];  // left, top, right, bottom
  uint32_t contexts, largestList, wideLines, smoothWideLines, lineStipple, hasSecondMemory, rCoordExpansion,
      hasMuchMemory, usesAllBoards, veryFastDrawPixels, stereo, stereoDepth, stereoOutput, stereoDisplay, vsyncEvent,
      dmaWriteEvent, dithering, roundPoints, doubledOutput, nonLocalMemory, contextTraceDisabled,
      systemMemoryForCommands, multiMonitor, capabilities16, capabilities15, capabilities14, fastLuminance,
      vertexArrayObjects, fastContextSwitching, tripleBuffer, hwPixelBuffer, polygonOptions, zeros[3], vsyncInterval,
      forceMonitor, textureCompress, displayListMode;
  uint32_t unwritten[5];
};
struct ClientGetConfig : ClientFunction<2, ClientConfigReply> { uint32_t process = 0, : 32; };

struct ClientBox { int32_t left, top, front, right, bottom, back; };
enum ClientPresentFlags : uint32_t {
  kPresentPlain = 1,
  kPresentFromDestination = 2,
  kPresentTwoSources = 4,
  kPresentWindowChanged = 8,
  kPresentUncutBoxes = 0x10,  // boxes don't count from the window's corner
  kPresentManyWindows = 0x20,
};
struct ClientPresent : ClientFunction<3> {
  uint32_t flags = 0, : 32;
  uint32_t window = 0, : 32;  // with kPresentManyWindows how many there are
  uint32_t windows = 0, : 32;  // address of their ids
  uint32_t source = 0, destination = 0;
  ClientBox from = {}, to = {};
  uint32_t : 32, : 32;
  uint32_t parameters[4] = {};
  uint32_t lastParameter = 0;
  uint32_t second = 0;
};

struct ClientCreateReply : ClientReply { uint32_t : 32, client, clientHigh; };
struct ClientCreate : ClientFunction<4, ClientCreateReply> {
  uint32_t process = 0, : 32;
  uint32_t aperture = 0, : 32;  // who sees the board's memory
  uint32_t blankEvent = 0, : 32;
  uint32_t writeEvent = 0, : 32;
};
struct ClientDestroy : ClientFunction<5> {};
struct ClientAttach : ClientFunction<6> { uint32_t other = 0, : 32; };

enum ClientBufferKind : uint32_t { kBufferInVideoMemory = 1, kBufferInPages = 2, kBufferOfClient = 4 };
struct ClientCreateBufferReply : ClientReply { uint32_t : 32, address, : 32, deviceAddress, size; };
struct ClientCreateBuffer : ClientFunction<7, ClientCreateBufferReply> {
  uint32_t size = 0, kind = 0, buffer = 0;
  uint32_t choice = 0;  // which of two ranges packets mean
  uint32_t address = 0, : 32;
  uint32_t deviceAddress = 0, isProvided = 0;
};
struct ClientDestroyBuffer : ClientFunction<8> { uint32_t buffer = 0, : 32; };

struct ClientCreateContextReply : ClientReply { uint32_t context, slot, : 32, slotDeviceAddress, : 32; };
struct ClientCreateContext : ClientFunction<9, ClientCreateContextReply> {
  uint32_t window = 0, : 32;
  uint32_t target = 0, depth = 0;  // resources
  uint32_t context = 0;
  uint32_t keys[2] = {};
  uint32_t slotDeviceAddress = 0;  // 0: the driver chooses one
};
struct ClientDestroyContext : ClientFunction<10> { uint32_t context = 0, : 32; };

struct ClientCreateListReply : ClientReply { uint32_t : 32, identity, : 32; };
struct ClientCreateList : ClientFunction<11, ClientCreateListReply> {
  uint32_t records = 0, : 32;
  uint32_t recordAddress = 0, : 32;
  uint32_t vertices = 0, stride = 0;
  uint32_t vertexAddress = 0, : 32;
  uint32_t list = 0, : 32;
  uint32_t indexAddress = 0, : 32;  // 0: without indices
  uint32_t buffer = 0, : 32;        // 0: the vertices are copied
};
struct ClientDestroyList : ClientFunction<12> { uint32_t list = 0, : 32; };

struct ClientCreateStreamReply : ClientReply { uint32_t identity, deviceAddress, : 32; };
struct ClientCreateStream : ClientFunction<13, ClientCreateStreamReply> {
  uint32_t size = 0, : 32;
  uint32_t address = 0, : 32;
  uint32_t isEmpty = 0, : 32;
  uint32_t stream = 0, : 32;
};
struct ClientDestroyStream : ClientFunction<14> { uint32_t stream = 0, : 32; };
struct ClientUploadStream : ClientFunction<15> {
  uint32_t stream = 0, offset = 0, size = 0, : 32;
  uint32_t address = 0, : 32;
};

enum ClientResourceFlags : uint32_t {
  // Of these there is one for all programs of the head.
  kResourceFront = 1u << 0,      // the screen. With kResourceBack a surface of its own, which is both
  kResourceBack = 1u << 1,
  kResourceThirdBuffer = 1u << 2,
  kResourceDepth = 1u << 4,
  kResourceAllOnes = 1u << 8,    // begins with all bits set
  kResourceSecondEye = 1u << 9,  // the desktop, as the other eye sees it
  kResourceSecondEyeBack = 1u << 10,
  kResourceSecondEyeDepth = 1u << 11,
  kResourceOverlay = 1u << 12,
  kResourceOverlayBack = 1u << 13,
  kResourceSecondFilm = 1u << 14,
  kResourceSecondFilmBack = 1u << 15,

  kResourceTarget = 1u << 3,      // the engine draws on it. Lies only in the memory that is asked for
  kResourceMipmapped = 1u << 5,
  kResourceBordered = 1u << 6,    // one more texel on each side
  kResourcePlacedPart = 1u << 7,  // like kResourcePart, but only in the memory that is asked for
  kResourceAsNonLocal = 1u << 17,
  kResourceLinear = 1u << 18,
  kResourceSaved = 1u << 19,      // its pixels outlive changes of the mode
  kResourcePart = 1u << 20,       // may lie in another one's memory
};
enum ClientResourceKind : uint32_t { kResourcePlain = 1, kResourceTexture = 2, kResourceVolume = 3, kResourceCube = 4 };
struct ClientResourceDescription {
  uint32_t flags = 0;
  uint32_t word = 0;  // not 0: shared, and made again after a change of the mode
  uint32_t kind = 0, format = 0;
  uint32_t width = 0, height = 0, depth = 0;
  uint32_t smallerLevels = 0;
};
struct ClientCreateResourceReply : ClientReply { uint32_t isDisplayable, identity, : 32; };
struct ClientCreateResource : ClientFunction<16, ClientCreateResourceReply> {
  ClientResourceDescription description;
  uint32_t resource = 0, : 32;
  uint32_t identity = 0, : 32;  // of a resource whose memory it shares
};
struct ClientDestroyResource : ClientFunction<17> { uint32_t resource = 0, : 32; };
struct ClientUpdateResource : ClientFunction<18> { uint32_t resource = 0, flags = 0, word = 0, : 32; };
struct ClientResourceList : ClientFunction<19> { uint32_t identity = 0, : 32, key = 0, mode = 0; };
struct ClientLockReply : ClientReply { uint32_t pitch, slicePitch, deviceAddress, address, : 32; };
struct ClientLockResource : ClientFunction<20, ClientLockReply> { uint32_t resource = 0, level = 0, face = 0, : 32; };
struct ClientUnlockResource : ClientFunction<21> { uint32_t resource = 0, : 32; };
struct ClientWaitResource : ClientFunction<22> { uint32_t resource = 0, : 32; };
struct ClientBusyReply : ClientReply { uint32_t isBusy; };
struct ClientQueryBusy : ClientFunction<23, ClientBusyReply> { uint32_t resource = 0, : 32; };
struct ClientCreateShader : ClientFunction<24> { uint32_t context = 0, : 32, address = 0, : 32; };

enum ClientPixelOrder : uint32_t { kPixelsBgra = 0x80E1, kPixelsRgba = 0x1908 };
// Function 25 and the records of kPacketCopyPixels.
struct ClientPixelCopy {
  uint32_t resource = 0;
  RECTL area = {};  // of the resource
  uint32_t : 32;
  uint32_t address = 0, : 32;  // of the bitmap's first pixel
  uint32_t order = 0;
  RECTL bitmap = {};
  uint32_t isBottomUp = 0;
  uint32_t window = 0, : 32;
  uint32_t isClipped = 0;
  uint32_t rowLength = 0;  // in pixels
  uint32_t isUpload = 0;
  uint32_t sizeCode = 0;  // 0: a byte, 1: two, 2: four
  uint32_t level = 0, face = 0;
};
static_assert(sizeof(ClientPixelCopy) == 88);
struct ClientCopyPixels : ClientFunction<25> { ClientPixelCopy copy; };

struct ClientSetStereoPair : ClientFunction<26> { uint32_t left = 0, right = 0, leftFilm = 0, rightFilm = 0; };
struct ClientStopPair : ClientFunction<27> { uint32_t isSecond = 0, : 32; };  // a byte
struct ClientPairReply : ClientReply { uint32_t isActive; };
struct ClientQueryPair : ClientFunction<28, ClientPairReply> {};
struct ClientEventSource256 : ClientFunction<29> {};
struct ClientReadPixels : ClientFunction<30> {
  uint32_t resource = 0;
  int32_t left = 0, top = 0, : 32, right = 0, bottom = 0, : 32;
  int32_t pitch = 0, rowStep = 0, : 32;
  uint32_t address = 0, : 32;
};
struct ClientFlipResource : ClientFunction<31> { uint32_t resource = 0, interval = 0; };

struct ClientExecute : ClientFunction<32> {
  uint32_t context = 0, : 32;
  uint32_t address = 0, : 32;
  uint32_t length = 0, mayPresent = 0, mayDraw = 0, : 32;
};
struct ClientSwapReply : ClientReply { uint32_t blanks, hasPair; };
struct ClientSwap : ClientFunction<33, ClientSwapReply> {
  uint32_t process = 0, : 32, context = 0, waits = 0, resource = 0, : 32, window = 0, : 32, : 32, : 32;
};
struct ClientWaitIdle : ClientFunction<34> {};
struct ClientSetContextWindow : ClientFunction<35> { uint32_t context = 0, : 32, window = 0, : 32; };
struct ClientResolveFragsReply : ClientReply { uint32_t isOn; };
struct ClientQueryResolveFrags : ClientFunction<36, ClientResolveFragsReply> { uint32_t : 32, : 32; };
struct ClientSetMirror : ClientFunction<37> {
  uint32_t create = 0, : 32, window = 0, : 32;
  uint32_t keepsStream = 0;
  uint32_t flags = 0;
  float aspect = 0, screenAspect = 0;
  uint32_t : 32, : 32;
};
struct ClientUpdateMirror : ClientFunction<38> { uint32_t resource = 0; RECTL area = {}; uint32_t : 32; };
struct ClientHeadReply : ClientReply { uint32_t view, head; };
struct ClientQueryHead : ClientFunction<39, ClientHeadReply> {};

static_assert(sizeof(ClientRequest) == 24 && sizeof(ClientGetConfig) == 32 && sizeof(ClientConfigReply) == 212);
static_assert(sizeof(ClientPresent) == 136 && sizeof(ClientCreate) == 56 && sizeof(ClientCreateReply) == 16);
static_assert(sizeof(ClientCreateBuffer) == 56 && sizeof(ClientCreateBufferReply) == 24 &&
              sizeof(ClientCreateContext) == 56);
static_assert(sizeof(ClientCreateContextReply) == 24 && sizeof(ClientCreateList) == 80 &&
              sizeof(ClientCreateListReply) == 16);
static_assert(sizeof(ClientCreateStream) == 56 && sizeof(ClientCreateStreamReply) == 16 &&
              sizeof(ClientUploadStream) == 48);
static_assert(sizeof(ClientCreateResource) == 72 && sizeof(ClientCreateResourceReply) == 16);
static_assert(sizeof(ClientUpdateResource) == 40 && sizeof(ClientResourceList) == 40 &&
              sizeof(ClientLockResource) == 40);
static_assert(sizeof(ClientLockReply) == 24 && sizeof(ClientCreateShader) == 40 && sizeof(ClientCopyPixels) == 112);
static_assert(sizeof(ClientSetStereoPair) == 40 && sizeof(ClientReadPixels) == 72 && sizeof(ClientExecute) == 56);
static_assert(sizeof(ClientSwap) == 64 && sizeof(ClientSwapReply) == 12 && sizeof(ClientSetContextWindow) == 40);
static_assert(sizeof(ClientSetMirror) == 64 && sizeof(ClientUpdateMirror) == 48 && sizeof(ClientHeadReply) == 12);

// ---- Packets that function 32 runs ----------------------------------------------------------------------------------

struct ClientPacket { uint32_t opcode, count; };  // as many records follow

enum ClientOpcode : uint32_t {
  kPacketNothing = 0x00,
  kPacketStates = 0x05,
  kPacketSamplerStates = 0x06,
  kPacketVertexInput = 0x07,
  kPacketStreams = 0x08,
  kPacketUploads = 0x0A,
  kPacketRenderStates = 0x0C,
  kPacketDrawables = 0x0D,  // {n, then n pairs of target and depth}
  kPacketStageStates = 0x0E,
  kPacketScissor = 0x12,  // {x, y, width, height} in the window. It always cuts; a large one cuts nothing
  kPacketClears = 0x15,
  kPacketRangeDraws = 0x18,
  kPacketIndexedDraws = 0x19,
  kPacketBufferRanges = 0x1A,
  kPacketOffsetRanges = 0x1B,
  kPacketVertices = 0x1C,
  // {number, matrix}, both as Direct3D's applications have them. There pixels have their middles at whole places:
  // OpenGL's projections have to lead half a pixel further to the upper left.
  kPacketTransforms = 0x20,
  kPacketLights = 0x21,
  kPacketMaterials = 0x22,  // {a ClientFace, material}
  kPacketAmbient = 0x23,
  kPacketColourMaterial = 0x24,
  kPacketClipPlanes = 0x25,
  kPacketViewport = 0x26,  // {x, y, width, height} in the window
  // What becomes of the projection's depths, which are seen from -1 to 1: a factor, and what is added.
  kPacketDepthScale = 0x27,
  kPacketBlendColour = 0x35,
  kPacketDepthRange = 0x36,
  kPacketColourKeys = 0x37,  // {texture, colour key}
  kPacketBindShader = 0x40,
  kPacketDeleteShader = 0x41,
  kPacketSetShader = 0x42,
  kPacketConstants = 0x43,
  kPacketLists = 0x44,
  kPacketPixelProgram = 0x45,
  kPacketCreatePixelShader = 0x46,
  kPacketDeletePixelShader = 0x47,
  kPacketStageConstants = 0x48,
  kPacketBumpMatrix = 0x49,
  kPacketUploadStream = 0x50,
  kPacketSelectContext = 0x51,  // by one of its two keys
  kPacketCopyPixels = 0x52,
  kPacketFills = 0x53,
  kPacketDoubledTransforms = 0x201,
};

// kPacketStates. What isn't here is Direct3D's, in kPacketRenderStates.
enum ClientState : uint32_t {
  kStateOneColour = 1,  // highlights go into the first colour
  kStateTwoSided = 2,   // backs are lit with their own material
  kStateNormalise = 4,
  kStateBackFaces = 5,  // which those are: a D3DCULL
  kStateSourceBlend = 9,
  kStateSourceBlendAlpha,
  kStateDestinationBlend,
  kStateDestinationBlendAlpha,
  kStateLinePattern = 13,
  kStateShaderByHandle = 18,
  kStatePixelShaderOn = 19,
  kStatePixelShader = 20,
  kStateSlopeBias = 21,
  kStateDepthBias = 22,
  kStatePointOffset = 23,
  kStateEdgeOffset,
  kStateSolidOffset,
  kStateFogTable = 26,
  kStatePointSize = 27,
};
// kPacketSamplerStates, with the stage in the low half
enum ClientSamplerState : uint32_t {
  kSamplerGenerated = 1,   // a bit for each coordinate that doesn't come with the vertex
  kSamplerSource = 2,      // four states: a ClientCoordinates for each
  kSamplerLastLevel = 6,
  kSamplerLeastLevel,
  kSamplerMostLevel,
  kSamplerAnisotropy,
  kSamplerDepthCompare = 10,  // four words
  kSamplerTexture = 14,
};
// The texture matrix has the planes of the first two.
enum ClientCoordinates : uint32_t { kObjectPlane = 1, kEyePlane, kSphereMap, kReflectionMap = 5, kNormalMap };

struct ClientClear {
  uint32_t flags, colour;  // of a Direct3D clear; bit 4: the resource below is filled, too
  float depth;
  uint32_t stencil;
  RECTL area;  // in the window
  uint32_t fillValue, unused[4], fillResource;
};
static_assert(sizeof(ClientClear) == 56);

// A vertex: codes of what it has, the streams of that, and a byte for each: where it lies, in dwords, or 255 for
// "behind the others".
struct ClientVertexInput {
  uint32_t words[7];
  bool operator==(const ClientVertexInput& other) const {
    uint32_t differences = 0;
    for (uint32_t i = 0; i < 7; ++i) differences |= words[i] ^ other.words[i];
    return !differences;
  }
};
// The vertices follow, filled up to whole words.
struct ClientVertices {
  uint32_t kind;
  ClientVertexInput input;
  uint32_t count, hasFence, fence, unused;
};
static_assert(sizeof(ClientVertices) == 48);

// Each is followed by `words` dwords: four for each range, the first two or the last two of which count, by the
// buffer's choice.
struct ClientRangeDraw { uint32_t source, words, kind, hasFence, fence, offset; };
struct ClientRange { uint32_t start, end, otherStart, otherEnd; };
enum ClientRangeSource : uint32_t {
  kRangeOfVertices = 0x0C000000,
  kRangeOfIndices16 = 0x18000000,
  kRangeOfIndices32 = 0x1C000000
};
struct ClientIndexedDraw { uint32_t unused, count, kind, stream, indexBytes, offset; };
// Commands for the engine that the program has put into its buffer. The last 16 bytes run once, behind all others.
struct ClientBufferRange { uint32_t kind, start, end, otherStart, otherEnd, isLarger; };
// The same with a place for stream 0. With hasDescriptors two words follow, the second of which is their number, and
// three words for each.
struct ClientOffsetRange { uint32_t kind, start, end, offset, otherStart, otherEnd, otherOffset, hasDescriptors; };
// `words` dwords follow: what all vertices of this replay have in stream 1.
struct ClientReplay { uint32_t list, words; };
struct ClientListPart { uint32_t unused, kind, first, end; };
static_assert(sizeof(ClientOffsetRange) == 32 && sizeof(ClientListPart) == 16);
static_assert(sizeof(ClientRangeDraw) == 24 && sizeof(ClientIndexedDraw) == 24 && sizeof(ClientBufferRange) == 24);

// CombinerProgramDesc says what becomes of a pixel: the texture reads come first, then the stages. 255 is a source
// without a register.
struct ClientCombinerInput { uint32_t source, mapping, component; };
struct ClientCombinerHalf {
  uint32_t operation, target, scale, saturates;
  ClientCombinerInput inputs[3];
};
struct ClientStageConstant { uint32_t isSet; float values[4]; };
struct ClientCombinerStage {
  ClientCombinerHalf colour;
  uint32_t hasAlpha;  // 1; else alpha is made like the colours
  ClientCombinerHalf alpha;
  ClientStageConstant constants[2];
};
struct ClientTextureRead { uint32_t operation, isOn, sourceCount, sources[3], size, value, unused[2]; };
struct CombinerProgramDesc {
  uint32_t stageCount;
  ClientCombinerStage stages[10];
  uint32_t hasSizes, readCount;
  ClientTextureRead reads[4];
  uint32_t unused[8];
};
static_assert(sizeof(CombinerProgramDesc) == 1684);
struct ClientPixelConstant { uint32_t constant, stage; float values[4]; };
struct ClientBumpMatrix { uint32_t unit; float matrix[4]; };

// Which of the material's colours are those of the vertices.
enum ClientFace : uint32_t { kFaceFront = 1, kFaceBack = 2, kFaceBoth = 3 };
enum ClientMaterialColour : uint32_t {
  kColourAmbient = 1,
  kColourDiffuse,
  kColourSpecular,
  kColourEmission,
  kColourAmbientAndDiffuse
};
struct ClientColourMaterial { uint32_t face, colour; };  // without a face none

// Rows lie behind each other, in the buffer or in the client's own memory.
struct ClientTextureUpload {
  uint32_t buffer, : 32;  // all ones: from the source
  uint32_t address, : 32;
  uint32_t deviceAddress, : 32;
  uint32_t source, destination;  // resources
  ClientBox box;  // of the destination
  uint32_t level, face, : 32, isClients;
};
static_assert(sizeof(ClientTextureUpload) == 72);

// The target is computed out of what the texture units read, as far as the resource's bytes reach.
struct ClientFill { uint32_t resource, level, face; };

// ---- Windows --------------------------------------------------------------------------------------------------------

// kEscapeFollowWindow
struct ClientFollowWindow {
  uint32_t purpose = 1, : 32;
  uint32_t window = 0, : 32;
  uint32_t isWhole = 0;      // nothing ever covers it
  uint32_t keepsPixels = 0;  // what the head's programs have drawn for it moves with it
  uint32_t isOffScreen = 0;
};
static_assert(sizeof(ClientFollowWindow) == 28);

// kEscapeOpenGlInfo; the request is a zero word.
struct ClientNameReply { uint32_t version, driverVersion; WCHAR name[262]; };
static_assert(sizeof(ClientNameReply) == 532);
