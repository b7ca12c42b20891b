/*
 * Subscribers write their names into one string, which shows who was told and in what order. The
 * answer to an event decides whether a subscriber stays, and hub and subscribers detach from each
 * other when either is destroyed.
 */
#include "driver/core/event_hub.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string calls;

struct Subscriber : CEventSubscriber {
  Subscriber(char name, uint32_t answer) : name(name), answer(answer) {}
  uint32_t Notify(CPdev*, const void*, CSurface*) override {
    calls += name;
    return answer;
  }
  char name;
  uint32_t answer;
};

TEST(EventHub, WhoAnswersZeroSeesOneEvent) {
  CEventHub hub;
  Subscriber a('a', 0), b('b', 1), c('c', 0), flips('f', 1);
  for (Subscriber* each : {&a, &b, &c}) ASSERT_TRUE(EventHubSubscribe2(&hub, each));
  ASSERT_TRUE(EventHubSubscribe(&hub, HubEvent::PrimaryFlip, &flips));
  // A subscriber that is still attached can't be added twice.
  EXPECT_FALSE(EventHubSubscribe2(&hub, &a));

  calls.clear();
  EventHubNotify2(&hub, nullptr, nullptr);
  EXPECT_EQ(calls, "abc");
  EventHubNotify2(&hub, nullptr, nullptr);
  EventHubNotify5(&hub, nullptr, nullptr);
  // Only b answered 1, so it alone hears the second event; f follows from its own.
  EXPECT_EQ(calls, "abcbf");
  // Its answer of 0 has already removed it, which also lets it subscribe again.
  EXPECT_FALSE(EventHubUnsubscribe(&a));
  EXPECT_TRUE(EventHubSubscribe2(&hub, &a));
}

TEST(EventHub, HubAndSubscribersMayGoInAnyOrder) {
  Subscriber survivor('s', 1);
  {
    CEventHub hub;
    ASSERT_TRUE(EventHubSubscribe(&hub, HubEvent::Blt, &survivor));
    {
      Subscriber shortLived('x', 1);
      ASSERT_TRUE(EventHubSubscribe(&hub, HubEvent::Blt, &shortLived));
    }
    calls.clear();
    EventHubNotify3(&hub, nullptr, nullptr);
    EXPECT_EQ(calls, "s");
  }
  // The hub cleared this when it went, so the survivor's end won't touch a dead hub.
  EXPECT_EQ(survivor.hub, nullptr);
}

}  // namespace
