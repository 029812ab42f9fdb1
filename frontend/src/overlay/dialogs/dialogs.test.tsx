// @vitest-environment happy-dom

import { act, type ReactElement } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { noLosses } from "#shared/types/shell-dialogs.ts";
import { useIsUnread } from "../../components/button/use-second-click-guard.ts";
import { ConfirmDialog, type ConfirmDialogFields } from "./confirm-dialog.tsx";
import { PickerDialog } from "./picker-dialog.tsx";
import { QuitDialog } from "./quit-dialog.tsx";

let root: Root;
let container: HTMLElement;
/**
 * The actions that the dialog has sent in the running test, in order.
 */
let heard: unknown[];

/**
 * The arrow function looks up heard when it is called, so this one shared object also fills the
 * new array that beforeEach assigns.
 */
const callbacks = { onAction: (action: unknown) => heard.push(action), onDismiss() {} };

beforeEach(() => {
  // Has to come before a dialog mounts, so that the timers it starts run on the clock that pass()
  // moves.
  vi.useFakeTimers();
  // React expects this flag where act() is used and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  heard = [];
  container = document.body.appendChild(document.createElement("div"));
  root = createRoot(container);
});

afterEach(async () => {
  // Unmounting comes before the real timers return, so that cleanups clear their timers on the
  // same fake clock that started them.
  await act(async () => root.unmount());
  document.body.replaceChildren();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Renders into the same root each time, so a second call within a test updates the mounted dialog
 * instead of opening a new one. The 20 ms let short timers started by the render run out.
 */
async function draw(dialog: ReactElement) {
  await act(async () => root.render(dialog));
  await pass(20);
}

const confirm = (fields: Partial<ConfirmDialogFields>) =>
  draw(<ConfirmDialog title="Delete?" confirmLabel="Delete" {...fields} {...callbacks} />);

const pass = (ms: number) => act(async () => vi.advanceTimersByTime(ms));

/**
 * Compares only the start, since a button's text may go on with a countdown or a key, as in
 * "Delete (2)" or "DeleteEnter". Without a match the result is undefined, in spite of the cast.
 */
const button = (label: string) =>
  Array.from(container.querySelectorAll("button")).find(({ textContent }) =>
    textContent?.startsWith(label),
  ) as HTMLButtonElement;

/**
 * React puts its own value setter on the input element to track changes. Calling the prototype's
 * setter goes round it, so React sees a new value when the input event arrives; a plain assignment
 * would be taken as no change.
 */
async function type(text: string) {
  const input = container.querySelector("input") as HTMLInputElement;
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
  await act(async () => {
    set?.call(input, text);
    input.dispatchEvent(new Event("input", { bubbles: true }));
  });
}

/**
 * The key goes to whatever has the focus, so these tests also depend on the dialog having put the
 * focus in the right place.
 */
const press = (key: string, more: KeyboardEventInit = {}) =>
  act(async () => {
    const init = { key, bubbles: true, cancelable: true, ...more };
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", init));
  });

/**
 * The smallest user of useIsUnread, to test that guard beside a dialog that has a countdown of its
 * own.
 */
const Question = () => (
  <button type="button" disabled={useIsUnread()}>
    Allow
  </button>
);

test("what has waited behind another tab takes a press only a moment after it is in view", async () => {
  await draw(
    <>
      <ConfirmDialog title="Delete?" confirmLabel="Delete" holdSeconds={1} {...callbacks} />
      <Question />
    </>,
  );
  const areClosed = () => [button("Delete").disabled, button("Allow").disabled];
  await pass(1500);
  expect(areClosed()).toEqual([false, false]);
  // Both waits start again here: after 900 ms the two buttons are still closed, and the next 100
  // ms complete the second that opens them.
  await act(async () => document.dispatchEvent(new Event("visibilitychange")));
  await pass(900);
  expect(areClosed()).toEqual([true, true]);
  await pass(100);
  expect(areClosed()).toEqual([false, false]);
});

test("opens the button when the text is typed and the time is over", async () => {
  // A hold of 1.5 seconds is shown as 2, because only whole seconds are counted. The text typed
  // below differs from the wanted one in case, apostrophe and a trailing space, and still has to
  // match.
  await confirm({ confirmMatch: "L’Été", holdSeconds: 1.5 });
  expect(button("Delete").textContent).toBe("Delete (2)");
  await type("l'été ");
  // Pressed during the countdown; the check for an empty list further down shows that it confirmed
  // nothing.
  await press("Enter");
  await pass(1000);
  expect(button("Delete").textContent).toBe("Delete (1)");
  await pass(1000);
  expect(button("Delete").textContent).toBe("DeleteEnter");

  for (const almost of ["Blu", "B lue"]) {
    await type(almost);
    expect(button("Delete").disabled).toBe(true);
    await press("Enter");
  }
  await type("l'été ");
  // Enter with Shift, or while an input method is composing, must not count as an answer even
  // though the button is open.
  await press("Enter", { shiftKey: true });
  await press("Enter", { isComposing: true });
  expect(heard).toEqual([]);
  await press("Enter");
  expect(heard).toEqual([{ type: "confirm" }]);

  // Another text to match is another question, even in the same mounted dialog: the count is back
  // at 2 and the field is empty.
  await confirm({ confirmMatch: "Green", holdSeconds: 1.5 });
  expect(button("Delete").textContent).toBe("Delete (2)");
  expect(container.querySelector("input")?.value).toBe("");
});

test("answers nothing while an answer is carried out, and gives the keyboard back", async () => {
  await confirm({ secondaryLabel: "Keep", loading: true });
  for (const element of container.querySelectorAll("button")) element.click();
  expect(heard).toEqual([]);
  await confirm({ secondaryLabel: "Keep", loading: false });
  expect(document.activeElement).toBe(button("Cancel"));
});

test("moves between the answers with the arrow keys, round the ends", async () => {
  // The answers form a ring of Delete, Cancel and Keep: from Delete, two steps right end on Keep,
  // and two steps left lead back.
  await confirm({ secondaryLabel: "Keep", autoFocus: "confirm" });
  const focused = [];
  for (const key of ["ArrowRight", "ArrowRight", "ArrowLeft", "ArrowLeft"]) {
    await press(key);
    focused.push(document.activeElement?.textContent);
  }
  expect(focused).toEqual(["Cancel", "Keep", "Cancel", "DeleteEnter"]);
});

test("the arrow keys and the pointer lead to the option that Enter takes", async () => {
  const options = ["a", "b"].map((id) => ({ id, label: id }));
  await draw(<PickerDialog title="Pick" options={options} {...callbacks} />);
  const focused = [document.activeElement?.textContent];
  for (const key of ["ArrowDown", "ArrowDown", "ArrowUp", "ArrowUp"]) {
    await press(key);
    focused.push(document.activeElement?.textContent);
  }
  // Unlike in the confirm dialog, the ends hold: the second ArrowDown stays on "b" and the second
  // ArrowUp on "a".
  expect(focused).toEqual(["a", "b", "b", "a", "a"]);
  await act(async () => button("b").dispatchEvent(new Event("pointermove", { bubbles: true })));
  expect(document.activeElement).toBe(button("b"));
  await press("Escape");
  expect(heard).toEqual([{ type: "cancel" }]);
});

// The last column is the wording that comes right before both the list of terminals and the list
// of downloads, as the two end under the same condition.
test.each([
  [1, "Quit Tovane Ctrl+Q", "The window opens again with the next start.", "end now"],
  [
    3,
    "Close window ↵",
    "All 3 windows will close. They open again with the next start.",
    'end only with "Quit Tovane"',
  ],
])("asks about %d open windows", async (windowCount, focused, message, end) => {
  await draw(<QuitDialog {...{ windowCount, ...noLosses }} {...callbacks} />);
  expect(document.activeElement?.textContent).toBe(focused);
  expect(container.textContent).toContain(message);
  // With nothing to lose, no section about losses may appear. The cut-off "ownloads" matches the
  // word with a capital or a small first letter.
  expect(container.textContent).not.toMatch(/Terminals|lost|ownloads|drive/);
  const losses = {
    endingShells: ["sleep 1000"],
    typedPages: ["Guest book"],
    downloads: ["film.mkv"],
    uploads: ["plan.pdf"],
    windowCount,
  };
  await draw(<QuitDialog {...losses} {...callbacks} />);
  expect(container.textContent).toContain(`${end}:\nsleep 1000`);
  expect(container.textContent).toContain("lost:\nGuest book");
  expect(container.textContent).toContain(`${end}:\nfilm.mkv`);
  expect(container.textContent).toContain("drive:\nplan.pdf");
});
