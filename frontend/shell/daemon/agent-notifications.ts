import type { Shell } from "../shell.ts";

/** Shows what the agent tells its user. A click leads to the conversation, in a window of that user. */
export function showAgentNotifications(shell: Shell) {
  const { daemon, host, links, registry } = shell;
  daemon.onNotification(({ userId, title, body, threadId, isSilent }) => {
    const open = () => {
      const accounts = shell.getAccountsRegistry();
      const own = registry.getAll().find(({ id }) => accounts.getUserForWindow(id) === userId);
      if (own) links.bringAppToForeground(own.window);
      const { window } = own ?? shell.openWindow({ userId });
      links.openThreadDeepLink(threadId, window);
    };
    host.system.notify({ title, body, isSilent, onClick: open });
  });
}
