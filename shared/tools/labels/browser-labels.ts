import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import {
  describeElementTarget,
  labelText,
  nameOf,
  type ToolLabelContext,
  trimmedText,
  truncateShort,
} from "../label-text.ts";
import { byAction, optional } from "./label-table.ts";

export const browserActionLabel = byAction(
  {
    nav: (input) => t`Open ${labelText(input.url, "page")}`,
    back: msg`Go back`,
    forward: msg`Go forward`,
    reload: msg`Reload page`,
    snapshot: msg`Read page snapshot`,
    click: (input) => t`Click ${describeElementTarget(input)}`,
    type: (input) => t`Type "${truncateShort(input.text)}"`,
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
    scroll: (input) => t`Scroll ${labelText(input.direction, "page")}`,
    content: msg`Read page`,
    dom: msg`Extract DOM`,
    extract: msg`Extract page text`,
    find: (input) => t`Find "${truncateShort(input.query)}"`,
    options: msg`Read options`,
    wait: (input) =>
      input.forChallenge ? t`Wait for challenge` : t`Wait ${labelText(input.seconds, "2")}s`,
    status: msg`Browser verification status`,
    download: (input) => t`Download ${labelText(input.browserPath, "file")}`,
    list: msg`List browser windows`,
    tab_open: (input) => `Open new tab${optional(" to ", input.url)}`,
    tab_close: msg`Close tab`,
    tab_focus: msg`Focus tab`,
    tab_move: msg`Move tab`,
    window_open: (input) => `Open new window${optional(" to ", input.url)}`,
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
  (input) => t`Tab: ${labelText(input.action)}`,
);

function tabOpenLabel(input: JsonRecord, context?: ToolLabelContext): string {
  const names = [input.title, input.url, input.path, input.filePath, input.appName, input.type];
  const title = names.map(trimmedText).find(Boolean) ?? "tab";
  const computerId = trimmedText(input.computerId);
  const computerName = computerId
    ? nameOf(computerId, context?.computerLabels)
    : context?.currentDeviceLabel;
  return computerName ? t`Open tab on ${computerName}: ${title}` : t`Open tab: ${title}`;
}
