import type { Shell } from "../shell.ts";

export function registerTabDragRoutes({ calls, initialTabs }: Shell) {
  calls.handle("tab:flushPendingAttached", ({ sender }) => {
    const window = calls.resolveWindow(sender);
    return window ? initialTabs.initialAttachedForWindow(window.id) : [];
  });
  calls.registerWindowIpc<{ pendingAttachId?: string }>(
    "tab:ackPendingAttached",
    ({ id }, _, ack) => initialTabs.ackInitialAttached(id, ack?.pendingAttachId),
  );
}
