/*
 * Sends DdGetDriverInfo requests in buffers of chosen lengths, and checks the bytes, the size and
 * the result that come back. Start has to run first: it loads the session and gives the device a
 * mode list of its own. Ask sends one GUID, and Ask2 writes the header of a newer request into the
 * buffer and goes through Ask. Both leave the reply in the shared `answer`, which the next request
 * overwrites, so tests look at it right away.
 */
#include "driver/ddvideo/driver_info.h"

#include <cstring>

#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"
#include "tests/session/session.h"

namespace {

class DriverInfo : public testing::Test {
 protected:
  // Options must be set before Load. `driver` keeps the pointer that the device had, because a
  // test may take it away.
  void Start(const std::vector<std::pair<const char*, uint32_t>>& options = {}) {
    for (auto& [key, value] : options) session.miniport.SetOption(key, value);
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    session.Pdev()->aggregate->extendedModeCount = std::size(modes);
    session.Pdev()->aggregate->extendedModes = modes;
    session.Pdev()->enabled = 1;
    driver = session.Pdev()->ddDriver;
  }
  // Puts back the DirectDraw driver object that a test may have set to null, so the session ends
  // with the one it started with. If no head was enabled, there is no device to restore.
  void TearDown() override {
    if (!session.heads[0]) return;
    session.Pdev()->enabled = 0;
    session.Pdev()->ddDriver = driver;
  }

  // The caller's buffer is exactly as long as it says. In `data` before and after.
  DWORD Ask(const GUID& guid, std::vector<uint8_t>& data) {
    answer = {};
    answer.dhpdev = session.heads[0]->Pdev();
    answer.guidInfo = guid;
    answer.dwExpectedSize = data.size();
    answer.lpvData = data.data();
    // A value that no block has as its size, so a reply that leaves it untouched is noticed.
    answer.dwActualSize = 0xABCD;
    return DdGetDriverInfo(&answer);
  }
  HRESULT Ask2(DWORD type, std::vector<uint8_t>& data, DWORD value = 0) {
    const DWORD request[] = {0, D3DGDI2_MAGIC, type, 1000, value};  // the size in the header is nobody's promise
    // The header takes 16 bytes and `value` the four after it. A shorter buffer gets only the part
    // that fits. The reply is written over the request in the same bytes.
    std::memcpy(data.data(), request, std::min(sizeof request, data.size()));
    EXPECT_EQ(Ask(GUID_GetDriverInfo2, data), DDHAL_DRIVER_HANDLED);
    return answer.ddRVal;
  }

  Session session;
  CDdDriver* driver = nullptr;
  D3DDISPLAYMODE modes[1] = {{640, 480, 60, 22}};
  DD_GETDRIVERINFODATA answer;
};

// Copies the word because the buffer holds bytes of no particular alignment. The caller must see
// to it that offset + 4 lies within the data.
DWORD WordAt(const std::vector<uint8_t>& data, size_t offset) {
  DWORD word;
  std::memcpy(&word, data.data() + offset, 4);
  return word;
}

}  // namespace

TEST_F(DriverInfo, CopiesTheBlocks) {
  Start({{"DirectX.VPEEnable", 1}});
  struct Case {
    GUID guid;
    uint32_t bytes;
    const void* block;
  };
  const Case cases[] = {
      {GUID_D3DCallbacks, 140, &driver->d3dCallbacks},
      {GUID_D3DCaps, 192, &driver->d3dDriverData},
      {GUID_D3DCallbacks2, 28, &driver->d3dCallbacks2},
      {GUID_D3DCallbacks3, 24, &driver->d3dCallbacks3},
      {GUID_D3DExtendedCaps, 116, &driver->d3dExtendedCaps},
      {GUID_Miscellaneous2Callbacks, 24, &driver->miscellaneous2Callbacks},
      {GUID_ZPixelFormats, 132, &driver->depthFormats},
      {GUID_NonLocalVidMemCaps, 52, &driver->nonLocalVidMemCaps},
      {GUID_DDMoreSurfaceCaps, 40, &driver->moreSurfaceCaps},
      {GUID_MotionCompCallbacks, 48, &driver->motionCompCallbacks},
      {GUID_VideoPortCallbacks, 72, &driver->videoPortCallbacks},
      {GUID_VideoPortCaps, 72, &driver->videoPortCaps},
      {GUID_KernelCallbacks, 16, &driver->kernelCallbacks},
      {GUID_KernelCaps, 12, &driver->kernelCaps},
  };
  uint8_t mark = 0;
  // Each block is filled with a byte of its own, from 1 to 14, so a copy from the wrong block
  // can't match.
  for (const Case& test : cases) std::memset(const_cast<void*>(test.block), ++mark, test.bytes);
  for (const Case& test : cases) {
    SCOPED_TRACE(test.bytes);
    // One buffer with four bytes to spare, one that fits and one that is too short. The spare
    // bytes must keep their 0xEE.
    for (uint32_t room : {test.bytes + 4, test.bytes, 8u}) {
      std::vector<uint8_t> data(room, 0xEE);
      const uint32_t copied = std::min(room, test.bytes);
      EXPECT_EQ(Ask(test.guid, data), DDHAL_DRIVER_HANDLED);
      EXPECT_EQ(answer.ddRVal, DD_OK);
      // The full size is told even when only 8 bytes were copied, except for
      // GUID_DDMoreSurfaceCaps, which tells what it copied.
      EXPECT_EQ(answer.dwActualSize, test.guid == GUID_DDMoreSurfaceCaps ? copied : test.bytes);
      EXPECT_EQ(std::memcmp(data.data(), test.block, copied), 0);
      EXPECT_TRUE(room <= test.bytes || data[test.bytes] == 0xEE);
    }
  }
  EXPECT_EQ(driver->nonLocalVidMemCaps.dwSize, 8u);  // as long as the last copy
}

