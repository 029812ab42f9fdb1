import { rm } from "node:fs/promises";
import type { WebContents } from "#platform/desktop/contract.ts";
import { exactServiceUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";
import {
  documentUrl,
  isShellPageUrl,
  serviceUrl,
  shellPageUrl,
} from "../windows/loading/shell-page-url.ts";

/** A service that keeps silent must not keep an account on the device. */
const signOutTimeoutMs = 5000;

/** A window that showed the account lets go of its database once it hears of the removal. */
const databaseRetryDelaysMs = [500, 2000, 8000];

/** Ends the account's session at the service, and deletes what this device has of it. */
export async function removeAndWipe(shell: Shell, userId: string): Promise<void> {
  const accounts = shell.getAccountsRegistry();
  const token = accounts.getToken(userId);
  if (token) await signOut(shell, token).catch(() => {});

  const folder = shell.appData.user.root({ userId });
  const partitions = shell.userPartitions.ofUser(userId);
  const isDatabaseGone = await deleteDatabase(shell, userId);
  await rm(folder, { recursive: true, force: true }).catch(() => {});
  const { sessions } = shell.host;
  await Promise.allSettled([
    clearUserPartition(shell, userId),
    ...partitions.map((partition) => sessions.fromPartition(partition).clearStorageData()),
    ...partitions.map((partition) => shell.extensions.removePartition(partition)),
  ]);
  accounts.remove(userId);
  if (!isDatabaseGone) deleteDatabaseLater(shell, userId, databaseRetryDelaysMs);
}

export async function clearUserPartition({ host, environment }: Shell, userId: string) {
  await host.sessions
    .fromPartition(userPartition(environment.tovaneEnv, userId))
    .clearStorageData();
}

function userPartition(env: string, userId: string): string {
  if (!env || !userId) throw new Error("TOVANE_ENV and userId required for user partition");
  return `persist:tovane-${env}-user-${userId}`;
}

/** No other service knows the tokens. */
async function signOut({ environment, clock, pageServer }: Shell, token: string) {
  if (!(await pageServer.isOwn())) return;
  const waiting = new AbortController();
  const cancel = clock.after(signOutTimeoutMs, () => waiting.abort());
  await fetch(`${exactServiceUrl(serviceUrl(environment))}/auth/sign-out`, {
    method: "POST",
    headers: { Authorization: `Bearer ${token}` },
    signal: waiting.signal,
  }).finally(cancel);
}

function deleteDatabase(shell: Shell, userId: string): Promise<boolean> {
  return inOwnPage(shell, (page) => page.executeJavaScript(deletionScript(userId))).then(
    () => true,
    () => false,
  );
}

function deleteDatabaseLater(shell: Shell, userId: string, [delayMs, ...laterMs]: number[]) {
  if (delayMs === undefined) return;
  shell.clock.after(delayMs, async () => {
    const isBack = shell.getAccountsRegistry().getToken(userId) !== null;
    if (isBack || (await deleteDatabase(shell, userId))) return;
    deleteDatabaseLater(shell, userId, laterMs);
  });
}

/** The file lies in the storage of the pages, where only their sync engine finds it. */
function deletionScript(userId: string): string {
  return `(async () => {
    for (let tries = 0; tries < 100 && !window.__TOVANE_RUNTIME__; tries++) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    await window.__TOVANE_RUNTIME__.db.deleteUserDatabase(${JSON.stringify(userId)});
  })()`;
}

/** Without an open page, in a hidden one. Its bridge is empty, so it enters no account. */
async function inOwnPage(shell: Shell, run: (page: WebContents) => Promise<unknown>) {
  const { registry, host, environment } = shell;
  const open = registry
    .getAll()
    .map(({ window }) => window.page)
    .find((page) => !page.isCrashed() && isShellPageUrl(documentUrl(page), environment));
  if (open) return run(open);

  const window = host.windows.create({
    width: 800,
    height: 600,
    show: false,
    // A page without any bridge is a stranger to the host, which refuses it the stored files.
    page: { role: "wipe", bridge: "" },
  });
  try {
    await window.page.loadURL(shellPageUrl(environment));
    return await run(window.page);
  } finally {
    window.destroy();
  }
}
