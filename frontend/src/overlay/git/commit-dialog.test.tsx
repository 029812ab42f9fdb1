// @vitest-environment happy-dom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CommitDialogProps } from "#shared/runtime/files/git/commit-dialog-props.ts";
import { CommitDialog } from "./commit-dialog.tsx";

let root: Root;
/**
 * The actions the dialog has sent, in order. Tests empty it midway to look at the next step alone.
 */
let heard: { type: string }[];
/**
 * The props last drawn. draw merges into them and open starts again from blank, so a test passes
 * just what differs.
 */
let shown: CommitDialogProps;

const file = (path: string, staged = true) => ({ path, status: "M", staged });
const conflict = (path: string, conflictMarkerCount: number) => {
  return { path, status: "UU", conflictMarkerCount };
};

/**
 * Everything is ready for a commit except the message: three staged files, verified, with nothing
 * under way. a.ts is selected, and the arrows start from there.
 */
const blank: CommitDialogProps = {
  files: [file("a.ts"), file("docs/Readme.txt"), file("README.md")],
  branch: "main",
  message: "",
  committing: false,
  selectedFile: "a.ts",
  outcome: null,
  diffPicture: null,
  diffNote: null,
  diff: null,
  diffContent: null,
  diffTruncated: false,
  diffLoading: false,
  verified: true,
  error: null,
  syncAction: {
    mode: "fetch",
    icon: "fetch",
    displayLabel: "Fetch",
    ahead: 0,
    behind: 0,
    busy: false,
    disabled: false,
  },
  syncDropdownActions: [],
  operation: null,
  bodyMode: "changes",
  conflictFiles: [],
  mergedFiles: [],
  unsavedFiles: [],
  allConflictsResolved: false,
  versions: [],
  shownVersion: "file",
  branches: [],
  branchFilter: "",
  branchesLoading: false,
  branchSwitching: null,
  branchError: null,
  branchSelectedIdx: 0,
  history: [],
  historyLoading: false,
  historyError: null,
  selectedHistorySha: null,
};

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  heard = [];
  root = createRoot(document.body.appendChild(document.createElement("div")));
});

