/*
 * Keeps a runtime per partition for the extensions installed there, and passes installs, action
 * clicks, site access and browser events on to it. The first install in a partition creates the
 * runtime and enters it in a shared map; the uninstall that leaves none behind takes it out and
 * disposes of it. Lookups that need a runtime throw without one, while listing and broadcasting
 * just do nothing. Engine events are turned into Chrome events by the partition's tab or download
 * helper and then dispatched to each loaded extension. Values of a session are held apart from the
 * runtimes, so that a later one gets them back.
 */
import type { DesktopHost } from "#platform/desktop/contract.ts";
import type { PartitionRuntime, RuntimeOptions } from "#platform/extension-runtime/contract.ts";
import type { EngineEvent } from "#shared/types/browser-engine.ts";
import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import type { ChromeEvent, SiteAccess } from "#shared/types/extensions.ts";
import type {
  ActionClick,
  BrowserEngineHooks,
  Extensions,
  InstalledExtension,
  NewExtension,
  OperationContext,
} from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import { ExtensionDownloads } from "./extension-downloads.ts";
import { ExtensionTabs, isIncognito } from "./extension-tabs.ts";
import type { EngineFiles } from "./files.ts";
import { answer } from "./operations.ts";
import type { EngineProfiles } from "./profiles.ts";
import type { RequestRules } from "./request-rules.ts";

/**
 * What an extension gets when it is installed without a word on site access.
 */
const onClick: SiteAccess = { mode: "on-click", sites: [] };

/**
 * Made together and dropped together: both helpers answer calls of this runtime's extensions and
 * turn engine events into events for them.
 */
interface Partition {
  runtime: PartitionRuntime;
  tabs: ExtensionTabs;
  downloads: ExtensionDownloads;
  /** By the ids of their rows. */
  installed: Map<string, InstalledExtension>;
}

/** Which extensions each partition has. Their runtime comes with the first of them. */
export class EngineExtensions implements Extensions {
  /**
   * Only activate adds to this map, and only uninstall takes from it, once a partition has no
   * extension left.
   */
  private readonly active = new Map<string, Partition>();
  /** By partition. They outlast their extensions there. */
  private readonly sessionValues = new Map<string, RuntimeOptions["sessionValues"]>();

  constructor(
    private readonly host: DesktopHost,
    private readonly hooks: BrowserEngineHooks,
    private readonly tabs: EngineTabs,
    private readonly profiles: EngineProfiles,
    private readonly rules: RequestRules,
    private readonly files: EngineFiles,
  ) {}

  get partitions(): string[] {
    return [...this.active.keys()];
  }

  /**
   * Two ids are in play: the caller's extensionId is the key of the row, while loaded.id is the
   * one by which the runtime and chrome-extension: addresses know the extension.
   */
  readonly install = (extension: NewExtension) =>
    answer({}, async () => {
      const { extensionId, path, partitionOrStoreId, bundleHash } = extension;
      // The folder is settled before activate, so a path that can't be resolved brings up no
      // runtime.
      const folder = await this.hooks.extensions.resolveExtensionPath({
        extensionPath: path,
        partition: partitionOrStoreId,
        extensionId,
        bundleHash,
      });
      const { runtime, installed } = await this.activate(partitionOrStoreId);
      const loaded = await runtime.bootstrapExtension(folder);
      if (loaded.id !== extension.chromeExtensionId) {
        throw new Error(`${loaded.name} is not the extension ${extension.chromeExtensionId}`);
      }
      // The row must be there before registration, as the uninstall in the catch below finds the
      // extension by it.
      installed.set(extensionId, {
        browserExtensionId: extensionId,
        extensionId: loaded.id,
        name: loaded.name,
        manifest: loaded.manifest,
        path: folder,
        bundleHash,
      });
      const { siteAccess = onClick, installedAt = 0 } = extension;
      try {
        await runtime.registerLoadedExtension(loaded, siteAccess, installedAt);
      } catch (error) {
        // Unloads it again and, if it was the only one, disposes of the runtime too. The first
        // error is then thrown on, so the caller learns why registration failed.
        await this.uninstall(extensionId, partitionOrStoreId);
        throw error;
      }
      // Comes last, since the pages in these tabs need the extension to be registered.
      this.reviveTabs(partitionOrStoreId, loaded.id);
    });

