/*
 * Keeps the extensions that the shell runs in step with the rows and preferences of the open
 * space. The computed wanted describes what should run; a change of it starts a pass, which gets
 * the bundles, hands the complete list to the bridge and stores the answer in running. From the
 * rows and running come the buttons for the browser layer. start also brings up the features
 * around this, such as shortcuts, menu actions and events, and its disposer ends them together.
 */
import { compareStructural, computed, observableRef, reaction, runInAction, when } from "mobx";
import { listOf, parseJson, textOf } from "../../../json.ts";
import { toError } from "../../../to-error.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { ExtensionAction, ExtensionSyncEntry } from "../../../types/extension-bridge.ts";
import type { SiteAccess } from "../../../types/extensions.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { ActionLooks } from "./action-looks.ts";
import type {
  BrowserExtensionsLayer,
  InstalledExtensionAction,
} from "./browser-extensions-layer.ts";
import { ExtensionRequests } from "./calls/extension-requests.ts";
import { ExtensionEvents } from "./extension-events.ts";
import { ExtensionMenuActions } from "./extension-menu-actions.ts";
import { ExtensionShortcuts } from "./extension-shortcuts.ts";
import { tellRestingTabs } from "./resting-tabs.ts";
import { SidePanels } from "./side-panels.ts";
import type { BrowserExtensionRows } from "./space-extensions.ts";

/** An extension whose files are on their way for longer comes after the others. */
const fetchMs = 1000;

/** What was written comes back from the database by then. */
const writeMs = 2000;

/**
 * A reaction compares these by structure, so a change in any field starts a new pass. Keep them
 * plain data, and leave out what the shell needn't hear of.
 */
interface WantedExtension {
  id: string;
  extensionId: string;
  version: string;
  name: string;
  bundleHash: string;
  /** The permissions and patterns of sites that the user has agreed to. */
  agreedTo: readonly unknown[];
  siteAccess: SiteAccess;
  installedAt: number;
  shortcuts: Record<string, string>;
}

interface Bundle {
  bundleHash: string;
  bundleDir: string;
}

