// @vitest-environment happy-dom
import { act, type ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { createInlineOverlayBridge } from "#shared/runtime/ground/overlay/inline-overlay-bridge.ts";
import { watchWriting } from "#shared/runtime/ground/page/writing-pause.ts";
import { installMemoryBridge } from "#shared/runtime/platforms/bridge/memory-bridge.ts";
import type { ModalPanel } from "#shared/types/overlay.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { AutoLoginPrompt } from "../../components/tree/computer/auto-login-prompt.tsx";
import { runtime } from "../../runtime.ts";
import { DevErrorPanelStore } from "./dev-error-panel-store.ts";
import { CommandPaletteHost } from "./palette-hosts.tsx";
import { ReleaseNotes } from "./release-notes.tsx";
import { TabCloseConfirmHost } from "./store-dialog-hosts.tsx";

/** Plays the page that draws panels, and the user before it. */
function screen() {
  // React expects this flag wherever act is used, and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The bridge has two ends: the app's code talks to the shell, while the test holds the host and
  // answers as the panel page would.
  const { shell, host } = createInlineOverlayBridge();
  installMemoryBridge({ overlay: shell });
  // One object is filled in place, so a test that has taken it out of the result keeps seeing the
  // latest fields. Until a panel opens it has no id.
  const panel = {} as ModalPanel;
  const opened = new Set<string>();
  host.onOpenPanel((spec) => {
    Object.assign(panel, spec);
    opened.add(spec.id);
  });
  host.onUpdatePanel((patch) => Object.assign(panel, patch));
  const root = createRoot(document.createElement("div"));
  const close = (panelId: string) =>
    act(() => host.emit({ type: "panel:close", panelId, reason: "escape" }));
  // The root goes first, so that no mounted component answers the closing events that follow. Each
  // id that was opened is closed, also one that the test has closed before.
  onTestFinished(() => {
    act(() => root.unmount());
    for (const id of opened) close(id);
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });
  return {
    panel,
    draw: (view: ReactElement) => act(() => root.render(view)),
    // The id is read at the time of the press, so the action goes to the panel that was opened
    // last.
    press: (type: string) =>
      act(() => host.emit({ type: "panel:action", panelId: panel.id, action: { type } })),
    dismiss: () => close(panel.id),
  };
}

/**
 * Swaps a store of the shared runtime and puts the real one back, so the next test does not meet
 * the fake.
 */
function fake(name: "panes" | "updates", store: object) {
  const real = runtime[name];
  Object.assign(runtime, { [name]: store });
  onTestFinished(() => void Object.assign(runtime, { [name]: real }));
}

// Cancel has the keyboard unless it is hidden or there is a third button. The last row shows that
// a text to type comes before the hidden cancel button.
test.each([
  [{}, "cancel"],
  [{ hideCancel: true }, "confirm"],
  [{ secondaryLabel: "Later" }, "confirm"],
  [{ hideCancel: true, confirmMatch: "Home" }, "input"],
])("a prompt with %j gives the keyboard to %s", (fields, autoFocus) => {
  const { draw, panel } = screen();
  draw(<ConfirmPrompt title="Sure?" {...fields} onConfirm={() => {}} onCancel={() => {}} />);
  expect(panel.contentProps).toMatchObject({ autoFocus });
});

test("a busy prompt is locked, and tells of its panel's end only afterwards", () => {
  const { draw, panel, dismiss } = screen();
  const answers = { onConfirm() {}, onCancel: vi.fn() };
  draw(<ConfirmPrompt title="Sure?" {...answers} />);
  // Drawn into the same root, the prompt stays mounted and only its panel is patched.
  draw(<ConfirmPrompt title="Sure?" loading {...answers} />);
  expect(panel.locked).toBe(true);
  dismiss();
  // The panel has gone, but the answer is held back while the prompt is loading, and comes once
  // when loading ends.
  expect(answers.onCancel).not.toHaveBeenCalled();
  draw(<ConfirmPrompt title="Sure?" {...answers} />);
  expect(answers.onCancel).toHaveBeenCalledOnce();
});

test("a question that comes by itself waits for who is writing", async () => {
  // Just the clock and setTimeout are faked, which leaves the other timers real.
  vi.useFakeTimers({ toFake: ["performance", "setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(watchWriting());
  const { draw, panel } = screen();
  // The key press counts as writing, so the prompt drawn next must not open yet.
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "a" }));
  draw(<ConfirmPrompt title="Failed to push" onConfirm={() => {}} onCancel={() => {}} />);
  expect(panel.id).toBeUndefined();
  // The async variant also lets promises settle between the timers.
  await act(() => vi.advanceTimersByTimeAsync(500));
  expect(panel.id).toBeDefined();
});

test("a refused login is told of, also when its dialog was closed meanwhile", async () => {
  const { draw, press } = screen();
  // The refusal is a resolved false, not a rejected promise.
  const setup = { configureAutoLogin: async () => false };
  const card = { id: "mac", osUsername: "anna", panel: { actions: { setup } } };
  // Closing puts an empty span in the prompt's place, so the prompt is unmounted by the time its
  // answer comes.
  draw(<AutoLoginPrompt card={card as never} onClose={() => draw(<span />)} />);
  press("submit");
  press("close");
  // The answer arrives in a later microtask, after both presses have returned.
  await vi.waitFor(() =>
    expect(runtime.toast.messages).toMatchObject([
      { message: expect.stringContaining("Failed to configure") },
    ]),
  );
});

test("a tab that still runs something has three answers, also beside the pane in use", () => {
  const { draw, panel, press, dismiss } = screen();
  const ran: string[] = [];
  const labels = { cancel: "Cancel", default: "Keep running", destructive: "Kill terminal" };
  const options = Object.entries(labels).map(([kind, label]) => ({
    kind,
    label,
    // Each option records its own label, so the order of the answers can be read off at the end.
    run: () => ran.push(label),
  }));
  const activeCloseConfirm = { tab: { id: "tab" }, confirm: { title: "Close?", options } };
  const chat = { tabs: { activeCloseConfirm: null } };
  // The active pane asks nothing and the second one does, so the host has to look beyond the
  // active pane.
  fake("panes", { activePane: chat, all: [chat, { tabs: { activeCloseConfirm } }] });
  draw(<TabCloseConfirmHost />);
  expect(panel.contentProps).toMatchObject({
    cancelLabel: "Keep running",
    confirmLabel: "Kill terminal",
  });
  // The fake store keeps its question, so the prompt stays and all three answers can be given in
  // turn. The cancel button keeps the terminal running, and only the dismissal runs the option of
  // kind "cancel".
  press("cancel");
  press("confirm");
  dismiss();
  expect(ran).toEqual(["Keep running", "Kill terminal", "Cancel"]);
});

/**
 * Opens the palette over a focused text field. The field needs the keyboard before the palette is
 * drawn, because the palette notes on mounting which place to give it back to.
 */
function openPalette() {
  const page = screen();
  const { actions } = runtime;
  onTestFinished(() => act(() => actions.closePalette()));
  // An own property hides the session's real value, and has to be configurable so that it can be
  // deleted afterwards.
  Object.defineProperty(runtime.session, "isLoggedIn", { value: true, configurable: true });
  onTestFinished(() => void Reflect.deleteProperty(runtime.session, "isLoggedIn"));
  // The palette's host loads the list when it prepares, which this test setup keeps from
  // happening.
  vi.spyOn(actions, "loadList").mockReturnValue();
  const message = document.body.appendChild(document.createElement("textarea"));
  onTestFinished(() => message.remove());
  message.focus();
  act(() => actions.open());
  page.draw(<CommandPaletteHost />);
  return { ...page, actions, message };
}

test("the palette's button opens it also when nobody has heard yet that it was closed", () => {
  const { actions, dismiss, panel } = openPalette();
  const { id } = panel;
  act(() => actions.openAnew());
  const next = panel.id;
  // The old id is put back so that dismiss reports the end of the first panel, after the second
  // has opened.
  panel.id = id;
  dismiss();
  expect([next === id, actions.isOpen]).toEqual([false, true]);
});

test.each([
  ["gives the keyboard back to the message", false],
  ["gives it to nobody once the user's space has gone", true],
])("the palette %s", async (_, isLost) => {
  const { actions, message } = openPalette();
  const { chat } = runtime.panes;
  // The palette has blurred the field on mounting, which leaves the body as the active element.
  expect(document.activeElement).toBe(document.body);
  if (isLost)
    chat.leaveLostSpace({ id: "a", identifier: "a", name: "A", createdAt: 1, updatedAt: 1 });
  act(() => actions.closePalette());
  // The keyboard is given back in a microtask and again in timeouts. The wait lets these pass, so
  // that the second case shows that none of them took the focus.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(document.activeElement === message).toBe(!isLost);
  window.dispatchEvent(new Event("pointerdown"));
});

test("Done and Escape close the notes of an update, which may wait to be installed", () => {
  const { draw, panel, press, dismiss } = screen();
  const ran: string[] = [];
  fake("updates", {
    releaseNotesModalKind: "pre",
    // Recorded as well, so the final list shows that neither way of closing installs the update.
    applyUpdate: () => ran.push("apply"),
    closeReleaseNotes: () => ran.push("close"),
  });
  draw(<ReleaseNotes />);
  // The fake has no notes, so the fallback text appears.
  expect(panel.contentProps?.body).toBe("No release notes available for this version.");
  press("close");
  dismiss();
  expect(ran).toEqual(["close", "close"]);
});

test("a developer sees the latest error, and can copy it", () => {
  const { panel, press, dismiss } = screen();
  vi.useFakeTimers();
  const copyToClipboard = vi.fn();
  const store = new DevErrorPanelStore({ copyToClipboard });
  store.init();
  store.report(new Error("first"));
  // A fixed stack makes the copied text predictable.
  store.report(Object.assign(new TypeError("second"), { stack: "trace" }), { source: "a.ts:1" });
  expect(panel.contentProps?.message).toBe("second");

  // The copies come at 0 and 1000 ms and the mark is checked at 1000 and 2000 ms. The first copy's
  // 1500 ms would be over by the second check, so the mark holds only if the timer was restarted.
  for (const _ of [1, 2]) {
    press("copy");
    vi.advanceTimersByTime(1000);
    expect(panel.contentProps?.copied).toBe(true);
  }
  // Now 2500 ms have passed, which is 1500 ms after the second copy.
  vi.advanceTimersByTime(500);
  expect(panel.contentProps?.copied).toBe(false);
  expect(copyToClipboard).toHaveBeenLastCalledWith("TypeError: second\nat a.ts:1\n\ntrace");
  // The closing comes from the panel's side and reaches the store through the listener that init
  // has added.
  dismiss();
  expect(store.current).toBeNull();
});