TEST_F(DriverInfo, NamesItsCallbacks) {
  Start();
  // The type of the second argument sets the length of the buffer. The argument is a copy that is
  // overwritten with the reply and returned.
  auto ask = [this](const GUID& guid, auto callbacks) {
    std::vector<uint8_t> data(sizeof callbacks);
    Ask(guid, data);
    EXPECT_EQ(answer.ddRVal, DD_OK);
    EXPECT_EQ(answer.dwActualSize, sizeof callbacks);
    std::memcpy(&callbacks, data.data(), sizeof callbacks);
    EXPECT_EQ(callbacks.dwSize, sizeof callbacks);
    return callbacks;
  };
  const auto miscellaneous = ask(GUID_MiscellaneousCallbacks, DD_MISCELLANEOUSCALLBACKS{});
  EXPECT_EQ(miscellaneous.dwFlags, 1u);
  EXPECT_EQ(miscellaneous.GetAvailDriverMemory, &DdGetAvailDriverMemory);
  const auto colour = ask(GUID_ColorControlCallbacks, DD_COLORCONTROLCALLBACKS{});
  EXPECT_EQ(colour.dwFlags, 1u);
  EXPECT_EQ(colour.ColorControl, &DdColorControl);
  const auto kernel = ask(GUID_NTCallbacks, DD_NTCALLBACKS{});
  EXPECT_EQ(kernel.dwFlags, 2u);
  DD_SETEXCLUSIVEMODEDATA exclusive = {};
  // An error is set first, so DD_OK afterwards shows that the callback itself wrote the result.
  exclusive.ddRVal = DDERR_CURRENTLYNOTAVAIL;
  EXPECT_EQ(kernel.SetExclusiveMode(&exclusive), DDHAL_DRIVER_HANDLED);
  EXPECT_EQ(exclusive.ddRVal, DD_OK);

  // This one comes from the caller.
  answer.guidInfo = GUID_D3DParseUnknownCommandCallback;
  // Called without Ask, which would put a buffer here. The pointer itself is the information, and
  // the driver keeps it as it is. The device is still the one from the last Ask.
  answer.lpvData = &exclusive;
  DdGetDriverInfo(&answer);
  EXPECT_EQ(driver->parseUnknownCommand, &exclusive);
}

// Nothing is read or written behind a buffer, however short: it ends where its memory does.
TEST_F(DriverInfo, StaysInEveryBuffer) {
  Start({{"DirectX.VPEEnable", 1}});
  for (const GUID& guid :
       {GUID_MiscellaneousCallbacks, GUID_NonLocalVidMemCaps, GUID_NTPrivateDriverCaps, GUID_DDMoreSurfaceCaps,
        GUID_D3DCallbacks, GUID_ColorControlCallbacks, GUID_NTCallbacks, GUID_KernelCaps}) {
    for (uint32_t bytes = 1; bytes < 60; ++bytes) {
      std::vector<uint8_t> data(bytes);
      EXPECT_EQ(Ask(guid, data), DDHAL_DRIVER_HANDLED);
    }
  }
  // Lengths below 20 cut the header or its value short. Results don't matter here, only that the
  // request is handled within its buffer.
  for (DWORD type = 0; type < 40; ++type) {
    for (uint32_t bytes = 1; bytes < 60; ++bytes) {
      std::vector<uint8_t> data(bytes);
      Ask2(type, data);
    }
  }
  // One byte less than the structure is refused.
  std::vector<uint8_t> heap(sizeof(DD_UPDATENONLOCALHEAPDATA) - 1);
  Ask(GUID_UpdateNonLocalHeap, heap);
  EXPECT_EQ(answer.ddRVal, DDERR_CURRENTLYNOTAVAIL);
}

