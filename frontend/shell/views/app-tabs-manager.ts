import type { Session } from "#platform/desktop/contract.ts";
import type { AppViewAnswer, AppViewEvent } from "#shared/types/app-view.ts";
import { AppView } from "./app-view.ts";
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
export class AppTabsManager extends ViewManager {
  private readonly appViews = new Map<string, AppView>();

  /** The view that the tab has already keeps its page, wherever that is by now. */
  createView({ tabId, url, partition }: NewAppView): AppViewAnswer {
    if (!tabId) return { ok: false, error: "tabId required" };
    const known = this.appViews.get(tabId);
    if (known) return { ok: true, state: known.state };
    const view = this.addView(tabId, { role: "app", partition });
    allowAppPermissions(view.page.session);
    this.shell.appIdentities.stampRequests(view.page.session);
    const appView = new AppView(view, this.shell.clock, (report) =>
      this.tell({ tabId, ...report }),
    );
    this.appViews.set(tabId, appView);
    // How it goes is told by events.
    if (url) view.page.loadURL(url).catch(() => {});
    return { ok: true };
  }

  override destroyView(tabId: string) {
    super.destroyView(tabId);
    if (this.appViews.delete(tabId)) this.tell({ tabId, kind: "destroyed" });
  }

  private tell(event: AppViewEvent) {
    const { window } = this.shellWindow;
    if (!window.isDestroyed()) window.page.send("app:viewEvent", event);
  }
}

function allowAppPermissions(session: Session) {
  session.onPermissionRequest(({ permission }) => allowedPermissions.includes(permission));
}