afterEach(async () => {
  await act(async () => root.unmount());
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

/** Also follows the choice of a file, as the dialog's opener does. */
async function draw(props: Partial<CommitDialogProps>) {
  shown = { ...shown, ...props };
  const onAction = (action: { type: string; path?: string }) => {
    heard.push(action);
    // The selected file is a prop, so without this a second ArrowDown would start from the same
    // file as the first.
    if (action.type === "select-file") void draw({ selectedFile: action.path });
  };
  await act(async () =>
    root.render(<CommitDialog {...shown} onAction={onAction} onDismiss={() => {}} />),
  );
}

const open = (props: Partial<CommitDialogProps> = {}) => {
  shown = blank;
  return draw(props);
};

/** As in "ctrl+Enter"; the key goes to what has the focus. */
async function press(...keys: string[]) {
  for (const pressed of keys) {
    // "ctrl+Enter" splits and reverses to "Enter" and "ctrl", and plain "Enter" leaves the
    // modifier undefined.
    const [key = "", modifier] = pressed.split("+").reverse();
    const init = { key, ctrlKey: modifier === "ctrl", bubbles: true, cancelable: true };
    // One act for each key, so that the focus and props one key changes are in place for the next.
    await act(async () => {
      (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent("keydown", init));
    });
  }
}

const element = (selector: string) => document.querySelector(selector) as HTMLElement;
const row = (path: string) => element(`[data-path="${path}"]`);
const click = (target: Element, init: MouseEventInit = {}) =>
  act(async () => {
    target.dispatchEvent(new MouseEvent("click", { bubbles: true, ...init }));
  });
const button = (text: string) =>
  [...document.querySelectorAll("button")].find((one) => one.textContent?.startsWith(text)) ??
  expect.fail(`no button "${text}"`);

// Each case is a name, what differs from blank, and the types of the actions expected. The message
// of one blank counts as none.
test.each<[string, Partial<CommitDialogProps>, string[]]>([
  ["a message and files", { message: "Fix" }, ["commit"]],
  ["no message", { message: " " }, []],
  ["no files", { message: "Fix", files: [file("a.ts", false)] }, []],
  ["a commit under way", { message: "Fix", committing: true }, []],
  ["files that are not known yet", { message: "Fix", verified: false }, []],
  [
    "conflicts",
    { message: "Fix", bodyMode: "conflicts", conflictFiles: [conflict("a.ts", 2)] },
    [],
  ],
  [
    "solved conflicts",
    { message: "Fix", bodyMode: "conflicts", allConflictsResolved: true },
    ["commit-merge"],
  ],
])("with %s, Control+Enter commits what it should", async (_, props, types) => {
  await open(props);
  await press("ctrl+Enter");
  expect(heard.map(({ type }) => type)).toEqual(types);
});

test("a side of a conflict is looked at, and chosen", async () => {
  await open({
    bodyMode: "conflicts",
    conflictFiles: [conflict("a.ts", 1)],
    mergedFiles: [{ path: "b.ts", status: "M", isMerged: true }],
    versions: ["file", "ours", "theirs"],
    shownVersion: "theirs",
  });
  await click(button("Yours"));
  await click(button("Use this version"));
  // The test's opener doesn't follow show-version, so theirs is still the version shown when the
  // second button is clicked, and solve names that one.
  expect(heard).toEqual([
    { type: "show-version", version: "ours" },
    { type: "solve", version: "theirs" },
  ]);
  // From the last conflict the arrow goes on into the merged files.
  await press("ArrowDown");
  expect(heard.at(-1)).toEqual({ type: "select-file", path: "b.ts" });
});

test("files are ticked by the keyboard, alone and together", async () => {
  const files = [file("a.ts"), file("b.ts", false), file("c.ts")];
  await open({ files });
  // From a.ts the arrows reach b.ts and c.ts; the third is at the end and sends nothing.
  await press("ArrowDown", "ArrowDown", "ArrowDown", "Enter");
  expect(heard).toEqual([
    { type: "select-file", path: "b.ts" },
    { type: "select-file", path: "c.ts" },
    { type: "toggle-file", path: "c.ts" },
  ]);
  heard = [];
  // With a mixed selection a blank ticks what is missing: a.ts and c.ts are staged already, so
  // b.ts alone is toggled.
  await press("ctrl+a", " ");
  expect(heard).toEqual([{ type: "toggle-file", path: "b.ts" }]);
  heard = [];
  // a.ts belongs to the selection, so its box acts for all three files. The files prop hasn't
  // changed, and b.ts is toggled again.
  await click(element('[data-path="a.ts"] [role="checkbox"]'));
  expect(heard).toEqual([{ type: "toggle-file", path: "b.ts" }]);
  heard = [];
  await click(row("a.ts"));
  await click(row("b.ts"), { shiftKey: true });
  // c.ts lies outside the selected a.ts and b.ts, so its box toggles it alone and leaves those two
  // selected.
  await click(element('[data-path="c.ts"] [role="checkbox"]'));
  expect(heard.at(-1)).toEqual({ type: "toggle-file", path: "c.ts" });
  expect([...document.querySelectorAll('[data-path][aria-selected="true"]')]).toHaveLength(2);
});

test("a key that belongs to a field or a button does nothing to the files", async () => {
  await open();
  element("textarea").focus();
  await press("/", "Enter", " ", "ArrowDown", "ctrl+a");
  button("History").focus();
  await press("Enter", " ");
  expect(heard).toEqual([]);
});

test.each([
  ["a message", "", ["W", " "]],
  ["on in a message that was begun earlier", "Change", [" "]],
])("who types without a field writes %s, and no blank unticks a file", async (_, message, keys) => {
  await open({ message });
  // "W" moves the focus to the message, so the blank after it lands there. Only keydown is sent,
  // which enters no text, so no action is heard.
  await press(...keys);
  expect(document.activeElement).toBe(element("textarea"));
  expect(heard).toEqual([]);
});

test("the filter narrows what the arrows reach, until Escape", async () => {
  await open();
  await press("/");
  const filter = document.activeElement as HTMLInputElement;
  // React overrides value on the element to track it. Setting it through the prototype goes round
  // that, or React would see no change and ignore the input event.
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
  await act(async () => {
    set?.call(filter, "readme");
    filter.dispatchEvent(new Event("input", { bubbles: true }));
  });
  expect([...document.querySelectorAll("[data-path]")]).toHaveLength(2);
  // a.ts is filtered out, so the first arrow takes the first match, and the third finds no more.
  await press("ArrowDown", "ArrowDown", "ArrowDown");
  expect(heard).toEqual([
    { type: "select-file", path: "docs/Readme.txt" },
    { type: "select-file", path: "README.md" },
  ]);
  // The first Escape empties the filter; the next one, with nothing to clear, closes.
  await press("Escape");
  expect([...document.querySelectorAll("[data-path]")]).toHaveLength(3);
  await press("Escape");
  expect(heard.at(-1)).toEqual({ type: "close" });
});

test("the branches stay until the switch is over, and when it has failed", async () => {
  const branches = [
    { name: "main", current: true },
    { name: "feature/x", current: false },
  ];
  await open({ branches, branchSelectedIdx: 1 });
  const isOpen = () => element('[placeholder="Find branch..."]') !== null;
  await click(button("main"));
  await press("Enter");
  expect(heard.at(-1)).toEqual({ type: "switch-branch", branchName: "feature/x" });
  expect(isOpen()).toBe(true);
  await draw({ branchSwitching: "feature/x" });
  // The switch has ended, but with an error, so the list stays open to show it; ending without one
  // at the last draw closes it.
  await draw({ branchSwitching: null, branchError: "Failed to switch branch" });
  expect(element('[role="alert"]').textContent).toBe("Failed to switch branch");
  await draw({ branchSwitching: "feature/x", branchError: null });
  await draw({ branchSwitching: null });
  expect(isOpen()).toBe(false);
});