  readonly uninstall = (browserExtensionId: string, partition: string) =>
    answer({}, () => {
      // An unknown id throws here, before anything has changed.
      const { extensionId } = this.installedExtension(partition, browserExtensionId);
      const { runtime, installed } = this.find(partition);
      installed.delete(browserExtensionId);
      runtime.unloadExtension(extensionId);
      // With two extensions, the first uninstall leaves a size of 1 and the runtime goes on; the
      // second leaves 0 and ends it. The partition leaves the map before dispose, so nothing finds
      // a runtime that is ending.
      if (installed.size === 0) {
        this.active.delete(partition);
        runtime.dispose();
      }
    });

  readonly handleActionClick = (
    partition: string,
    browserExtensionId: string,
    { browserTabId, hasPanel = false }: ActionClick,
  ) =>
    answer({}, () => {
      const { extensionId } = this.installedExtension(partition, browserExtensionId);
      const { runtime } = this.find(partition);
      // The runtime takes the tab by its Chrome id, which is derived from the engine's own tab id.
      return runtime.pressAction(extensionId, chromeTabIdFor(browserTabId), hasPanel);
    });

  /**
   * An unknown partition gives an empty list instead of an error, on which the searches by Chrome
   * id rely. The list is a copy, so uninstalling while going through it does no harm.
   */
  listPartition(partition: string): InstalledExtension[] {
    return [...(this.active.get(partition)?.installed.values() ?? [])];
  }

  /** Its user has left. */
  forgetSession(partition: string) {
    // The next runtime created for this partition starts with an empty map.
    this.sessionValues.delete(partition);
  }

  setSiteAccess(partition: string, browserExtensionId: string, access: SiteAccess) {
    const { extensionId } = this.installedExtension(partition, browserExtensionId);
    this.find(partition).runtime.setSiteAccess(extensionId, access);
  }

  /**
   * Throws in two cases: nothing runs in the partition, or the id has no row there. Callers use it
   * as their check before they touch the runtime.
   */
  installedExtension(partition: string, browserExtensionId: string): InstalledExtension {
    const extension = this.find(partition).installed.get(browserExtensionId);
    if (!extension) throw new Error(`Extension ${browserExtensionId} is not installed`);
    return extension;
  }

  extensionForRuntimeId(partition: string, extensionId: string): InstalledExtension {
    // Rows are keyed by the other id, so this one has to be searched for.
    const found = this.listPartition(partition).find((known) => known.extensionId === extensionId);
    if (!found) throw new Error(`Extension ${extensionId} is not installed`);
    return found;
  }

  runtimeHandle(partition: string) {
    return this.find(partition).runtime;
  }

  partitionForExtensionId(extensionId: string): string | null {
    const isIn = (partition: string) =>
      this.listPartition(partition).some((known) => known.extensionId === extensionId);
    // If several partitions have the extension, the one activated first is given.
    return this.partitions.find(isIn) ?? null;
  }

  /** Whether a page may lead its tab there, if that is a page of an extension. */
  mayLead(partition: string, fromUrl: string, url: string): boolean {
    // Without a runtime this is undefined, and the comparison below turns that into false. An
    // https address gives false too, whatever the runtime would say.
    const { runtime } = this.active.get(partition) ?? {};
    return url.startsWith("chrome-extension:") && runtime?.mayLead(fromUrl, url) === true;
  }

  async clearData(partition: string, extensionId: string, reload: boolean) {
    // Data can be cleared where no extension runs: a runtime is then created for this call and is
    // not entered in the map.
    const { runtime } = this.active.get(partition) ?? (await this.create(partition));
    // Asked before clearing, which may change what is loaded. The result says reloaded only if a
    // reload was wanted and the extension was running.
    const runs = runtime.loadedExtensions.list().some(({ id }) => id === extensionId);
    const removedDirs = await runtime.clearData(extensionId, reload);
    if (!this.active.has(partition)) runtime.dispose();
    return { partition, extensionId, removedDirs, reloaded: reload && runs };
  }

