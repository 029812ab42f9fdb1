/*
 * Passes links from one transport subscription to the page's subscribers, or queues them while
 * there are none.
 */
import type { BridgeTransport } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { OpenFromOsEvent } from "#shared/types/shell-bridge.ts";
import { subscribe } from "./calls.ts";

type Subscriber = (event: OpenFromOsEvent) => void;

/** Listens from now on, and keeps the links that come while the page has no subscriber. */
export function createOpenFromOSSubscription(transport: BridgeTransport) {
  // Filled only while nobody listens, so the first subscriber gets the whole queue in order.
  const pending: OpenFromOsEvent[] = [];
  const subscribers = new Set<Subscriber>();

  subscribe<OpenFromOsEvent>(transport, "browser:openFromOS", (event) => {
    if (subscribers.size === 0) pending.push(event);
    // The copy keeps this round unchanged when a subscriber joins or leaves during it.
    for (const subscriber of [...subscribers]) attempt(() => subscriber(event));
  });

  return (subscriber: Subscriber): (() => void) => {
    subscribers.add(subscriber);
    // The splice empties the queue before the first link is handed out.
    for (const event of pending.splice(0)) attempt(() => subscriber(event));
    return () => void subscribers.delete(subscriber);
  };
}
