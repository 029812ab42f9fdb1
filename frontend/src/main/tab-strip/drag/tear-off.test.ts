// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { TabsBridge } from "#shared/types/tab-drag.ts";
import type { RowDrag } from "../../../components/row-drag/row-drag.ts";
import { runtime } from "../../../runtime.ts";
import type { DraggedItems } from "./dragged-items.ts";
import { TearOff } from "./tear-off.ts";

// Releases the pointer while `startDrag` is still unanswered, then lets it fail: the keyboard must
// be held in between and given back after.
test("what is typed after a quick drop is for the tab, also while that has yet to leave", async () => {
  const { borrowedKeyboard } = runtime.shortcut;
  const drop = vi.fn();
  borrowedKeyboard.relay = { drop, replay() {}, sendOn() {} };
  onTestFinished(() => {
    borrowedKeyboard.relay = null;
  });
  // `PointerFollower` holds the keyboard on a drop only if the document has the focus.
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  // Replaced by the resolver once `startDrag` is called, so the test chooses when the shell
  // answers.
  let refuse = (_: { ok: false; error: string }) => {};
  const startDrag = vi.fn(
    () =>
      new Promise<Parameters<typeof refuse>[0]>((resolve) => {
        refuse = resolve;
      }),
  );
  const bridge = { startDrag, onTearOffEnded: () => () => {} } as Partial<TabsBridge>;
  const drag = { floating: { current: null }, abort() {} } as unknown as RowDrag<DraggedItems>;
  const { tabs } = runtime.panes.work;
  const tab = { id: "a", type: "thread", config: {}, displayTitle: "" } as unknown as OpenTab;

  document.body.innerHTML = "<div data-region=tabs><b></b></div>";
  const chip = document.querySelector("b") as HTMLElement;
  const tearOff = new TearOff(bridge as TabsBridge, tabs);
  const moveTo = (clientX: number, clientY: number) => {
    const move = new PointerEvent("pointermove", { clientX, clientY });
    // The event is handed over directly and never dispatched, so it has no target of its own.
    Object.defineProperty(move, "target", { value: chip });
    return tearOff.takeOver(drag, { tabs: [tab] }, move);
  };
  // The bar lies at the upper left, and has no size here.
  expect([moveTo(200, 40), moveTo(0, 41)]).toEqual([false, true]);
  // Packing the tabs and three frames come first.
  await vi.waitFor(() => expect(startDrag).toHaveBeenCalled());
  expect(borrowedKeyboard.isUndecided).toBe(false);
  window.dispatchEvent(new PointerEvent("pointerup"));
  expect(borrowedKeyboard.isUndecided).toBe(true);

  // `leave` now answers false, so `run` calls `giveUp`, which drops the relayed keys and ends the
  // hold.
  refuse({ ok: false, error: "gone" });
  await vi.waitFor(() => expect(borrowedKeyboard.isUndecided).toBe(false));
  expect(drop).toHaveBeenCalledOnce();
});
