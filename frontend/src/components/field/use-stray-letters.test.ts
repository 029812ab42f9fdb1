// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { findFirstWords } from "#shared/runtime/ground/page/first-words.ts";
import { typeIntoDialog } from "#shared/runtime/ground/page/type-into-dialog.ts";
import { storeWriting } from "#shared/runtime/workspace/panes/writing-on.ts";
import { runtime } from "../../runtime.ts";
import { followStrayLetters } from "./use-stray-letters.ts";

// Has to run first in this file: the module sets up its writing place once, and only that first
// call clears what an earlier page stored.
test("a copy of this browser tab does not begin where the user was writing before the last reload", () => {
  sessionStorage.clear();
  storeWriting(null);
  expect(sessionStorage.length).toBe(1);
  onTestFinished(followStrayLetters());
  expect(sessionStorage.length).toBe(0);
});

/** Signed in, but without a message box yet. */
function openPage() {
  // The message box counts as present only for a signed-in user.
  const isSignedIn = vi.spyOn(runtime.session, "isLoggedInAsUser", "get").mockReturnValue(true);
  onTestFinished(() => isSignedIn.mockRestore());
  onTestFinished(followStrayLetters());
  const button = document.createElement("button");
  document.body.replaceChildren(button);
  onTestFinished(() => document.body.replaceChildren());
  // A focused button takes no letters, so what is pressed on it is stray.
  button.focus();
  // The listener sits on the window, so the event has to bubble.
  const press = (key: string) =>
    button.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  return { button, press };
}

test("a letter that comes before the message box waits for that, with its accent", () => {
  const { button, press } = openPage();
  // "Dead" is the key of an accent that still waits for its letter, so the focus must not move
  // yet.
  press("Dead");
  expect(document.activeElement).toBe(button);
  press("ê");
  expect(document.activeElement).toBe(findFirstWords());
});

test("what is typed while a popover opens that has no field is for the message box", async () => {
  const { press } = openPage();
  const insert = vi.fn();
  Object.assign(document, { execCommand: insert });
  typeIntoDialog(() => true);
  press("a");
  const popover = document.body.appendChild(document.createElement("div"));
  popover.role = "dialog";
  popover.appendChild(document.createElement("button")).focus();
  // The insertion doesn't come at once, hence the wait.
  await vi.waitFor(() => expect(insert.mock.calls).toEqual([["insertText", false, "a"]]));
  expect(document.activeElement).toBe(findFirstWords());
});

test.each([
  ["conversation", "chat"],
  ["tab", "work"],
] as const)("a press in a frame of the region %s makes the pane %s active", (region, pane) => {
  openPage();
  // Starts from the opposite pane, or the test would pass without any change.
  runtime.panes.setActivePane(pane === "chat" ? "work" : "chat");
  onTestFinished(() => runtime.panes.setActivePane("chat"));
  document.body.innerHTML = `<div data-region="${region}"><iframe srcdoc=''></iframe></div>`;
  document.querySelector("iframe")?.focus();
  // The page learns of a press in a frame only by losing focus, so the handler looks at which
  // frame is the active element.
  window.dispatchEvent(new Event("blur"));
  expect(runtime.panes.activePaneId).toBe(pane);
});