TEST_F(DriverInfo, AnswersOnlyWhatTheBoardOffers) {
  Start({{"DirectX.DxVaSupport", 2}});
  std::vector<uint8_t> data(200);
  for (const GUID& guid : {GUID_MotionCompCallbacks, GUID_VideoPortCallbacks, GUID_VideoPortCaps, GUID_KernelCallbacks,
                           GUID_KernelCaps, MakeGuid(1, 2), GUID_DDStereoMode}) {
    // The call counts as handled even if the answer is no; the refusal is in ddRVal. Only a device
    // that isn't enabled, at the end of the test, gives DDHAL_DRIVER_NOTHANDLED.
    EXPECT_EQ(Ask(guid, data), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(answer.ddRVal, DDERR_CURRENTLYNOTAVAIL);
  }

  // Until there is a DirectDraw driver object, whoever needs it gets the same answer; the rest works.
  session.Pdev()->ddDriver = nullptr;
  Ask(GUID_D3DCaps, data);
  EXPECT_EQ(answer.ddRVal, DDERR_CURRENTLYNOTAVAIL);
  EXPECT_EQ(Ask2(D3DGDI2_TYPE_GETD3DCAPS9, data), DDERR_CURRENTLYNOTAVAIL);
  Ask(GUID_NTPrivateDriverCaps, data);
  EXPECT_EQ(answer.ddRVal, DD_OK);
  EXPECT_EQ(WordAt(data, 4), 3u);

  session.Pdev()->enabled = 0;
  EXPECT_EQ(Ask(GUID_NTPrivateDriverCaps, data), DDHAL_DRIVER_NOTHANDLED);
}

TEST_F(DriverInfo, NewerRequestsStayInTheirBuffer) {
  Start();
  MiniportShared& shared = session.miniport.Shared();
  // The group's number takes the low 8 bits of the first two and the low 16 of the third: 0xA1,
  // 0xB2 and 0x3C3D make 0xA1B23C3D, as the table expects.
  shared.adapterGroupHigh = 0x1A1;
  shared.adapterGroupMiddle = 0x2B2;
  shared.adapterGroupLow = 0x33C3D;
  struct Case {
    DWORD type, value;
    uint32_t least, actual;  // bytes of the buffer that are needed, and told
    uint32_t offset, word;   // one word of the answer
  };
  // Offsets count from the start of the buffer, header included. The extended mode begins at 20,
  // after 16 bytes of header and the index, so its height, 480, is at 24.
  const Case cases[] = {
      {D3DGDI2_TYPE_GETFORMATCOUNT, 0, 20, 24, 16, driver->formatCount},
      {D3DGDI2_TYPE_GETFORMAT, 1, 52, 52, 28, D3DFMT_X8R8G8B8},
      {D3DGDI2_TYPE_DXVERSION, 0x900, 20, 24, 16, 0x900},
      {D3DGDI2_TYPE_GETEXTENDEDMODECOUNT, 0, 20, 24, 16, 1},
      {D3DGDI2_TYPE_GETEXTENDEDMODE, 0, 36, 36, 24, 480},
      {D3DGDI2_TYPE_GETADAPTERGROUP, 0, 20, 28, 16, 0xA1B23C3D},
      {D3DGDI2_TYPE_GETDDIVERSION, 0, 20, 24, 16, 4},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.type);
    std::vector<uint8_t> data(test.least);
    EXPECT_EQ(Ask2(test.type, data, test.value), DD_OK);
    EXPECT_EQ(answer.dwActualSize, test.actual);
    EXPECT_EQ(WordAt(data, test.offset), test.word);
    // One byte less than needed must be refused, although the size in the header still says 1000.
    std::vector<uint8_t> tooShort(test.least - 1);
    EXPECT_EQ(Ask2(test.type, tooShort, test.value), DDERR_CURRENTLYNOTAVAIL);
  }
  // The version that the runtime told in the table's request stays in this global.
  EXPECT_EQ(DirectXVersion, 0x900u);

  // Capabilities overwrite the header, as far as they fit.
  for (auto [type, bytes] : {std::pair{D3DGDI2_TYPE_GETD3DCAPS8, 212u}, {D3DGDI2_TYPE_GETD3DCAPS9, 304u}}) {
    // Just room for the header. The capabilities start at byte 0, so Caps2, their fourth word, is
    // at 12, where the header had its size. The full 212 or 304 bytes are told all the same.
    std::vector<uint8_t> data(16);
    EXPECT_EQ(Ask2(type, data), DD_OK);
    EXPECT_EQ(answer.dwActualSize, bytes);
    EXPECT_EQ(WordAt(data, 12), driver->d3dCaps8.Caps2);
  }

  std::vector<uint8_t> data(52);
  // Indices start at 0, so formatCount is the first one past the end. A very large index must fail
  // too, and of extended modes there is only number 0.
  EXPECT_EQ(Ask2(D3DGDI2_TYPE_GETFORMAT, data, driver->formatCount), DDERR_CURRENTLYNOTAVAIL);
  EXPECT_EQ(Ask2(D3DGDI2_TYPE_GETFORMAT, data, 0x01000000), DDERR_CURRENTLYNOTAVAIL);
  EXPECT_EQ(Ask2(D3DGDI2_TYPE_GETEXTENDEDMODE, data, 1), DDERR_CURRENTLYNOTAVAIL);
  EXPECT_EQ(Ask2(0x22, data), DDERR_CURRENTLYNOTAVAIL);
  // Too short to hold even the magic word, so the request can't be recognised and is refused.
  std::vector<uint8_t> noHeader(4, 0xFF);
  Ask(GUID_GetDriverInfo2, noHeader);
  EXPECT_EQ(answer.ddRVal, DDERR_CURRENTLYNOTAVAIL);
}
