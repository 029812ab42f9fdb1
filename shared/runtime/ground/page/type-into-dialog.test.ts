// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { typeIntoDialog } from "./type-into-dialog.ts";

test("what is typed waits for the dialog, until the user presses into another field", async () => {
  onTestFinished(() => document.body.replaceChildren());
  const message = document.body.appendChild(document.createElement("textarea"));
  const insert = vi.fn();
  Object.assign(document, { execCommand: insert });
  typeIntoDialog(() => true);
  const isTaken = (key: string) => {
    const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
    message.dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect(isTaken("a")).toBe(true);
  message.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  expect(isTaken("b")).toBe(false);

  const dialog = document.body.appendChild(document.createElement("div"));
  dialog.setAttribute("role", "dialog");
  dialog.appendChild(document.createElement("input")).focus();
  await vi.waitFor(() => expect(insert).toHaveBeenCalledWith("insertText", false, "a"));
});
