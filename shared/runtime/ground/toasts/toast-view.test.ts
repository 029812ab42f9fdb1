/*
 * Checks how a toast is turned into the title, description and buttons that are drawn, above all
 * how a long error is split. Each case names only the fields it needs; `view` fills in the rest as
 * an error with an empty message.
 */
import { expect, test } from "vitest";
import type { ToastMessage } from "./toast-store.ts";
import { toToastView } from "./toast-view.ts";

/**
 * Once its whitespace is collapsed, the colon is at index 15, within the limit of 80, so "The
 * server said" becomes the headline.
 */
const long = "The server\n  said: ".concat("no ".repeat(40));
/**
 * Without a colon the headline is cut: 79 signs and three dots.
 */
const longWithoutColon = "a".repeat(200);

const view = (toast: Partial<ToastMessage>) => {
  const { title, description, actions } = toToastView({
    id: "toast-1",
    message: "",
    type: "error",
    duration: 0,
    ...toast,
  });
  // A button with a text to copy is shown as that text, which proves that the raw message is
  // copied, line breaks included.
  return { title, description, actions: actions.map(({ id, copyText }) => copyText ?? id) };
};

test.each<[string, Partial<ToastMessage>, ReturnType<typeof view>]>([
  [
    "a short error",
    { message: " It\nfailed: badly " },
    { title: "It failed: badly", description: undefined, actions: [] },
  ],
  [
    "a long error with a headline",
    { message: long },
    { title: "The server said", description: "no ".repeat(40).trim(), actions: [long] },
  ],
  [
    "a long error without one",
    { message: longWithoutColon },
    {
      title: `${"a".repeat(79)}...`,
      description: longWithoutColon,
      actions: [longWithoutColon],
    },
  ],
  [
    "an error with texts of its own",
    { message: longWithoutColon, title: "Title", description: "More" },
    { title: "Title", description: "More", actions: [longWithoutColon] },
  ],
  [
    "a long error with a reason",
    { message: long, description: "Full" },
    { title: "The server said", description: `${"no ".repeat(40).trim()}\nFull`, actions: [long] },
  ],
  [
    "an error that brings its copy button",
    { message: longWithoutColon, title: "Title", actions: [{ id: "copy", label: "Copy all" }] },
    { title: "Title", description: longWithoutColon, actions: ["copy"] },
  ],
  [
    "an offer to undo",
    { type: "undo", message: "Deleted", onUndo: () => {} },
    { title: undefined, description: undefined, actions: ["undo"] },
  ],
])("shows %s", (_, toast, expected) => {
  expect(view(toast)).toEqual(expected);
});
