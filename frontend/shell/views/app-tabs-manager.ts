import type { Session } from "#platform/desktop/contract.ts";
import type { AppViewAnswer, AppViewEvent } from "#shared/types/app-view.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { AppView } from "./app-view.ts";
import type { DiscardCandidate, MemoryBudgetParticipant, MemoryFigures } from "./memory-budget.ts";
import { ViewManager } from "./view-manager.ts";

/** What apps may ask for; whatever else a page wants is refused. */
const allowedPermissions = [
  "media",
  "geolocation",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  // Into the user's folder for them.
  "download",
];

export interface NewAppView {
  tabId?: string;
  url?: string;
  partition?: string;
}

/** The apps that a window shows, each in a view of its own. */
export class AppTabsManager extends ViewManager implements MemoryBudgetParticipant {
  private readonly appViews = new Map<string, AppView>();
  private readonly partitions = new Map<string, string | undefined>();
  /** What the tabs showed whose pages were given up. */
  private readonly discardedViews = new Map<string, NewAppView>();

  override init(shellWindow: ShellWindow) {
    super.init(shellWindow);
    this.shell.memoryBudget.registerManager(this);
  }

  override close() {
    super.close();
    this.shell.memoryBudget.unregisterManager(this);
  }

  /** The view that the tab has already keeps its page, wherever that is by now. */
  createView({ tabId, url, partition }: NewAppView): AppViewAnswer {
    if (!tabId) return { ok: false, error: "tabId required" };
    this.ensureLiveView(tabId);
    const known = this.appViews.get(tabId);
    if (known) return { ok: true, state: known.state };
    const userId = this.shell.getAccountsRegistry().getUserForWindow(this.shellWindow.id);
    if (userId && partition) this.shell.appPartitions.note(userId, partition);
    const view = this.addView(tabId, { role: "app", partition });
    allowAppPermissions(view.page.session);
    this.shell.appIdentities.stampRequests(view.page.session);
    const appView = new AppView(view, this.shell.clock, (report) =>
      this.tell({ tabId, ...report }),
    );
    this.appViews.set(tabId, appView);
    this.partitions.set(tabId, partition);
    // How it goes is told by events.
    if (url) view.page.loadURL(url).catch(() => {});
    return { ok: true };
  }

  override showView(tabId: string) {
    this.ensureLiveView(tabId);
    super.showView(tabId);
  }

  override destroyView(tabId: string) {
    super.destroyView(tabId);
    this.discardedViews.delete(tabId);
    this.partitions.delete(tabId);
    if (this.appViews.delete(tabId)) this.tell({ tabId, kind: "destroyed" });
  }

  /** Ends the page, with all that was typed there. */
  discardView(tabId: string) {
    const view = this.views.get(tabId);
    if (!view) return;
    const discarded = { tabId, url: view.page.getURL(), partition: this.partitions.get(tabId) };
    this.destroyView(tabId);
    this.discardedViews.set(tabId, discarded);
  }

  listDiscardCandidates(): DiscardCandidate[] {
    return this.hiddenTabs.map((tab) => ({ kind: "app", ...tab }));
  }

  pollMemory(): MemoryFigures {
    if (this.views.size === 0) return {};
    const metrics = this.shell.host.app.getMetrics();
    const sizes = new Map(metrics.map(({ pid, workingSetKb }) => [pid, workingSetKb]));
    const figures = Array.from(this.views, ([tabId, { page }]) => [
      tabId,
      sizes.get(page.getOSProcessId()) ?? 0,
    ]);
    return Object.fromEntries(figures);
  }

  protected override colorBehind(tabId: string): string {
    return this.appViews.get(tabId)?.pageColor ?? super.colorBehind(tabId);
  }

  /** A page that was given up opens again where it was. */
  private ensureLiveView(tabId: string) {
    const discarded = this.discardedViews.get(tabId);
    if (!this.discardedViews.delete(tabId) || !discarded) return;
    this.createView(discarded);
  }

  private tell(event: AppViewEvent) {
    const { window } = this.shellWindow;
    if (!window.isDestroyed()) window.page.send("app:viewEvent", event);
  }
}

function allowAppPermissions(session: Session) {
  session.onPermissionRequest(({ permission }) => allowedPermissions.includes(permission));
}
