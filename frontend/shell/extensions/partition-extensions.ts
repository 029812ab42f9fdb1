/*
 * Brings the extensions that run in each partition in line with what the windows ask for, and ends
 * them where nobody needs them any more. `wanted` holds the partition of each window, and the
 * choice of window, the news about buttons and the clean-up all read it. A sync records the wish
 * first, then compares and installs in the partition's turn, and at last ends what the window has
 * left. Work that changes a partition goes through `inTurn`, so that a comparison still holds when
 * it is acted on.
 */
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import { recordOf, textOf } from "#shared/json.ts";
import { Turns } from "#shared/runtime/ground/stores/turns.ts";
import { toError } from "#shared/to-error.ts";
import type {
  ExtensionAction,
  ExtensionLooks,
  ExtensionSync,
  ExtensionSyncEntry,
} from "#shared/types/extension-bridge.ts";
import { unwrap } from "../browser/browser-engine-host.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { pruneExtensionRuntimeCopies } from "./runtime-copies.ts";

/** Has each partition run the extensions that its windows want, for as long as there is such a window, or a page of it. */
export class PartitionExtensions {
  /** Of each window the partition that it has asked for last; the latest comes last. */
  private readonly wanted = new Map<ShellWindow, string>();
  /** What was compared with the installed extensions has to hold until they are changed. */
  private readonly turns = new Map<string, Turns>();

  constructor(private readonly shell: Shell) {}

  async syncEngineExtensions(
    shellWindow: ShellWindow,
    { profileId, partition, extensions }: ExtensionSync,
  ): Promise<ExtensionAction[]> {
    if (!profileId) throw new Error("profileId is required");
    if (!partition) throw new Error("partition is required");
    if (!Array.isArray(extensions)) throw new Error("extensions must be an array");
    // Read before it is overwritten, for `endUnused` has to know which partition the window came
    // from.
    const former = this.wanted.get(shellWindow);
    // Setting a key that a map has already keeps its old place, so it is deleted first to come
    // last.
    this.wanted.delete(shellWindow);
    // This comes before the turn is awaited: an `endUnused` that waits in the same queue then
    // finds the partition used and leaves it alone.
    this.wanted.set(shellWindow, partition);
    const actions = await this.inTurn(partition, async () => {
      const { browser } = this.shell;
      const hasFiles = extensions.some(({ bundleDir }) => bundleDir !== null);
      // With nothing to install and nothing started, no profile is set up for the partition. Once
      // it has started, even an empty list must go on, since `reconcile` has to uninstall what
      // still runs.
      if (!hasFiles && !browser.extensionPartitions.includes(partition)) {
        await this.pruneCopies(partition, idsOf(extensions));
        return [];
      }
      unwrap(await browser.ensureProfile({ profileId, partition }, shellWindow));
      await this.reconcile(partition, extensions);
      return this.describe(partition, extensions);
    });
    // Not awaited, so the client has its buttons without waiting for the former partition to end.
    // If the window has asked for the same partition again, that one still counts as used.
    void this.endUnused(former);
    return actions;
  }

  /** The window has left the space, and its user the program. */
  async deactivate(shellWindow: ShellWindow, partition: string) {
    // The window may have asked for another partition since, and that wish must stay.
    if (this.wanted.get(shellWindow) === partition) this.wanted.delete(shellWindow);
    await this.endUnused(partition);
  }

  async forgetWindow(shellWindow: ShellWindow) {
    // No partition is named here, so the runtime copies stay on disk.
    if (this.wanted.delete(shellWindow)) await this.endUnused();
  }

  /** Nothing of theirs waits there for the next one: a password manager is locked again. */
  async leave(shellWindow: ShellWindow, userId: string) {
    const { userPartitions, browser } = this.shell;
    const partitions = userPartitions.ofUser(userId);
    if (partitions.includes(this.partitionOf(shellWindow) ?? "")) this.wanted.delete(shellWindow);
    // The wish is gone by now, so this ends the user's partitions that have neither a window nor a
    // page left. Sessions are forgotten only after that, and not where another window still shows
    // the partition.
    await this.endUnused();
    for (const partition of partitions) {
      if (!this.windowOf(partition)) browser.forgetExtensionSession(partition);
    }
  }

  /** For an account that leaves this device. */
  removePartition(partition: string): Promise<void> {
    // Uninstalling and deleting share one turn, so no sync can start an extension in between from
    // a folder that is about to go.
    return this.inTurn(partition, async () => {
      await this.uninstallAll(partition);
      await rm(this.shell.appData.partition.root(partition), { recursive: true, force: true });
    });
  }

