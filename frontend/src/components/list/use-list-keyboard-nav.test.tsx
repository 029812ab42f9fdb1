// @vitest-environment happy-dom

import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { useListKeyboardNav } from "./use-list-keyboard-nav.ts";

type Options = Parameters<typeof useListKeyboardNav<string>>[0];

/**
 * Three places that keep their keys: a text field, an element that handles the key itself, and a
 * menu.
 */
function List(options: Options) {
  useListKeyboardNav(options);
  return (
    <>
      <input />
      <button type="button" onKeyDown={(event) => event.preventDefault()} />
      <div role="menu" />
    </>
  );
}

function drawList(options: Partial<Options>) {
  // Takes both the chosen ids and the scrolled indexes, in the order of the calls: a move to "b"
  // leaves "b", 1.
  const moves: unknown[] = [];
  // In the document, because the hook listens on the window and a key pressed here has to bubble
  // up to it.
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  // Rendered at once, so that a test can press a key straight after.
  flushSync(() =>
    root.render(
      <List
        items={["a", "b", "c"]}
        selectedId="a"
        getId={String}
        onSelect={(id) => moves.push(id)}
        virtualizer={{ scrollToIndex: (index) => moves.push(index) }}
        {...options}
      />,
    ),
  );
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  return { moves, host };
}

const press = (target: Element | null, init: KeyboardEventInit) =>
  target?.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }));

// Each row is a key, the options that differ, and the moves expected. From "a", "k" gives (0 - 1 +
// 3) % 3 = 2, so "c"; with a selection that is gone, "j" starts from -1 and gives 0, so "a".
test.each<[KeyboardEventInit, Partial<Options>, unknown[]]>([
  [{ key: "ArrowDown" }, {}, ["b", 1]],
  [{ key: "k" }, {}, ["c", 2]],
  [{ key: "j" }, { selectedId: "c" }, ["a", 0]],
  [{ key: "ArrowUp" }, { selectedId: null }, ["c", 2]],
  [{ key: "j" }, { selectedId: "gone" }, ["a", 0]],
  [{ key: "j" }, { items: [] }, []],
  [{ key: "j" }, { enabled: false }, []],
  [{ key: "k", ctrlKey: true }, {}, []],
])("%j with %j moves to %j", (key, options, expected) => {
  const { moves, host } = drawList(options);
  press(host, key);
  expect(moves).toEqual(expected);
});

test("leaves text fields, menus and other lists their keys", () => {
  const { moves, host } = drawList({});
  for (const name of ["input", "button", "[role=menu]"])
    press(host.querySelector(name), { key: "j" });
  expect(moves).toEqual([]);
});
