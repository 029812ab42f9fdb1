/*
 * Turns four facts about a thread into the entries of its menu, as plain data in the order shown.
 * Nothing is run here: an entry carries an action id, a translated label and a mark for
 * destructive actions, and the caller acts on the id. The main thread of an agent gets entries for
 * the agent, any other thread gets entries for itself.
 */
import { t } from "@lingui/core/macro";

export type ThreadMenuAction =
  | "toggle-pin"
  | "open-work"
  | "toggle-archive"
  | "copy"
  | "rename"
  | "delete"
  | "new-agent-conversation"
  | "edit-agent"
  | "delete-agent";

export type ThreadMenuItem =
  | { type: "item"; id: ThreadMenuAction; label: string; destructive: boolean }
  | { type: "separator" };

interface ThreadMenuFacts {
  isAgentMain: boolean;
  isArchived: boolean;
  isPinned: boolean;
  isProtectedAgent: boolean;
}

const separator: ThreadMenuItem = { type: "separator" };

/** The main thread of an agent stands for the agent, and has its menu. */
export function threadMenuItems(facts: ThreadMenuFacts): ThreadMenuItem[] {
  const pin = item("toggle-pin", facts.isPinned ? t`Unpin` : t`Pin`);
  if (facts.isAgentMain) {
    // A protected agent loses the separator together with Delete, so its menu does not end in a
    // bare line.
    return [
      pin,
      item("new-agent-conversation", t`New conversation`),
      item("edit-agent", t`Edit agent`),
      ...(facts.isProtectedAgent ? [] : [separator, item("delete-agent", t`Delete`)]),
    ];
  }
  return [
    pin,
    item("open-work", t`Open in work area`),
    separator,
    item("toggle-archive", facts.isArchived ? t`Unarchive` : t`Archive`),
    item("copy", t`Copy name`),
    item("rename", t`Rename`),
    item("delete", t`Delete`),
  ];
}

function item(id: ThreadMenuAction, label: string): ThreadMenuItem {
  return { type: "item", id, label, destructive: id === "delete" || id === "delete-agent" };
}
