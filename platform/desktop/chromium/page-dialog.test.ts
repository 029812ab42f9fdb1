// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { type DialogEvent, installPageDialogs } from "./page-dialog.ts";

test("a page that asks again and again can be silenced until it shows another document", () => {
  installPageDialogs();
  const { showPageDialog } = globalThis as unknown as {
    showPageDialog(frame: HTMLElement, event: DialogEvent): void;
  };
  const frame = document.body.appendChild(document.createElement("div"));
  const answers: string[] = [];
  const ask = () => {
    const dialog = { ok: () => answers.push("ok"), cancel: () => answers.push("cancel") };
    const question = { messageType: "confirm", messageText: "Really?", dialog };
    showPageDialog(frame, Object.assign(new Event("dialog"), question) as unknown as DialogEvent);
  };
  const buttons = () => Array.from(document.querySelectorAll<HTMLElement>(".ask button"));
  const labels = () => buttons().map(({ textContent }) => textContent);

  ask();
  expect(labels()).toEqual(["Cancel", "OK"]);
  buttons()[1]?.click();
  ask();
  expect(labels()).toEqual(["Don't ask again", "Cancel", "OK"]);
  // The first button is now the silencing one. It closes the dialog unconfirmed, which gives the
  // first "cancel".
  buttons()[0]?.click();
  ask();
  // A silenced frame is cancelled before a dialog is built, so the second "cancel" comes without
  // buttons.
  expect(labels()).toEqual([]);
  expect(answers).toEqual(["ok", "cancel", "cancel"]);

  // The new document lifts the silence, but the frame still counts as one that has asked before,
  // so three buttons appear and not two.
  frame.dispatchEvent(new Event("loadcommit"));
  ask();
  expect(labels()).toHaveLength(3);
});
