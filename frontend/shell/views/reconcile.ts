import type { Rect, View } from "#platform/desktop/contract.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** Left of every window. A view that lies there keeps its page, and paints nothing. */
export const OFFSCREEN_X = -100_000;

/** What the views of one kind should show in their window. Whoever changes it calls `reconcile`. */
export interface ReconcileHost {
  readonly shellWindow: ShellWindow;
  /** By the ids of their tabs, like all that follows. */
  readonly views: ReadonlyMap<string, View>;
  /** Several, where panes lie side by side. */
  readonly visibleTabIds: ReadonlySet<string>;
  /** The places that the client's page has for them. */
  readonly boundsByTabId: ReadonlyMap<string, Rect>;
  /** Something covers the whole window. */
  readonly activeViewSuspended: boolean;
  /** Who has suspended the views and wants silence. */
  readonly activeViewMuteSources: ReadonlySet<string>;
  /** Where `reconcile` has last put them. */
  readonly appliedBoundsByTabId: Map<string, Rect>;
  /** Only web pages can be muted. They are heard out of sight too. */
  isMutedByUser?(tabId: string): boolean;
  /** The client has a picture in the place of this view alone. */
  isCovered?(tabId: string): boolean;
  /** It has the whole window, whatever place the client's page has for it. */
  fillsWindow?(tabId: string): boolean;
}

/** The only way for a view onto the screen and off it again. What lies where it should is not touched. */
export function reconcile(host: ReconcileHost) {
  for (const [tabId, view] of host.views) applyViewState(host, tabId, view);
}

function applyViewState(host: ReconcileHost, tabId: string, view: View) {
  const { shellWindow, appliedBoundsByTabId } = host;
  const { rect, onScreen } = wantBounds(host, tabId, view);
  const isAttached = shellWindow.window.content.children.includes(view);
  const isThere = sameBounds(appliedBoundsByTabId.get(tabId), rect);
  if (isThere && (isAttached || !onScreen)) return;
  appliedBoundsByTabId.set(tabId, rect);
  const comesIntoSight = onScreen && (!isAttached || view.getBounds().x <= OFFSCREEN_X);

  // The keyboard would go with the view, and the next letters with that.
  if (!onScreen) shellWindow.focusReconciler.reapply("view-hidden");
  view.setBounds(rect);
  view.page.setAudioMuted(isMute(host, tabId, onScreen, isAttached));
  view.page.setBackgroundThrottling(!onScreen && !isBrieflyCovered(host, tabId));
  if (!comesIntoSight) return;
  // Taking a view out of the window to put it in again would begin its page anew.
  if (!isAttached) return shellWindow.addContentChild(view);
  shellWindow.primePointerUnderCursor();
  shellWindow.focusReconciler.reapply("view-shown");
}

/** What has never shown makes no sound yet: nobody would know where it comes from. */
function isMute(host: ReconcileHost, tabId: string, onScreen: boolean, hasShown: boolean): boolean {
  if (host.isMutedByUser) return host.isMutedByUser(tabId) || !(onScreen || hasShown);
  const { activeViewSuspended, activeViewMuteSources } = host;
  return !onScreen && (!activeViewSuspended || activeViewMuteSources.size > 0);
}

/** It goes on painting, and so is there at once when what covers it has gone. */
function isBrieflyCovered(host: ReconcileHost, tabId: string): boolean {
  const { activeViewMuteSources, activeViewSuspended, visibleTabIds } = host;
  const isPeekedOver = activeViewSuspended && activeViewMuteSources.size === 0;
  return visibleTabIds.has(tabId) && (isPeekedOver || host.isCovered?.(tabId) === true);
}

function wantBounds(host: ReconcileHost, tabId: string, view: View) {
  const bounds = host.boundsByTabId.get(tabId);
  const isOpen = !host.activeViewSuspended && !host.isCovered?.(tabId);
  const onScreen = isOpen && host.visibleTabIds.has(tabId);
  if (onScreen && host.fillsWindow?.(tabId)) return { rect: wholeWindow(host), onScreen };
  if (bounds && onScreen) return { rect: bounds, onScreen };
  return { rect: parkedBounds(bounds ?? view.getBounds()), onScreen: false };
}

function wholeWindow({ shellWindow }: ReconcileHost): Rect {
  const { width, height } = shellWindow.window.getContentBounds();
  return { x: 0, y: 0, width, height };
}

/** A page that keeps its size is laid out once, and shows at once when it comes back. */
export function parkedBounds({ y, width, height }: Rect): Rect {
  return { x: OFFSCREEN_X, y, width: Math.max(1, width), height: Math.max(1, height) };
}

export function sameBounds(a: Rect | undefined, b: Rect): boolean {
  return a?.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}
