/*
 * Hands what the client's page says about the keyboard to the window it came from: a whole report
 * goes to `reportedViews`, the narrower calls go straight to `focusReconciler`.
 */
import type { FocusReport } from "#shared/types/focus.ts";
import type { Shell } from "../shell.ts";
import type { FocusOwnerKey } from "./window-focus-controller.ts";

/** By which the client's page says where the keyboard belongs. */
export function registerFocusRoutes({ calls }: Shell) {
  calls.registerWindowIpcOneWay<FocusReport>(
    "focus:reportState",
    ({ reportedViews }, _, state) =>
      state && reportedViews.syncBrowserVisibilityFromRendererState(state),
  );
  calls.registerWindowIpcOneWay("focus:workHere", ({ focusReconciler }) =>
    focusReconciler.workIn("tovaneApp"),
  );
  // Anything but a literal `true`, a missing value included, settles as not taken.
  calls.registerWindowIpcOneWay<boolean>("focus:settle", ({ focusReconciler }, _, isTaken) =>
    focusReconciler.settle(isTaken === true),
  );
  calls.registerWindowIpc<string | null>("focus:writeOn", ({ focusReconciler }, _, view) =>
    focusReconciler.writeOn(view as FocusOwnerKey | null),
  );
}
