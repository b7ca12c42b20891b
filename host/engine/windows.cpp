/*
 * Keeps the windows and the followers that drivers attach to them, and reports changes by
 * callback. EngCreateWnd only enters a follower; the first report comes with the next Tell,
 * usually at the end of the escape that created it. Moves, closing and escapes hold changes
 * throughout, callbacks included, whereas lists is held just while the lists are read or altered.
 * Code that needs both takes changes first.
 */
#include "host/engine/windows.h"

#include <algorithm>
#include <list>
#include <mutex>

#include "host/engine/clip.h"
#include "host/engine/inside.h"

namespace host {

// The driver holds the address of object, and services find the follower by it. A std::list keeps
// that address fixed while others come and go.
struct Window::Follower {
  WNDOBJ object = {};
  Clip visible;
  uint32_t window;
  WNDOBJCHANGEPROC callback;
  bool isNew = true;
};

namespace {

// One change or escape at a time. The lists have a lock of their own, because drivers let windows go at other times,
// too.
std::recursive_mutex changes;
std::mutex lists;
std::vector<Window*> windows;
std::list<Window::Follower> followers;
// Handles go up by 2, the first being 0x10012.
uint32_t lastHandle = 0x10010;

Window::Follower& Find(const WNDOBJ* object, const char* service) {
  std::lock_guard guard(lists);
  for (auto& follower : followers)
    if (&follower.object == object) return follower;
  Stop(service, "is given no followed window");
}

void Drop(const WNDOBJ* object, const char* service) {
  std::lock_guard guard(lists);
  Return(Lent::Window, object, service);
  followers.remove_if([=](const auto& follower) { return &follower.object == object; });
}

// Returns a copy, so that callbacks run without the lock on the lists. It isn't recursive, and a
// callback that enumerates its window takes it again in Find.
std::vector<Window::Follower*> FollowersOf(uint32_t window) {
  std::lock_guard guard(lists);
  std::vector<Window::Follower*> found;
  for (auto& follower : followers)
    if (follower.window == window && follower.callback) found.push_back(&follower);
  return found;
}

// Cuts each rectangle into at most four that don't overlap: full-width strips above and below,
// then what is left and right between them. {0, 0, 10, 10} without {2, 3, 5, 6} leaves {0, 0, 10,
// 3}, {0, 6, 10, 10}, {0, 3, 2, 6} and {5, 3, 10, 6}.
std::vector<RECTL> Without(const std::vector<RECTL>& region, const RECTL& part) {
  std::vector<RECTL> rest;
  for (const RECTL& r : region) {
    const RECTL common = Intersect(r, part);
    if (IsEmpty(common)) {
      rest.push_back(r);
      continue;
    }
    for (const RECTL& piece : {RECTL{r.left, r.top, r.right, common.top}, {r.left, common.bottom, r.right, r.bottom},
                               {r.left, common.top, common.left, common.bottom},
                               {common.right, common.top, r.right, common.bottom}}) {
      if (!IsEmpty(piece)) rest.push_back(piece);
    }
  }
  return rest;
}

}  // namespace

bool deletedFollowersAreTold = false;

Window::Window(const SURFOBJ& desktop, const RECTL& client)
    : handle_(__atomic_add_fetch(&lastHandle, 2, __ATOMIC_RELAXED)), desktop_(Bounds(desktop)), client_(client) {
  std::lock_guard guard(lists);
  windows.push_back(this);
}
Window::~Window() { Close(); }

void Window::Move(const RECTL& client) { Move(client, covered_); }
void Window::Cover(const std::vector<RECTL>& parts) { Move(client_, parts); }
void Window::Move(const RECTL& client, const std::vector<RECTL>& coveredThere) {
  std::lock_guard guard(changes);
  client_ = client;
  covered_ = coveredThere;
  Tell(false);
}

std::vector<RECTL> Window::Visible() const {
  std::vector<RECTL> visible = {Intersect(client_, desktop_)};
  for (const RECTL& part : covered_) visible = Without(visible, part);
  return visible;
}

std::unique_lock<std::recursive_mutex> Window::Hold() { return std::unique_lock(changes); }

// Works out the visible region once and gives it to the followers. With onlyNew, those that have
// been told before are passed over.
void Window::Tell(bool onlyNew) {
  const std::vector<RECTL> visible = Visible();
  for (Follower* follower : FollowersOf(handle_)) {
    if (onlyNew && !follower->isNew) continue;
    follower->isNew = false;
    follower->visible = Clip(Region(visible), client_);
    follower->object.coClient = follower->visible;
    follower->object.rclClient = client_;
    follower->callback(&follower->object, WOC_RGN_CLIENT);
  }
}

// The window leaves the list first, so that no new follower can attach while the present ones hear
// of the end. A second call, such as the destructor's, finds nothing more to tell.
void Window::Close() {
  std::lock_guard guard(changes);
  {
    std::lock_guard guard2(lists);
    std::erase(windows, this);
  }
  for (Follower* follower : FollowersOf(handle_)) {
    follower->callback(&follower->object, WOC_DELETE);
    Drop(&follower->object, "the end of a window");
  }
}

ULONG Escape(const Driver& driver, SURFOBJ& desktop, ULONG code, ULONG inputBytes, void* input, ULONG outputBytes,
             void* output) {
  std::lock_guard guard(changes);
  const ULONG result = driver.DrvEscape(&desktop, code, inputBytes, input, outputBytes, output);
  std::vector<Window*> all;
  {
    std::lock_guard guard2(lists);
    all = windows;
  }
  // Goes through a copy, since Tell takes the lock on the lists itself.
  for (Window* window : all) window->Tell(true);
  return result;
}

void ForgetWindowsOn(const SURFOBJ* desktop) {
  std::lock_guard guard(lists);
  // The entry stays without its callback, so a driver can still hand the object to EngDeleteWnd.
  for (auto& follower : followers)
    if (follower.object.psoOwner == desktop) follower.callback = nullptr;
}

}  // namespace host

