import { t } from "@lingui/core/macro";

/** What the keys of a list do, as the list of shortcuts tells it. `DriveList` handles them. */
export function driveKeyNames() {
  return {
    ArrowUp: t`Move up`,
    ArrowDown: t`Move down`,
    "shift+ArrowUp": t`Extend selection up`,
    "shift+ArrowDown": t`Extend selection down`,
    "mod+shift+ArrowUp": t`Extend selection up`,
    "mod+shift+ArrowDown": t`Extend selection down`,
    Enter: t`Rename / confirm`,
    Space: t`Open selected`,
    "mod+Enter": t`Open selected`,
    Backspace: t`Delete`,
    Delete: t`Delete`,
    Escape: t`Clear selection / cancel`,
  };
}
