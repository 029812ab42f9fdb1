// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { SelectOptionList } from "./select-option-list.tsx";
import type { SelectPanelOption } from "./select-options.ts";

/**
 * Both ends are disabled, so going round has to skip two options in a row, and only February and
 * March can be chosen.
 */
const months: SelectPanelOption[] = [
  { value: "jan", label: "January", disabled: true },
  { value: "feb", label: "February" },
  { value: "mar", label: "March", subtitle: "The third" },
  { value: "apr", label: "April", disabled: true },
];

afterEach(() => {
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

async function drawList(options = months, searchPlaceholder: string | null = "Search...") {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Callbacks meant for the next frame run at once, so that their effects fall inside act and can
  // be checked straight after it.
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => run());
  // Choices and dismissals go into one list, so a test checks their order too.
  const heard: unknown[] = [];
  const container = document.body.appendChild(document.createElement("div"));
  await act(async () =>
    createRoot(container).render(
      <SelectOptionList
        options={options}
        value="mar"
        searchPlaceholder={searchPlaceholder}
        anchorWidth={100}
        onAction={({ value }) => heard.push(value)}
        onDismiss={() => heard.push("dismiss")}
      />,
    ),
  );
  // Is null when the list is drawn without a search, whatever the cast says; press and type need
  // the search, while the other helpers do not.
  const search = container.querySelector("input") as HTMLInputElement;
  return {
    heard,
    labels: () => Array.from(container.querySelectorAll("[role=option]"), (row) => row.textContent),
    highlighted: () => container.querySelector("[data-highlighted]")?.textContent,
    press: (key: string, more: KeyboardEventInit = {}) =>
      act(async () => {
        const init = { key, bubbles: true, cancelable: true, ...more };
        // Sent to the search even after an arrow has moved the focus to an option. It reaches the
        // handler on the outer element by bubbling.
        search.dispatchEvent(new KeyboardEvent("keydown", init));
      }),
    type: (text: string) =>
      act(async () => {
        // React puts a value setter of its own on the input to remember the last value. Going
        // through the prototype's setter passes that by, so the input event counts as a change and
        // onChange runs.
        const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
        set?.call(search, text);
        search.dispatchEvent(new Event("input", { bubbles: true }));
      }),
  };
}

test("moves over the options that can be chosen, round the ends", async () => {
  const list = await drawList();
  expect(list.highlighted()).toBe("February");
  await list.press("ArrowDown");
  expect(list.highlighted()).toBe("MarchThe third");
  // From March at index 2 the steps try 3 and 0, both disabled, and stop at 1, February.
  await list.press("ArrowDown");
  expect(list.highlighted()).toBe("February");
  await list.press("ArrowUp");
  // Ends a word that is being composed, and chooses nothing.
  await list.press("Enter", { isComposing: true });
  expect(list.heard).toEqual([]);
  await list.press("Enter");
  expect(list.heard).toEqual(["mar", "dismiss"]);
});

test("finds options by label, value and subtitle", async () => {
  const list = await drawList();
  // Spaces around the search and its case do not matter, and the match is in the subtitle alone.
  await list.type(" THIRD ");
  expect(list.labels()).toEqual(["MarchThe third"]);
  expect(list.highlighted()).toBe("MarchThe third");
  await list.type("feb");
  expect(list.labels()).toEqual(["February"]);
  // Nothing matches, so Enter finds no option at the highlighted index and neither a choice nor a
  // dismissal is heard.
  await list.type("none");
  await list.press("Enter");
  expect(list.heard).toEqual([]);
});

test("chooses nothing from options that are all disabled", async () => {
  const list = await drawList(months.map((option) => ({ ...option, disabled: true })));
  // No index qualifies, so the highlight stays at 0, and Enter then meets a disabled option.
  await list.press("ArrowDown");
  await list.press("Enter");
  expect(list.heard).toEqual([]);
});

test.each([
  ["Search...", "INPUT"],
  [null, "February"],
])("gives the keyboard to the search, or without one to an option", async (search, focused) => {
  await drawList(months, search);
  // An input has no text content, so its tag name is compared; an option is known by its text.
  const { textContent, tagName } = document.activeElement ?? {};
  expect(textContent || tagName).toBe(focused);
});
