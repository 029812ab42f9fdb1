/*
 * Runs the installation dialog for one extension at a time. A request puts a state on the browser
 * layer and loads the details of the bundle over the bridge; confirm then writes a database row
 * from exactly the bundle that was loaded. The shown state lives in the browser layer and the
 * bundle here, and closing the dialog clears both.
 */
import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { ExtensionInstallRequest, ExtensionsBridge } from "../../../types/extension-bridge.ts";
import type { ChromeWebStoreBundle } from "../../../types/extensions.ts";
import { resetStoreButtonScript } from "../../../url/web-store.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import type { BrowserExtensionsLayer, ExtensionInstallState } from "./browser-extensions-layer.ts";
import type { BrowserExtensionRows } from "./space-extensions.ts";

/** Tells the user what an extension of the store wants, and installs exactly that one. */
export class ExtensionInstalls {
  /** Whose details are shown. */
  private bundle: ChromeWebStoreBundle | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: Pick<ExtensionsBridge, "installChromeExtension">,
    private readonly browserExtensions: BrowserExtensionRows,
  ) {}

  async requestChromeExtensionInstall({ tabId, extensionId, name }: ExtensionInstallRequest) {
    // A dialog that is still open closes first, so that the store button of its tab is reset
    // before the state that names this tab is replaced.
    if (this.shown) this.cancel();
    const hasSpace = this.runtime.space.currentSpaceId !== null;
    this.browser.setExtensionInstallState({
      extensionId,
      name: name || extensionId,
      version: "",
      permissions: [],
      hostPermissions: [],
      requiresHostAcknowledgement: false,
      browserTabId: tabId,
      loading: false,
      installing: false,
      errorText: hasSpace ? null : t`Open a space before installing extensions.`,
    });
    // Without a space the dialog stays open with its error, and the button in the store is
    // released at once, as no loading follows.
    if (hasSpace) await this.loadDetails();
    else this.resetStoreButton();
  }

  /** Without details it tries to get them once more: the user has agreed to nothing yet. */
  async confirm() {
    const { bundle, shown } = this;
    // A second press during loading or installing does nothing, and a refused extension can't be
    // confirmed at all.
    if (!shown || shown.loading || shown.installing || shown.isRefused) return;
    if (!this.runtime.space.currentSpaceId) return;
    // After a failed load this only loads again. Installing takes another confirm, once the
    // details are on screen.
    if (!bundle) return this.loadDetails();
    this.change({ installing: true, errorText: null });
    try {
      await this.install(bundle);
      this.close();
    } catch (error) {
      // The bundle is kept, so the next confirm installs without loading the details again.
      this.change({ installing: false, errorText: textOf(error) });
    }
  }

  cancel() {
    if (this.shown) this.close();
  }

  private get shown(): ExtensionInstallState | null {
    return this.browser.extensionInstallState;
  }

  private close() {
    // Has to come first, since it takes the tab from the state that is cleared below.
    this.resetStoreButton();
    this.bundle = null;
    this.browser.clearExtensionInstallState();
  }

  private async loadDetails() {
    this.change({ loading: true, errorText: null });
    // Taken after the change above, which replaces the state object. If the state is replaced or
    // cleared while the bridge works, the comparison below fails and the outcome is thrown away.
    const asked = this.shown;
    let outcome: Partial<ExtensionInstallState>;
    let bundle: ChromeWebStoreBundle | null = null;
    try {
      bundle = await this.bridge.installChromeExtension({ extensionId: asked?.extensionId ?? "" });
      // Hash and folder stay out of the shown state. The other details replace the provisional
      // ones that the request has set.
      const { bundleHash: _, bundleDir: __, refusal = null, ...details } = bundle;
      const warning = details.permissions.includes("proxy")
        ? t`Web pages here don't go through this extension's proxy or VPN, even if it says "Connected".`
        : null;
      // A refusal takes the place of the proxy warning and blocks confirm. The warning alone is
      // shown in the same field, but lets the user go on.
      outcome = { ...details, errorText: refusal ?? warning, isRefused: refusal !== null };
    } catch (error) {
      outcome = { errorText: textOf(error) };
    }
    // The user may ask for another one by now.
    if (this.shown !== asked) return;
    // Set only after the check above, so that the bundle that confirm installs belongs to the
    // extension on screen.
    this.bundle = bundle;
    this.change({ ...outcome, loading: false });
  }

  private async install(bundle: ChromeWebStoreBundle) {
    const { runtime, browser, browserExtensions } = this;
    const { session, space } = runtime;
    if (!session.user) throw new Error(t`Sign in before installing extensions.`);
    // Shared by update and insert. Installing an extension again therefore also sets enabled back
    // to 1.
    const fields = {
      extension_id: bundle.extensionId,
      version: bundle.version,
      name: bundle.name,
      icon_data_url: bundle.iconDataUrl,
      permissions: JSON.stringify(bundle.permissions),
      host_permissions: JSON.stringify(bundle.hostPermissions),
      enabled: 1,
      bundle_hash: bundle.bundleHash,
    };
    // Before the rows are read, an extension that is already there would look new and get a second
    // row.
    await browserExtensions.whenRead();
    const known = browserExtensions.rows.find((row) => row.extension_id === bundle.extensionId);
    if (known) {
      // The row keeps its id, and with it the preferences stored under that id. The site access
      // chosen earlier is not touched on this path.
      await runtime.db.update("browser_extensions", fields, "id = ?", [String(known.id)]);
      return;
    }
    const id = crypto.randomUUID();
    const owner = { user_id: session.user.id, space_id: space.currentSpaceId };
    await insertSyncedRow(runtime, "browser_extensions", { id, ...owner, ...fields });
    // The user has just read which sites it wants.
    await browser.setExtensionSiteAccessMode(id, "all-sites");
  }

  /**
   * Merges the fields into the state on screen, and does nothing once the dialog has closed.
   */
  private change(fields: Partial<ExtensionInstallState>) {
    runInAction(() => {
      if (this.shown) this.browser.setExtensionInstallState({ ...this.shown, ...fields });
    });
  }

  /** It waits since it was pressed. The tab may have gone, or show another page. */
  private resetStoreButton() {
    const { browserTabId } = this.shown ?? {};
    // Requests without a tab and tabs without a live view have no button to reset.
    if (!browserTabId || !this.browser.hasLiveView(browserTabId)) return;
    this.browser.executeJS(browserTabId, resetStoreButtonScript).catch(() => {});
  }
}

/**
 * A thrown value that is no Error, or one with an empty message, gets the general text.
 */
function textOf(error: unknown): string {
  return (error instanceof Error && error.message) || t`Failed to install extension`;
}
