/*
 * Words the labels for browser and tab calls. Each exported builder is a table that byAction
 * searches by the action in the input: fixed rows are message descriptors, and rows that quote the
 * input run a function. The tables are built when the module loads, while the t texts are made on
 * each call, so they follow the current language. clickLabel and tabOpenLabel can stand below the
 * tables because function declarations are hoisted.
 */
import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import {
  labelText,
  nameOf,
  type ToolLabelContext,
  trimmedText,
  truncateShort,
} from "../label-text.ts";
import { about, byAction, byField, otherAction } from "./label-table.ts";

/**
 * A row passes its wording and gets the URL text, which is empty when the input has none, so each
 * row picks a form without it.
 */
const url = about((input) => labelText(input.url));

export const browserActionLabel = byAction(
  {
    nav: url((url) => (url ? t`Open ${url}` : t`Open page`)),
    back: msg`Go back`,
    forward: msg`Go forward`,
    reload: msg`Reload page`,
    snapshot: msg`Read page snapshot`,
    click: clickLabel,
    // The key in the inner braces names the placeholder in the message. Renaming it changes the
    // message id, and existing translations would no longer match.
    type: (input) => t`Type "${{ text: truncateShort(input.text) }}"`,
    select: msg`Select option`,
    fill_form: msg`Fill form`,
    check: msg`Check box`,
    uncheck: msg`Uncheck box`,
    hover: msg`Hover element`,
    drag: msg`Drag element`,
    upload: msg`Upload file`,
    dialog: msg`Handle dialog`,
    key: msg`Press key`,
    console: msg`Read console`,
    network: msg`Inspect network`,
    screenshot: msg`Take screenshot`,
    eval: msg`Run page script`,
    pdf: msg`Export page PDF`,
    open: msg`Open browser`,
    close: msg`Close browser`,
    scroll: byField(
      "direction",
      {
        up: msg`Scroll up`,
        down: msg`Scroll down`,
        left: msg`Scroll left`,
        right: msg`Scroll right`,
      },
      msg`Scroll page`,
    ),
    content: msg`Read page`,
    dom: msg`Extract DOM`,
    extract: msg`Extract page text`,
    find: (input) => t`Find "${{ query: truncateShort(input.query) }}"`,
    options: msg`Read options`,
    // A challenge wins over any seconds. With neither field the label reads "Wait 2s".
    wait: (input) => {
      const seconds = labelText(input.seconds, "2");
      return input.forChallenge ? t`Wait for challenge` : t`Wait ${seconds}s`;
    },
    status: msg`Browser verification status`,
    download: ({ browserPath }) => {
      const path = labelText(browserPath);
      return path ? t`Download ${path}` : t`Download file`;
    },
    list: msg`List browser windows`,
    tab_open: url((url) => (url ? t`Open new tab to ${url}` : t`Open new tab`)),
    tab_close: msg`Close tab`,
    tab_focus: msg`Focus tab`,
    tab_move: msg`Move tab`,
    window_open: url((url) => (url ? t`Open new window to ${url}` : t`Open new window`)),
    window_close: msg`Close browser window`,
    window_focus: msg`Focus browser window`,
    window_place: msg`Place browser window`,
    live: msg`Get live view`,
    sessions: msg`List sessions`,
  },
  msg`Browser`,
);

export const tabActionLabel = byAction(
  {
    open: tabOpenLabel,
    close: msg`Close tab`,
    activate: msg`Switch tab`,
    list: msg`List panes`,
    screenshot: msg`Capture tab`,
  },
  otherAction((action) => t`Tab: ${action}`),
);

/**
 * Goes from the most readable target to the least: text, selector, ref, then coordinates.
 */
function clickLabel(input: JsonRecord): string {
  const text = labelText(input.text) || labelText(input.selector);
  if (text) return t`Click "${text}"`;
  const ref = labelText(input.ref);
  if (ref) return t`Click element ${ref}`;
  // Both coordinates must have text, so x without y gives "Click element".
  const [x, y] = [labelText(input.x), labelText(input.y)];
  return x && y ? t`Click at (${x}, ${y})` : t`Click element`;
}

/**
 * The first filled field in this order is the title: { url: "a.com", type: "web" } gives "Open
 * tab: a.com".
 */
function tabOpenLabel(input: JsonRecord, context?: ToolLabelContext): string {
  const names = [input.title, input.url, input.path, input.filePath, input.appName, input.type];
  const title = names.map(trimmedText).find(Boolean) ?? t`tab`;
  // The current device is named only when the input has no computer id. An id without a known name
  // doesn't fall back to it.
  const computerId = trimmedText(input.computerId);
  const computerName = computerId
    ? nameOf(computerId, context?.computerLabels)
    : context?.currentDeviceLabel;
  return computerName ? t`Open tab on ${computerName}: ${title}` : t`Open tab: ${title}`;
}
