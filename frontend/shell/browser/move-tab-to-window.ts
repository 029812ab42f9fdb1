/*
 * Moves a tab into a named window, or into one created for it. The early checks answer with an
 * error object before anything is changed. Then the live view moves over or, between two users, is
 * destroyed, and only what describes the tab is handed on. The source client is told to let go,
 * and the target hears by message if it was open before, or through a queued initial tab if it is
 * new. A failure during the move itself is thrown.
 */
import type { BrowserTabMove, BrowserTabMoved } from "#shared/types/browser-bridge.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import type { BrowserEngineHost } from "./browser-engine-host.ts";
import { isIncognito } from "./tab-placements.ts";

export interface TabMove extends BrowserTabMove {
  targetPaneId?: string;
}

/** Moves a browser tab. Between two users only its address moves: their pages share no cookies. */
export async function moveTabToWindow(
  shell: Shell,
  source: ShellWindow | null,
  { tabId, targetWindowId, targetPaneId, luggage }: TabMove,
): Promise<BrowserTabMoved> {
  const { browser, registry, initialTabs } = shell;
  if (!source) return { ok: false, error: "source window not found" };
  // Three outcomes: null when no window was named, so one is created later; undefined when the id
  // is unknown, which is an error; otherwise the window.
  const named = targetWindowId ? registry.windows.get(targetWindowId) : null;
  if (named === undefined) return { ok: false, error: "target window not found" };
  const status = browser.getTabStatus(tabId);
  if (!status) return { ok: false, error: "tab not found in engine" };

  // Awaited before a window is created, so a rejection here leaves no empty window behind.
  await browser.keepSession(tabId);
  const { tovaneEnv, currentSpaceId } = source;
  const userId = shell.getAccountsRegistry().getUserForWindow(source.id);
  const target = named ?? registry.create({ tovaneEnv, userId, currentSpaceId });
  const crossUser = isOtherUser(shell, source, target);
  // Placement and looks are read before the tab is moved or destroyed, since they describe it as
  // it was in the source window.
  const placement = browser.placements.placementFor(tabId);
  const tab = { url: status.url, title: status.title, incognito: isIncognito(placement) };
  const { favicon, themeColor, topEdgeUniform } = placement.looks;
  try {
    if (crossUser) await browser.destroyTab(tabId);
    else moveView(browser, tabId, target);
  } catch (error) {
    // Only a window created here is taken back. A named one was there before and stays.
    if (!named) registry.destroy(target.id);
    throw error;
  }

  // Sent after the move has succeeded: when it throws, the source client keeps its tab.
  source.window.page.send("browser:tabDetached", { tabId });
  if (named) {
    const looks = { favicon, themeColor, topEdgeUniform };
    const place = targetPaneId && { targetPaneId };
    const attached = { tabId, ...tab, ...looks, crossUser, luggage, ...place };
    target.window.page.send("browser:tabAttached", attached);
  } else {
    // Its page is not there yet to hear of it.
    const config = { type: "browser" as const, browserTabId: tabId, ...tab };
    const initialTab = { config, luggage, sourceSpaceId: currentSpaceId, targetPaneId };
    initialTabs.queueInitialTabForWindow(target.id, initialTab);
  }
  return { ok: true, targetWindowId: target.id };
}

/** Who is not signed in is no other user. */
export function isOtherUser(shell: Shell, source: ShellWindow, target: ShellWindow): boolean {
  const accounts = shell.getAccountsRegistry();
  // With "anna" and "ben" the result is true; with "anna" and nobody it is false, and the view
  // itself moves.
  const [userId, targetUserId] = [source, target].map(({ id }) => accounts.getUserForWindow(id));
  return Boolean(userId && targetUserId && userId !== targetUserId);
}

function moveView(browser: BrowserEngineHost, tabId: string, target: ShellWindow) {
  // Thrown and not returned, so that the catch in `moveTabToWindow` can remove a window it has
  // just created.
  if (!target.currentSpaceId) throw new Error("Target window has no spaceId");
  browser.moveEngineTab(tabId, target, target.currentSpaceId);
}
