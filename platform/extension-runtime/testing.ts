import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import type { BrowserEngineHooks } from "#platform/browser-engine/contract.ts";
import { createBrowserEngine } from "#platform/browser-engine/index.ts";
import { noExtensions } from "#platform/browser-engine/testing.ts";
import type { WebContents, Window } from "#platform/desktop/contract.ts";
import { startTestHost } from "#platform/desktop/testing.ts";
import type { SiteAccess } from "#shared/types/extensions.ts";
import { extensionIdOfDigest } from "#shared/url/extension-id.ts";
import { bundleExtensionRuntime } from "./bundle.ts";

const allSites: SiteAccess = { mode: "all-sites", sites: [] };

/** As Chrome names an extension that nobody has signed. */
export const idOf = (folder: string) =>
  extensionIdOfDigest(createHash("sha256").update(folder).digest("hex"));

/** The profile of most tests. A page of a site and one of an extension stay open in it, since the first ones take longest. */
export const partition = "tabs";

/** A real browser that runs extensions as the desktop program does. */
export async function startExtensionStage(hooks: Partial<BrowserEngineHooks["extensions"]> = {}) {
  const { host, userData: folder, end } = startTestHost();
  const runtime = join(folder, "runtime");
  await bundleExtensionRuntime(runtime);
  await host.app.whenReady();
  let window: Window;
  /** Tabs lie in the last one. */
  const openWindow = async () => {
    window = host.windows.create({ width: 800, height: 600, show: true, page: { role: "shell" } });
    await window.page.loadURL("about:blank");
  };
  await openWindow();
  const nothing = () => {};
  const engine = createBrowserEngine(host, {
    windowOf: () => window,
    attachView({ view }) {
      window.content.add(view);
      view.setBounds({ x: 0, y: 0, width: 600, height: 500 });
    },
    detachView: nothing,
    detachDiscardedView: nothing,
    showView: nothing,
    hideView: nothing,
    focusView: nothing,
    requestTabCreate: ({ url, browserTabId }) => void stage.open(partition, url, browserTabId),
    openElsewhere: nothing,
    offerTab: nothing,
    asksToLeave: async () => false,
    asksToPostAgain: async () => false,
    onContextMenu: nothing,
    onEvent: nothing,
    adblockRules: { read: () => Promise.reject(), write: async () => {} },
    readListRule: () => Promise.reject(),
    sitePermissions: { decision: () => false, list: () => ({}), set: nothing, clear: nothing },
    incognitoPermissions: { decision: () => false, list: () => ({}), set: nothing, clear: nothing },
    extensions: {
      ...noExtensions,
      loadRuntime: () =>
        import(/* @vite-ignore */ pathToFileURL(join(runtime, "src/partition-runtime.js")).href),
      storageFolder: (partition) => join(folder, "storage", partition),
      ...hooks,
    },
  });

  let lastTab = 0;
  const stage = {
    host,
    engine,
    folder,
    openWindow,
    get window() {
      return window;
    },
    /** Writes an extension, and answers its folder and id. */
    write(name: string, manifest: object, files: Record<string, string>): [string, string] {
      const place = join(folder, "packages", name);
      const all = {
        "manifest.json": JSON.stringify({ manifest_version: 3, name, version: "1.0", ...manifest }),
        ...files,
      };
      for (const [path, text] of Object.entries(all)) {
        mkdirSync(dirname(join(place, path)), { recursive: true });
        writeFileSync(join(place, path), text);
      }
      return [place, idOf(place)];
    },
    /** Answers the page of a new tab of a partition, which is a profile too. */
    async open(
      partition: string,
      url: string,
      browserTabId = `tab-${++lastTab}`,
    ): Promise<WebContents> {
      const persistence = "incognito";
      await engine.profile.ensureProfile({
        profileId: partition,
        persistence,
        partitionOrStoreId: partition,
      });
      const tab = { browserTabId, sessionId: "s", profileId: partition, url };
      await engine.lifecycle.createTab(tab);
      return engine.getView(browserTabId)?.page as WebContents;
    },
    async tabsOf(partition: string) {
      const answer = await engine.lifecycle.listTabs();
      return answer.ok ? answer.value.filter(({ profileId }) => profileId === partition) : [];
    },
    async install(
      partition: string,
      path: string,
      chromeExtensionId: string,
      { siteAccess = allSites, installedAt = 0 } = {},
    ) {
      const extension = { extensionId: path, bundleHash: "", path, chromeExtensionId };
      const answer = await engine.extensions.install({
        ...extension,
        partitionOrStoreId: partition,
        siteAccess,
        installedAt,
      });
      if (!answer.ok) throw new Error(answer.message);
    },
    async uninstallAll() {
      const { extensions } = engine;
      for (const partition of extensions.partitions) {
        for (const { browserExtensionId } of extensions.listPartition(partition)) {
          await extensions.uninstall(browserExtensionId, partition);
        }
      }
    },
    /** The next test finds neither extensions nor tabs of this one. */
    async clear() {
      await this.uninstallAll();
      const answer = await engine.lifecycle.listTabs();
      for (const tab of answer.ok ? answer.value : [])
        engine.lifecycle.destroyTabSync({ ...tab, operationId: "close" });
    },
    end,
  };
  const keepOpen = (url: string, isOrdinary: boolean) =>
    host.windows
      .createView(stage.window, { role: "staying", partition, isOrdinary })
      .page.loadURL(url);
  const [place, id] = stage.write("staying", {}, { "page.html": "" });
  await stage.install(partition, place, id);
  await Promise.all([
    keepOpen("about:blank", true),
    // Extensions share a process, which lasts for as long as one of their pages.
    keepOpen(`chrome-extension://${id}/page.html`, false),
  ]);
  await stage.uninstallAll();
  return stage;
}