  /**
   * The partition comes from the profile of the tab, not from the caller. If no extension runs
   * there, fire throws, unlike broadcastChromeEvent.
   */
  readonly sendChromeEvent = (context: OperationContext, event: ChromeEvent) =>
    this.tabs.run(context, ({ status }) =>
      this.fire(this.profiles.find(status.profileId).partitionOrStoreId, event),
    );

  /** A tab has told something. */
  follow(event: EngineEvent) {
    const partition = this.profiles.partitionOf(event.profileId) ?? "";
    // Without a runtime both helpers are undefined and there are no events, so fire is not reached
    // and can't throw for the many tabs without extensions.
    const { tabs, downloads } = this.active.get(partition) ?? {};
    const events =
      event.type === "download" ? downloads?.eventsFor(event.payload) : tabs?.eventsFor(event);
    for (const told of events ?? []) this.fire(partition, told);
  }

  broadcastChromeEvent(partition: string, event: ChromeEvent) {
    // The check keeps fire from throwing for a partition without extensions.
    if (this.active.has(partition)) this.fire(partition, event);
  }

  private find(partition: string): Partition {
    const found = this.active.get(partition);
    if (!found) throw new Error(`No extension runs in the partition ${partition}`);
    return found;
  }

  /** What tabs show of an extension came without it, or ended with it. */
  private reviveTabs(partition: string, extensionId: string) {
    for (const tab of this.tabs.all) {
      const { profileId, url } = tab.status;
      const isOwn = url.startsWith(`chrome-extension://${extensionId}/`);
      // The same extension may be installed in several partitions, so a matching address alone is
      // not enough. Tabs without a view are left as they are.
      if (!tab.view || !isOwn || this.profiles.partitionOf(profileId) !== partition) continue;
      // A tab that is closed meanwhile needs nothing.
      tab.move(0, { discard: true }).catch(() => {});
    }
  }

  private async activate(partition: string): Promise<Partition> {
    const known = this.active.get(partition);
    if (known) return known;
    const created = await this.create(partition);
    this.active.set(partition, created);
    return created;
  }

  /**
   * Only builds the parts. Entering them in the map is left to activate, so that clearData can use
   * a runtime that others don't see.
   */
  private async create(partition: string): Promise<Partition> {
    const { extensions } = this.hooks;
    const { createPartitionRuntime } = await extensions.loadRuntime();
    const tabs = new ExtensionTabs(this.tabs, this.profiles, partition, extensions);
    // Given as a function, so that the tab in view is looked up when a download asks, not now.
    const downloads = new ExtensionDownloads(this.host, this.files, isIncognito(partition), () =>
      tabs.inView(),
    );
    const sessionValues = this.sessionValues.get(partition) ?? new Map();
    // Stored at once, so that each later runtime of the partition is given this same map until
    // forgetSession drops it.
    this.sessionValues.set(partition, sessionValues);
    const runtime = createPartitionRuntime({
      host: this.host,
      partition,
      sessionValues,
      storageFolder: extensions.storageFolder(partition),
      storeHost: extensions.storeHost,
      ownServers: extensions.ownServers,
      tabs,
      setRequestRule: (rule) => this.rules.set(partition, "extensions", rule),
      tellAction: (extensionId) => extensions.onActionChanged(partition, extensionId),
      // The first that gives something other than null or undefined answers: tabs, then downloads,
      // then the hook. A promise counts as an answer even if it resolves to undefined, so a helper
      // must return undefined itself to pass a call on. The calling page goes to the tabs helper
      // alone.
      answerCall: ({ page, ...call }) =>
        tabs.answer(call.type, call.payload, page) ??
        downloads.answer(call.type, call.payload as object) ??
        extensions.forwardUnknownApi({ partition, ...call }),
    });
    return { runtime, tabs, downloads, installed: new Map() };
  }

  private fire(partition: string, { name, values }: ChromeEvent) {
    const { runtime } = this.find(partition);
    // Goes by what the runtime has loaded, not by the installed rows.
    for (const { id } of runtime.loadedExtensions.list()) {
      runtime.frameListeners.dispatch(id, name, ...values);
    }
  }
}
