// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import type { ModalPanel } from "../../../types/overlay.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { InlineKeyboard } from "../overlay/inline-keyboard.ts";
import { Listeners } from "../stores/listeners.ts";
import { awaitDialog } from "./await-dialog.ts";
import { typeIntoDialog } from "./type-into-dialog.ts";

function openPage() {
  onTestFinished(() => document.body.replaceChildren());
  const message = document.body.appendChild(document.createElement("textarea"));
  message.focus();
  const insert = vi.fn();
  Object.assign(document, { execCommand: insert });
  const isTaken = (key: string, ctrlKey = false) => {
    const event = new KeyboardEvent("keydown", { key, ctrlKey, bubbles: true, cancelable: true });
    message.dispatchEvent(event);
    return event.defaultPrevented;
  };
  const press = () => message.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  const showDialog = () => {
    const dialog = document.body.appendChild(document.createElement("div"));
    dialog.setAttribute("role", "dialog");
    dialog.appendChild(document.createElement("input")).focus();
  };
  const views = new Listeners<{ view: string; isComing: boolean }>();
  vi.stubGlobal("tovane", { focus: { onView: views.add } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const pressView = () => views.send({ view: "site", isComing: false });
  return { insert, isTaken, message, press, pressView, showDialog };
}

const shortcut = { borrowedKeyboard: { relay: null } } as AppRuntime["shortcut"];

test("what is typed waits for the dialog, until the user presses into another field", async () => {
  const { insert, isTaken, press, showDialog } = openPage();
  typeIntoDialog(() => true);
  expect(isTaken("a")).toBe(true);
  press();
  expect(isTaken("b")).toBe(false);

  showDialog();
  // A moment before the letters come there, a blank would press something.
  expect(isTaken(" ")).toBe(true);
  expect(insert.mock.calls).toEqual([["insertText", false, "a "]]);
});

const panel: ModalPanel = { id: "form", kind: "modal" };

test.each<[string, object | null, (keyboard: InlineKeyboard) => unknown]>([
  ["the code of its command", null, () => expect.fail()],
  ["a space for it", {}, () => false],
  ["its own code", {}, (keyboard) => keyboard.noteOpen(panel)],
])("without %s, what was typed for a dialog is where the user is", async (_, code, open) => {
  const { insert, isTaken, message } = openPage();
  const keyboard = new InlineKeyboard();
  const opening = awaitDialog({ shortcut }, Promise.resolve(code), () => open(keyboard));
  for (const key of ["a", "b", "Enter"]) expect(isTaken(key)).toBe(true);
  await opening;
  keyboard.noteEvent({ type: "panel:close", panelId: panel.id, reason: "dismiss" });
  await Promise.resolve();
  // No Enter: that would send it.
  expect(insert.mock.calls).toEqual([["insertText", false, "ab"]]);
  expect(document.activeElement).toBe(message);
  expect(isTaken("c")).toBe(false);
});

test.each<[string, (page: ReturnType<typeof openPage>) => unknown]>([
  ["presses elsewhere", ({ press }) => press()],
  ["presses Escape", ({ isTaken }) => isTaken("Escape")],
  ["opens the palette", ({ isTaken }) => isTaken("k", true)],
  ["goes on in a web page", ({ pressView }) => pressView()],
])(
  "who %s gets no late dialog, and another one nothing that was typed for it",
  async (_, leave) => {
    const page = openPage();
    const { insert, isTaken, showDialog } = page;
    const open = vi.fn();
    const opening = awaitDialog({ shortcut }, Promise.resolve({}), open);
    expect(isTaken("a")).toBe(true);
    leave(page);
    // It waits for its own code, and the one after it opens above it.
    for (const letter of ["b", "c"]) {
      typeIntoDialog(() => true);
      expect(isTaken(letter)).toBe(true);
    }
    showDialog();
    await opening;
    await vi.waitFor(() => expect(insert.mock.calls).toEqual([["insertText", false, "c"]]));
    expect(open).not.toHaveBeenCalled();
  },
);

test.each([
  ["the second press of a double click", "button", 200, true],
  ["a press on an empty place", "div", 1000, true],
  ["a press on something else", "button", 1000, false],
])("after %s (%s, %i ms) the dialog still comes: %s", async (_, name, ms, isComing) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { isTaken } = openPage();
  const open = vi.fn();
  const code = new Promise<object>((resolve) => setTimeout(resolve, 2000, {}));
  void awaitDialog({ shortcut }, code, open);
  await vi.advanceTimersByTimeAsync(ms);
  const target = document.body.appendChild(document.createElement(name));
  target.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  expect(isTaken("a")).toBe(isComing);
  await vi.advanceTimersByTimeAsync(2000);
  expect(open).toHaveBeenCalledTimes(isComing ? 1 : 0);
});

test("who goes on in a message after the longest wait gets no dialog there", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { isTaken, press } = openPage();
  const open = vi.fn();
  const code = new Promise<object>((resolve) => setTimeout(resolve, 11_000, {}));
  void awaitDialog({ shortcut }, code, open);
  await vi.advanceTimersByTimeAsync(10_000);
  press();
  expect(isTaken("a")).toBe(false);
  await vi.advanceTimersByTimeAsync(1000);
  expect(open).not.toHaveBeenCalled();
});

test("who writes in a message by then finds nothing there of a dialog that can't come", async () => {
  const { insert, isTaken, press } = openPage();
  const keyboard = new InlineKeyboard();
  keyboard.noteOpen(panel);
  expect(isTaken("a")).toBe(true);
  press();
  keyboard.noteEvent({ type: "panel:close", panelId: panel.id, reason: "dismiss" });
  await Promise.resolve();
  expect(insert).not.toHaveBeenCalled();
});
