/*
 * Builds the focus part of the bridge around one shared value, the press count of the latest view
 * that arrived. Each report carries that count, which shows how far the page had followed when it
 * spoke.
 */
import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { FocusBridge, FocusReport } from "#shared/types/focus.ts";
import { request, subscribe } from "./calls.ts";

export function createFocusApi(transport: BridgeTransport): FocusBridge {
  // Stays 0 until the first view arrives.
  let pressCount = 0;
  subscribe<Pick<FocusReport, "pressCount">>(transport, "focus:view", (press) => {
    pressCount = press.pressCount;
  });
  return {
    reportState: (state) => {
      // The count comes after the spread, so it wins over one in the state.
      const report: FocusReport = { ...state, pressCount };
      transport.message("focus:reportState", report);
    },
    workHere: () => transport.message("focus:workHere"),
    settle: (isTaken) => transport.message("focus:settle", isTaken),
    borrow: (key) => transport.message("focus:borrow", key),
    // Listening starts before the message, or the keys it calls for could arrive unheard.
    onLent: (listener) => {
      const stop = subscribe(transport, "focus:lent", listener);
      // Keys may have come while the page was loading.
      transport.message("focus:awaitLent");
      return stop;
    },
    onFocusOmnibox: (listener) => subscribe(transport, "tovane:focus-omnibox", listener),
    onView: (listener) => subscribe(transport, "focus:view", listener),
    writeOn: (view) => request(transport, "focus:writeOn", view),
  };
}
