// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { DesktopTerminalStore } from "#shared/runtime/computers/terminal/desktop-terminal-store.ts";
import { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { runtime } from "../../runtime.ts";
import { TerminalTabView } from "./terminal-tab-view.tsx";

test("who chooses a place at once writes for its shell from then on, and chooses anew if none starts", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(runtime.panes, "isActivePaneTab").mockReturnValue(true);
  // The view hands the keyboard only to a tab that is both shown and in the active pane, so both
  // answers are fixed to true.
  vi.spyOn(runtime.panes, "isTabShown").mockReturnValue(true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  // The tree is unmounted first, while the fake timers and mocks it was drawn with are still in
  // place.
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  const store = new DesktopTerminalStore(runtime);
  // Starting takes 1000 ms of fake time and then yields null, which stands for no shell having
  // started.
  store.startAt = () => new Promise((resolve) => setTimeout(resolve, 1000, null));
  const place = { sessionId: "", computerId: "", computerLabel: "" };
  const config = { type: "terminal", phase: "picking", ...place } as const;
  const tab = new TerminalTab("t", config, runtime, store);
  act(() => root.render(<TerminalTabView tab={tab} />));
  // Moves the fake clock inside `act`, so that effects and focus changes have settled before the
  // focused element's label is read.
  const fieldAfter = async (ms: number) => {
    await act(() => vi.advanceTimersByTimeAsync(ms));
    return document.activeElement?.getAttribute("aria-label");
  };
  const search = await fieldAfter(20);
  act(() => void tab.choose({} as never));
  // The waits add up to 0, 20 and 999 ms after the choice, the last being just before the start
  // ends.
  const fields = [await fieldAfter(0), await fieldAfter(20), await fieldAfter(979)];
  expect(fields).toEqual(Array(3).fill("Terminal input"));
  // One more millisecond reaches 1000, the start fails, and the search field has the keyboard
  // again.
  expect(await fieldAfter(1)).toBe(search);
});