  resetData(partition: string, { extensionId }: InstalledExtension): Promise<unknown> {
    return this.inTurn(partition, () => this.clearData(partition, extensionId, true));
  }

  /** The next sync forgets it, once its row is gone. */
  async uninstallEverywhere(browserExtensionId: string) {
    const { browser } = this.shell;
    for (const partition of browser.extensionPartitions) {
      await this.inTurn(partition, async () => {
        // Looked up within the turn, because a task before it may have removed or replaced the
        // extension.
        const installed = browser.engine.extensions
          .listPartition(partition)
          .find((one) => one.browserExtensionId === browserExtensionId);
        if (installed) await this.clearData(partition, installed.extensionId, false);
      });
    }
  }

  /** To each window that shows the button. */
  tellLooks(partition: string, extensionId: string) {
    const { extensions } = this.shell.browser.engine;
    const running = extensions.listPartition(partition);
    const installed = running.find((one) => one.extensionId === extensionId);
    if (!installed) return;
    const { browserExtensionId } = installed;
    const looks = extensions.runtimeHandle(partition).action.looks(extensionId);
    const change: ExtensionLooks = { browserExtensionId, looks };
    // The looks belong to the partition, so windows that show another one hear nothing.
    for (const [{ browserTabs }, wanted] of this.wanted) {
      if (wanted === partition)
        browserTabs.sendToRenderer("browser:onExtensionLooksChanged", change);
    }
  }

  /** The window that was used last. Null when no window shows the partition. */
  windowOf(partition: string): ShellWindow | null {
    const windows = this.shell.registry.listByLastUse();
    return windows.find((one) => this.wanted.get(one) === partition) ?? null;
  }

  /** Null for a window that has not asked for any. */
  partitionOf(shellWindow: ShellWindow): string | null {
    return this.wanted.get(shellWindow) ?? null;
  }

  private async reconcile(partition: string, wanted: ExtensionSyncEntry[]) {
    const { extensions } = this.shell.browser.engine;
    // A picture of the state before any change; the loops below decide by it and not by what they
    // have done meanwhile.
    const installed = new Map(
      extensions.listPartition(partition).map((one) => [one.browserExtensionId, one]),
    );
    const ids = idsOf(wanted);
    for (const id of installed.keys()) {
      if (!ids.has(id)) unwrap(await extensions.uninstall(id, partition));
    }

    for (const { browserExtensionId, bundleDir, bundleHash, siteAccess, ...entry } of wanted) {
      const known = installed.get(browserExtensionId);
      // With the same hash only the site access is set. An entry without files also keeps what
      // runs, whatever its hash, and is skipped below if nothing does. Say hash `a` runs and `b`
      // is wanted with files: then the old one is uninstalled before the new one is installed.
      if (known && (bundleDir === null || known.bundleHash === bundleHash)) {
        extensions.setSiteAccess(partition, browserExtensionId, siteAccess);
        continue;
      }
      if (bundleDir === null) continue;
      if (known) unwrap(await extensions.uninstall(browserExtensionId, partition));
      const result = await extensions.install({
        extensionId: browserExtensionId,
        chromeExtensionId: entry.chromeExtensionId,
        path: bundleDir,
        partitionOrStoreId: partition,
        bundleHash,
        siteAccess,
        installedAt: entry.installedAt,
      });
      if (result.ok) {
        await this.dropFormerData(partition, entry.chromeExtensionId, browserExtensionId, ids);
      } else {
        // The others run all the same, and the client hears of them.
        console.warn(`[browser-extension] ${entry.name} did not start: ${result.message}`);
      }
    }
    this.shell.sidePanels.refresh(partition);
    // Wanted ids count here, not running ones, so an extension that failed to start keeps its
    // copies.
    await this.pruneCopies(partition, ids);
  }

  /** Removed on another device, an extension has left its data on this one. They are not for the next one of its kind. */
  private async dropFormerData(
    partition: string,
    extensionId: string,
    browserExtensionId: string,
    wantedIds: ReadonlySet<string>,
  ) {
    const folder = join(this.shell.appData.partition.extensionStorageRoot(partition), extensionId);
    const file = join(folder, "installed-as");
    // The folder goes by the Chrome id, which a later installation shares, and the file names the
    // installation that used it last. No file reads as null, and then nothing is cleared.
    const former = await readFile(file, "utf8").catch(() => null);
    if (former === browserExtensionId) return;
    // Data of a former installation that is still wanted are left. The new one has been installed
    // already, hence the `true`.
    if (former && !wantedIds.has(former)) await this.clearData(partition, extensionId, true);
    await mkdir(folder, { recursive: true });
    // Written last: if clearing fails, the file still names the former installation.
    await writeFile(file, browserExtensionId);
  }

