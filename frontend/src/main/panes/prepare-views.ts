import { formatClockTime } from "#shared/locale/date-texts.ts";
import { parseMarkdown } from "#shared/sync/markdown/parse-markdown.ts";
import { runtime } from "../../runtime.ts";
import { loadNewTabView } from "./tab-view-registry.tsx";

/** What opens beside a control. None of it shows at the start, and the library that places it is large. */
const floatingParts = [
  () => import("../../components/tooltip/tooltip-surface.tsx"),
  () => import("../../components/popover/button-popover-surface.tsx"),
  () => import("../../components/links/link-hover-card.tsx"),
];

/** What shows something without a network too. Each is a file of its own, and may bring others. */
const views = [
  () => import("../../tabs/browser/browser-view.tsx"),
  () => import("../../tabs/browser-lists/browser-list-view.tsx"),
  () => import("../tab-strip/tab-switcher-host.tsx"),
  () => import("../dialogs/bookmark-edit-dialog.tsx"),
  () => import("../dialogs/browser-import-dialog.tsx"),
  () => import("#shared/runtime/browser/bookmarks/bookmark-file-commands.ts"),
  () => import("../../tabs/terminal/terminal-tab-view.tsx"),
  () => import("../../tabs/vault/vault-tab-view.tsx"),
  () => import("../../tabs/skills/skills-tab-view.tsx"),
  () => import("../settings/settings-page.tsx"),
];

/** Fetches and warms up what comes soon after the start. */
export function prepareViews() {
  loadNewTabView().catch(() => {});
  for (const load of floatingParts) load().catch(() => {});
  // A desktop program that is packaged has them.
  const pagesCome = runtime.platform === "desktop" && location.protocol.startsWith("http");
  if (pagesCome) fetchViewsWithoutNetwork().catch(() => {});
  runtime.modelPreferences.loadOptions().catch(() => {});
  // What keeps a file from being shown can be told without a connection too.
  import("../../files/file-content-lightbox.tsx").catch(() => {});
  // The first time that a page writes takes longer than the reply below which it stands, and so does the first text.
  formatClockTime(Date.now());
  parseMarkdown("A *first* `text`\n\n- https://example.com\n\n1. May\n2. May");
}

async function fetchViewsWithoutNetwork() {
  for (const fetchView of views) await fetchView();
}
