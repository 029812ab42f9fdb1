import { attempt } from "#shared/attempt.ts";
import type { ComputerSpacesCache, NewAccount, SpaceSummary } from "#shared/types/accounts.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { loggedInUserIds } from "./accounts-registry.ts";
import { clearUserPartition, removeAndWipe } from "./wipe-account.ts";

/** What the calls of the family carry between them. */
interface AccountsCall {
  userId: string;
  account: NewAccount;
  token: string;
  spaces: SpaceSummary[] | null;
  cache: ComputerSpacesCache;
  excludeWindowId?: string;
}

const daemonTimeoutMs = 3000;

/** Before the first window, so that each gets its user. */
export function registerAccountsIpc(shell: Shell) {
  const { calls, registry } = shell;
  const accounts = shell.getAccountsRegistry();

  const answer = (channel: string, handler: (call: AccountsCall) => unknown) =>
    calls.handle(channel, (_, call) => handler((call ?? {}) as AccountsCall));
  const change = (channel: string, handler: (call: AccountsCall) => void | Promise<void>) =>
    answer(channel, async (call) => {
      await handler(call);
      broadcast(shell);
    });

  answer("accounts:list", () => accounts.list());
  answer("accounts:getToken", ({ userId }) => accounts.getToken(userId));
  answer("accounts:loadComputerSpacesCache", () => accounts.loadComputerSpacesCache());
  answer("accounts:countLiveWindowsForUser", ({ userId, excludeWindowId }) =>
    accounts.countLiveWindowsForUser(userId, excludeWindowId),
  );
  answer("session:clearUserPartition", ({ userId }) => clearUserPartition(shell, userId));

  change("accounts:add", ({ account, token }) => accounts.add(account, token));
  /** The next one to work there would find them as they were left. */
  const endPages = (shellWindow: ShellWindow, userId: string | null) => {
    shell.browser.endTabsOf(shellWindow);
    shellWindow.appTabs.endAll();
    shellWindow.offers = null;
    if (userId) void shell.extensions.leave(shellWindow, userId);
  };
  const endPagesOf = (userId: string) => {
    for (const shellWindow of registry.getAll())
      if (accounts.getUserForWindow(shellWindow.id) === userId) endPages(shellWindow, userId);
  };

  change("accounts:remove", ({ userId }) => {
    endPagesOf(userId);
    accounts.remove(userId);
    shell.closedWindows.forgetUser(userId);
  });
  change("accounts:clearToken", ({ userId }) => {
    endPagesOf(userId);
    accounts.clearToken(userId);
  });
  change("accounts:removeAndWipe", async ({ userId }) => {
    endPagesOf(userId);
    await removeAndWipe(shell, userId);
    shell.closedWindows.forgetUser(userId);
  });
  change("accounts:updateSpaces", ({ userId, spaces }) => accounts.updateSpaces(userId, spaces));
  change("accounts:updateComputerSpacesCache", ({ cache }) =>
    accounts.updateComputerSpacesCache(cache),
  );

  calls.registerWindowIpc<{ userId: string | null }>(
    "accounts:attachUserToWindow",
    (shellWindow, _, call) => {
      const { id } = shellWindow;
      const lastUserId = accounts.getUserForWindow(id);
      if (call?.userId === null) accounts.detachUserFromWindow(id);
      else accounts.attachUserToWindow(id, call?.userId);
      if (accounts.getUserForWindow(id) !== lastUserId) endPages(shellWindow, lastUserId);
      shell.windowSessions.scheduleSave();
    },
  );
  calls.registerWindowIpc("accounts:getUserForWindow", ({ id }) => accounts.getUserForWindow(id));

  // A daemon that has begun anew knows of nobody.
  shell.daemon.onConnect(() => syncNotifyUsersToDaemon(shell));
  registry.onCreated(({ shellWindow: { id, window }, options }) => {
    accounts.attachUserToWindow(id, options.userId || accounts.pickDefaultUserForNewWindow());
    window.on("closed", () => accounts.detachUserFromWindow(id));
  });
}

/** The daemon forwards the notifications of these users, if it is there. */
function syncNotifyUsersToDaemon(shell: Shell) {
  const userIds = loggedInUserIds(shell.getAccountsRegistry());
  shell.daemon.call("computer.setNotifyUsers", { userIds }, daemonTimeoutMs).catch(() => {});
}

function broadcast(shell: Shell) {
  for (const page of shell.host.windows.pages()) attempt(() => page.send("accounts:changed"));
  syncNotifyUsersToDaemon(shell);
}