using namespace host;

extern "C" {

WNDOBJ* DDICALL EngCreateWnd(SURFOBJ* pso, HWND hwnd, WNDOBJCHANGEPROC pfn, ULONG, int) {
  std::lock_guard guard(lists);
  const auto isNamed = [=](const Window* window) { return window->Handle() == hwnd; };
  const auto window = std::find_if(windows.begin(), windows.end(), isNamed);
  if (window == windows.end() || Refused()) return nullptr;
  // The same callback can't follow a window twice, but a different one gets a follower of its own.
  for (const auto& follower : followers)
    if (follower.window == (*window)->handle_ && follower.callback == pfn) return kWndTracked;
  Window::Follower& follower = followers.emplace_back();
  follower.object.psoOwner = pso;
  follower.window = (*window)->handle_;
  follower.callback = pfn;
  Lend(Lent::Window, &follower.object);
  return &follower.object;
}

void DDICALL EngDeleteWnd(WNDOBJ* pwo) {
  const Window::Follower& follower = Find(pwo, "EngDeleteWnd");
  // The callback comes before Drop, which destroys the object that it is given.
  if (deletedFollowersAreTold && follower.callback) follower.callback(pwo, WOC_DELETE);
  Drop(pwo, "EngDeleteWnd");
}

void DDICALL WNDOBJ_vSetConsumer(WNDOBJ* pwo, PVOID pvConsumer) {
  Find(pwo, "WNDOBJ_vSetConsumer").object.pvConsumer = pvConsumer;
}

// Enumerates the region of the last report, not one worked out afresh.
ULONG DDICALL WNDOBJ_cEnumStart(WNDOBJ* pwo, ULONG iType, ULONG iDirection, ULONG cLimit) {
  return CLIPOBJ_cEnumStart(&Find(pwo, "WNDOBJ_cEnumStart").visible, TRUE, iType, iDirection, cLimit);
}
BOOL DDICALL WNDOBJ_bEnum(WNDOBJ* pwo, ULONG cj, ULONG* pul) {
  return CLIPOBJ_bEnum(&Find(pwo, "WNDOBJ_bEnum").visible, cj, pul);
}

}  // extern "C"
