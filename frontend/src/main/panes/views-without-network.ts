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

/** For a desktop program whose pages come from a server. One that is packaged has them. */
export async function fetchViewsWithoutNetwork(): Promise<void> {
  for (const fetchView of views) await fetchView();
}