/** Has the shell run the extensions of the open space, each in the sites that the user lets it into. */
export class NativeExtensionSync {
  /** By the ids of their rows. */
  private readonly bundleDirCache = new Map<string, Bundle>();
  /**
   * By row id and hash, so a pass that comes while a slow fetch runs joins it instead of starting
   * another.
   */
  private readonly fetches = new Map<string, Promise<Bundle | null>>();
  /**
   * Set while passes run, and null when nothing is under way.
   */
  private nativeExtensionSyncPromise: Promise<void> | null = null;
  private nativeExtensionSyncQueued = false;
  /** As the shell has them. */
  @observableRef private accessor running: readonly ExtensionAction[] = [];
  private readonly requests: ExtensionRequests;
  private readonly looks = new ActionLooks();
  /**
   * What was last handed to the shell, so that deactivate knows what to stop when no space is left
   * to ask.
   */
  private active: { profileId: string; partition: string } | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: BrowserBridge,
    private readonly browserExtensions: BrowserExtensionRows,
  ) {
    this.requests = new ExtensionRequests(bridge, {
      runtime,
      browser,
      browserExtensions,
      whenSiteAccessHolds: async (isKnown) => {
        // The timeout makes when reject, hence the catch: after two seconds at most the pass runs,
        // whether the new access can be read by then or not.
        await when(isKnown, { timeout: writeMs }).catch(() => {});
        await this.syncNativeExtensions();
      },
    });
  }

  start(): Disposer {
    const disposers = new Disposers();
    const sidePanels = new SidePanels(this.bridge.sidePanel);
    runInAction(() => {
      this.browser.sidePanels = sidePanels;
      this.browser.actionLooks = this.looks;
    });
    // The two reactions below compare by structure because wanted and actions build new objects
    // each time. By reference, each recomputation would start a pass or set the buttons again,
    // even with the same content.
    disposers.add(
      sidePanels.start(),
      this.bridge.onExtensionLooksChanged(this.looks.take),
      reaction(
        () => this.wanted,
        () => void this.syncNativeExtensions(),
        { equals: compareStructural, fireImmediately: true },
      ),
      reaction(
        () => this.actions,
        (actions) => this.browser.setExtensionActions(actions),
        { equals: compareStructural, fireImmediately: true },
      ),
      new ExtensionMenuActions(this.runtime, this.browser, this.bridge).start(),
      this.requests.start(),
      new ExtensionEvents(this.runtime, this.browser, this.bridge, this.browserExtensions).start(),
      tellRestingTabs(this.runtime, this.browser, this.bridge),
      new ExtensionShortcuts(this.runtime, this.browser, this.bridge).start(),
    );
    return () => disposers.dispose();
  }

  /** Resolves once all that the open space has by now runs, or can't. */
  async whenSynced(): Promise<void> {
    // Until the preferences are read wanted is null, and a pass does nothing.
    await this.browser.extensionPreferences.whenRead();
    await this.nativeExtensionSyncPromise;
  }

  /** Requests that come while a pass runs share one further pass. */
  syncNativeExtensions(): Promise<void> {
    // The pass that runs may have read wanted already, so it can't answer for this request. The
    // flag makes runPasses go round once more, and the shared promise resolves after that: three
    // calls during one pass lead to one further pass.
    if (this.nativeExtensionSyncPromise) this.nativeExtensionSyncQueued = true;
    this.nativeExtensionSyncPromise ??= this.runPasses().finally(() => {
      this.nativeExtensionSyncPromise = null;
    });
    return this.nativeExtensionSyncPromise;
  }

  /** Null until the rows of the open space are read. */
  @computed private get wanted(): { spaceId: string | null; extensions: WantedExtension[] } | null {
    const { session, space } = this.runtime;
    const spaceId = session.activeSession && space.currentSpaceId;
    // An empty answer and null differ. Without a session or a space the pass stops what runs; with
    // rows still unread it leaves everything as it is.
    if (!spaceId) return { spaceId: null, extensions: [] };
    const { extensionPreferences: preferences } = this.browser;
    if (!this.browserExtensions.isRead || !preferences.isRead) return null;
    const extensions = this.browserExtensions.enabledRows.map((row) => {
      const id = String(row.id);
      const siteAccess = {
        mode: preferences.siteAccessModeFor(id),
        sites: preferences.allowedSitesFor(id),
      };
      return {
        id,
        extensionId: String(row.extension_id),
        version: String(row.version),
        name: String(row.name),
        bundleHash: String(row.bundle_hash),
        agreedTo: [row.permissions, row.host_permissions].flatMap((json) =>
          listOf(parseJson(json)),
        ),
        siteAccess,
        installedAt: Number(row.created_at),
        shortcuts: preferences.shortcutOverridesFor(id),
      };
    });
    return { spaceId, extensions };
  }

  /** Each has its button at once, and also while it can't be had. */
  @computed private get actions(): InstalledExtensionAction[] {
    const running = new Map(this.running.map((one) => [one.browserExtensionId, one]));
    return this.browserExtensions.enabledRows.map((row) => {
      const browserExtensionId = String(row.id);
      // What the shell reports overrides the title and popup given here. The icon comes last, so
      // it is the row's in either case.
      return {
        browserExtensionId,
        extensionId: String(row.extension_id),
        title: String(row.name),
        hasPopup: true,
        ...running.get(browserExtensionId),
        iconUrl: textOf(row.icon_data_url) ?? null,
      };
    });
  }

  private async runPasses() {
    do {
      // Cleared before the pass, not after it, or a request that comes meanwhile would be lost.
      this.nativeExtensionSyncQueued = false;
      await this.performNativeExtensionSync();
    } while (this.nativeExtensionSyncQueued);
  }

  private async performNativeExtensionSync() {
    // Read once, so that the whole pass works on the same state even if the rows change while it
    // waits.
    const { wanted } = this;
    if (!wanted) return;
    try {
      if (!wanted.spaceId) return await this.deactivate();
      const partition = await this.browser.profilePartitionForSpace(wanted.spaceId);
      const profileId = this.browser.getProfileIdForSpace(wanted.spaceId) ?? "";
      // One bundle that fails or is slow doesn't stop the others: entryOf turns a failure into an
      // entry without it and waits for fetchMs at most.
      const extensions = await Promise.all(wanted.extensions.map((one) => this.entryOf(one)));
      // Another pass follows for the space that has been opened meanwhile.
      if (this.runtime.space.currentSpaceId !== wanted.spaceId) return;
      // Set before the call, so that a partition whose sync fails halfway can still be deactivated
      // later.
      this.active = { profileId, partition };
      const running = await this.bridge.syncExtensions({ profileId, partition, extensions });
      // The list and the looks change in one action, so that no observer sees the new extensions
      // with the looks of before.
      runInAction(() => {
        this.running = running;
        running.forEach(this.looks.take);
      });
    } catch (error) {
      // The failure ends here, so callers of syncNativeExtensions don't see it. running keeps its
      // last value until a later pass succeeds.
      console.warn("[browser-extension] sync failed", { error: toError(error).message });
    }
  }

  /** Nobody is signed in here any more. */
  private async deactivate() {
    const { active } = this;
    // Forgotten before the call, so that further passes without a space don't deactivate the same
    // partition again.
    this.active = null;
    if (active) await this.bridge.deactivatePartition(active);
  }

  /** An older version runs until the new one has come. */
  private async entryOf(wanted: WantedExtension): Promise<ExtensionSyncEntry> {
    const { id, extensionId, name, bundleHash, siteAccess, installedAt, shortcuts } = wanted;
    const older = this.bundleDirCache.get(id);
    // Failures become null at this point, so neither the wait nor the late follow-up below can
    // reject.
    const fetching = this.materializeBundle(wanted).catch((error) => {
      const context = { browserExtensionId: id, extensionId, error: toError(error).message };
      console.warn("[browser-extension] failed to materialize bundle", context);
      return null;
    });
    const fetched = await waitAtMost(fetchMs, fetching);
    // A bundle that comes too late for this pass is in the cache by then, and the new pass picks
    // it up. A late null starts none, or an extension that can't be had would cause pass after
    // pass.
    if (fetched.isLate) void fetching.then((late) => late && this.syncNativeExtensions());
    // Late, failed and not agreed to all lead to the older bundle, if there is one. With hash B
    // wanted and A in the cache, the entry carries the hash and folder of A, which belong
    // together.
    const found = (fetched.isLate ? null : fetched.value) ?? older;
    // With nothing to run yet, the shell still hears of the extension, by the wanted hash and
    // without a folder.
    const bundle = found ?? { bundleHash, bundleDir: null };
    const entry = { ...bundle, browserExtensionId: id, chromeExtensionId: extensionId };
    return { ...entry, name, siteAccess, installedAt, shortcuts };
  }

  private async materializeBundle(wanted: WantedExtension): Promise<Bundle | null> {
    const { id, bundleHash } = wanted;
    const known = this.bundleDirCache.get(id);
    // The cache counts only for the wanted hash; a bundle with another one serves as the fallback
    // in entryOf.
    if (known?.bundleHash === bundleHash) return known;
    const key = `${id} ${bundleHash}`;
    // A fetch that ended in null stays in the map as well, so a version that wants too much isn't
    // fetched anew at each pass.
    const fetching = this.fetches.get(key) ?? this.fetchBundle(wanted);
    this.fetches.set(key, fetching);
    // The next pass tries again what could not be had, and nothing else.
    fetching.catch(() => this.fetches.delete(key));
    return fetching;
  }

  /**
   * The store may have another version by now, which all devices take then. Null for one that wants more than the user
   * has agreed to: the extension's button asks about that.
   */
  private async fetchBundle({ id, agreedTo, ...wanted }: WantedExtension): Promise<Bundle | null> {
    const { extensionId, version, bundleHash } = wanted;
    const request = { extensionId, version, bundleHash };
    const fetched = await this.bridge.materializeExtensionBundle(request);
    const isOther = fetched.bundleHash !== bundleHash || fetched.version !== version;
    const wants = [...fetched.permissions, ...fetched.hostPermissions];
    // Checked only when the bundle differs from the row's. If the user agreed to “tabs”, a new
    // version with “tabs” and “history” gives null, while one that wants the same or less goes
    // through.
    if (isOther && wants.some((one) => !agreedTo.includes(one))) return null;
    const bundle = { bundleHash: fetched.bundleHash, bundleDir: fetched.bundleDir };
    // Has to come before the write below. The changed row alters wanted and starts a pass, which
    // then finds the new hash here and fetches nothing.
    this.bundleDirCache.set(id, bundle);
    if (isOther) {
      const changes = { bundle_hash: fetched.bundleHash, version: fetched.version };
      // Hash and version go in one write, since the next request sends both and they have to fit
      // each other.
      await this.runtime.db.update("browser_extensions", changes, "id = ?", [id]);
    }
    return bundle;
  }
}