  private describe(partition: string, wanted: ExtensionSyncEntry[]): ExtensionAction[] {
    const { extensions } = this.shell.browser.engine;
    // Goes by what runs, so an extension that did not start is missing from the answer. The
    // shortcuts of the entry are also set on the way, and emptied where there is none.
    return extensions.listPartition(partition).map((installed) => {
      const { browserExtensionId, extensionId } = installed;
      const entry = wanted.find((one) => one.browserExtensionId === browserExtensionId);
      const { commands, action } = extensions.runtimeHandle(partition);
      commands.setShortcuts(extensionId, entry?.shortcuts ?? {});
      const looks = action.looks(extensionId);
      return { ...actionOf(installed), commands: commands.list(extensionId), looks };
    });
  }

  /** Only a partition that a window has left loses its copies: the next start may open the windows that were closed. */
  async endUnused(left?: string) {
    const { extensionPartitions, placements } = this.shell.browser;
    // Pages live on while their window shows another space.
    const isUsed = (partition: string) =>
      this.windowOf(partition) !== null ||
      placements.all().some((placement) => placement.partition === partition);
    const unused = extensionPartitions.filter((one) => !isUsed(one));
    const ending = unused.map((partition) =>
      this.inTurn(partition, async () => {
        // Asked again, as a window may have come to want the partition while this task waited for
        // its turn.
        if (isUsed(partition)) return;
        await this.uninstallAll(partition);
        if (partition === left) await this.pruneCopies(partition, []);
      }),
    );
    // One partition that fails to end neither stops the others nor rejects the call; it is only
    // logged.
    for (const result of await Promise.allSettled(ending)) {
      if (result.status === "fulfilled") continue;
      console.warn("[browser-extension] did not end:", toError(result.reason).message);
    }
  }

  private async uninstallAll(partition: string) {
    if (!this.shell.browser.extensionPartitions.includes(partition)) return;
    const { extensions } = this.shell.browser.engine;
    for (const { browserExtensionId } of extensions.listPartition(partition)) {
      unwrap(await extensions.uninstall(browserExtensionId, partition));
    }
  }

  private pruneCopies(partition: string, keptIds: Iterable<string>) {
    const root = this.shell.appData.partition.extensionRuntimeRoot(partition);
    return pruneExtensionRuntimeCopies(root, keptIds);
  }

  /**
   * Takes no turn itself, like `uninstallAll` and `pruneCopies`: the callers hold it already, and
   * `reconcile` gets here in the middle of one.
   */
  private clearData(partition: string, extensionId: string, runsAgain: boolean): Promise<unknown> {
    const { browser, sidePanels } = this.shell;
    sidePanels.forget(extensionId);
    return browser.engine.extensions.clearData(partition, extensionId, runsAgain);
  }

  private inTurn<Result>(partition: string, task: () => Promise<Result>): Promise<Result> {
    // Kept for each partition, so that work on one does not hold up another.
    const turns = this.turns.get(partition) ?? new Turns();
    this.turns.set(partition, turns);
    return turns.take(task);
  }
}

const idsOf = (extensions: ExtensionSyncEntry[]) =>
  new Set(extensions.map(({ browserExtensionId }) => browserExtensionId));

/**
 * Reads only the manifest; `describe` adds the commands and looks, which need the running
 * partition. A page in `options_ui` goes before `options_page`, and the name stands in for a
 * missing title.
 */
export function actionOf(
  installed: InstalledExtension,
): Omit<ExtensionAction, "commands" | "looks"> {
  const { browserExtensionId, extensionId, name, manifest } = installed;
  const action = recordOf(manifest.action);
  return {
    browserExtensionId,
    extensionId,
    title: textOf(action.default_title) ?? name,
    hasPopup: Boolean(textOf(action.default_popup)),
    optionsPath: textOf(recordOf(manifest.options_ui).page) ?? textOf(manifest.options_page),
    homepageUrl: textOf(manifest.homepage_url),
    keyword: textOf(recordOf(manifest.omnibox).keyword),
  };
}
