// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import type { ModalPanel } from "../../../types/overlay.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { InlineKeyboard } from "../overlay/inline-keyboard.ts";
import { awaitDialog } from "./await-dialog.ts";
import { typeIntoDialog } from "./type-into-dialog.ts";

function openPage() {
  onTestFinished(() => document.body.replaceChildren());
  const message = document.body.appendChild(document.createElement("textarea"));
  message.focus();
  const insert = vi.fn();
  Object.assign(document, { execCommand: insert });
  const isTaken = (key: string) => {
    const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
    message.dispatchEvent(event);
    return event.defaultPrevented;
  };
  return { insert, isTaken, message };
}

test("what is typed waits for the dialog, until the user presses into another field", async () => {
  const { insert, isTaken, message } = openPage();
  typeIntoDialog(() => true);
  expect(isTaken("a")).toBe(true);
  message.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  expect(isTaken("b")).toBe(false);

  const dialog = document.body.appendChild(document.createElement("div"));
  dialog.setAttribute("role", "dialog");
  dialog.appendChild(document.createElement("input")).focus();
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
  const shortcut = { borrowedKeyboard: { relay: null } } as AppRuntime["shortcut"];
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
