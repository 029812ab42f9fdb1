/*
 * Wraps one row in a context menu whose entries come from the runtime. Which thread's menu is open
 * is a single id in the frame, shared by all rows, and each row compares it with its own. Choices
 * go to the runtime, except for renaming, which starts an edit in the frame.
 */
import { observer } from "mobx-react-lite";
import type { ReactElement } from "react";
import type { ThreadListItem } from "#shared/runtime/conversation/thread/list/thread-list-item.ts";
import type { ThreadMenuAction } from "#shared/runtime/conversation/thread/list/thread-menu.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import {
  BrowserContextMenu,
  BrowserContextMenuContent,
  BrowserContextMenuTrigger,
} from "../../components/menu/browser-context-menu.tsx";
import { BrowserMenuItem, BrowserMenuSeparator } from "../../components/menu/menu-elements.tsx";
import { runtime } from "../../runtime.ts";

interface ThreadContextMenuProps {
  node: ThreadListItem;
  children: ReactElement;
}

/** Gives a row the menu of its thread, and marks it while that is open. */
export const ThreadContextMenu = observer(function ThreadContextMenu(
  props: ThreadContextMenuProps,
) {
  const { node, children } = props;
  const { frame, thread } = runtime;
  const isOpen = narrowed(() => frame.threadMenuOpen === node.id);

  // Closing clears the shared id only while it still names this row. If the menu of B opens before
  // that of A reports its closing, the id is already B's, and clearing it would unmark B.
  const onOpenChange = (opens: boolean) => {
    if (opens) frame.openThreadMenu(node.id);
    else if (frame.threadMenuOpen === node.id) frame.closeThreadMenu();
  };
  const choose = (action: ThreadMenuAction) => {
    // Renaming needs text from the user first, so it only starts the edit, with an empty string
    // where the thread has no title.
    if (action === "rename") frame.startEditingThread(node.id, node.title ?? "");
    else thread.runContextMenuAction(node, action);
  };

  return (
    <BrowserContextMenu onOpenChange={onOpenChange}>
      <BrowserContextMenuTrigger data-menu-open={isOpen || undefined}>
        {children}
      </BrowserContextMenuTrigger>
      <BrowserContextMenuContent>
        {thread.contextMenuItems(node).map((entry) =>
          entry.type === "separator" ? (
            <BrowserMenuSeparator key="separator" />
          ) : (
            <BrowserMenuItem
              key={entry.id}
              danger={entry.destructive}
              onSelect={() => choose(entry.id)}
            >
              {entry.label}
            </BrowserMenuItem>
          ),
        )}
      </BrowserContextMenuContent>
    </BrowserContextMenu>
  );
});
