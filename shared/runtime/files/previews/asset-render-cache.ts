import { action, getObserverTree, observable, reaction, runInAction, untracked } from "mobx";
import { textOf } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  type AssetRenderCacheEntry,
  deleteAssetRenderCacheEntries,
  selectAssetRenderCache,
  upsertAssetRenderCacheEntry,
} from "../../../sync/queries/asset-cache.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { Timer } from "../../ground/stores/timer.ts";
import type { CachedAsset } from "../../platform-hooks.ts";
import { type FaviconReference, faviconAddress } from "./favicon-address.ts";

export interface AssetReference {
  kind: "favicon" | "image" | "icon";
  url: string | null | undefined;
}

export interface AssetView {
  id: string;
  kind: AssetReference["kind"];
  url: string | null;
  status: "idle" | "loading" | "loaded" | "failed";
  localUri: string | null;
  renderUri: string | null;
  /** What an image may show now; null while there is nothing that can be drawn. */
  readyRenderUri: string | null;
  contentType: string | null;
  renderFailed: boolean;
}

interface Entry extends AssetRenderCacheEntry {
  kind: AssetReference["kind"];
  url: string;
  status: "loading" | "loaded" | "failed";
  localUri: string | null;
  contentType: string | null;
}

const dayMs = 24 * 60 * 60 * 1000;
const keptMs = { loading: 0, loaded: 30 * dayMs, failed: 7 * dayMs };

const retryMs = 5000;
/** Each try that fails doubles the wait: a service that is down for long has nothing to answer. */
const maxRetryMs = 5 * 60 * 1000;

/**
 * Knows which remote pictures can be drawn, and from where. In the desktop program that is a copy which the shell
 * keeps, so that a picture that was shown once needs no network. A browser keeps what it loads by itself.
 */
export class AssetRenderCache implements RuntimeModule {
  /** A map, since a view that asks a set for one id is drawn again for each other one. */
  private readonly entries = observable.map<string, Entry>({}, { deep: false });
  private readonly loads = new Set<string>();
  /** When the row of a loaded picture was last written. */
  private readonly storedAt = new Map<string, number>();
  private readonly retry = new Timer();
  private retryMs = retryMs;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const daily = setInterval(() => void this.readRows(), dayMs);
    this.disposers.add(
      () => clearInterval(daily),
      reaction(
        () => this.runtime.syncStatus.localReady,
        (isOpen) => isOpen && void this.readRows(),
        { fireImmediately: true },
      ),
    );
  }

  @action close() {
    this.disposers.dispose();
    this.retry.stop();
    for (const entry of this.entries.values()) this.release(entry);
    this.entries.clear();
    this.loads.clear();
    this.storedAt.clear();
  }

  view({ kind, url }: AssetReference): AssetView {
    const id = this.idOf({ kind, url });
    const address = url && isDrawable(url) ? url : null;
    const entry = address ? this.entries.get(id) : undefined;
    const { localUri = null, contentType = null, renderFailed = false } = entry ?? {};
    const renderUri = renderFailed ? null : (localUri ?? address);
    const isReady = localUri !== null || (address !== null && isData(address));
    return {
      id,
      kind,
      url: url || null,
      status: entry?.status ?? (isReady ? "loaded" : "idle"),
      localUri,
      renderUri,
      readyRenderUri: isReady ? renderUri : null,
      contentType,
      renderFailed,
    };
  }

  faviconView(favicon: FaviconReference): AssetView {
    return this.view(this.faviconAsset(favicon));
  }

  /** For whoever is about to draw it. One that failed gets another chance. */
  @action ensure({ kind, url }: AssetReference) {
    if (!url || !isDrawable(url)) return;
    const id = this.idOf({ kind, url });
    const entry = untracked(() => this.entries.get(id));
    if (isData(url)) return void this.entries.delete(id);
    if (entry?.status === "loaded" && entry.localUri) return this.touch(entry);
    const hasJustFailed = entry?.status === "failed" && Date.now() - entry.lastSeenAt <= retryMs;
    if (!hasJustFailed || entry.renderFailed) void this.load({ id, kind, url });
  }

  ensureFavicon(favicon: FaviconReference) {
    this.ensure(this.faviconAsset(favicon));
  }

  /** Its copy goes too, since the site may have a better one by now. */
  @action markFailed({ kind, url }: AssetReference) {
    if (!url) return;
    const id = this.idOf({ kind, url });
    const entry = this.entries.get(id);
    if (entry) this.dropCopy(entry);
    this.settle({ id, kind, url, status: "failed", renderFailed: true });
  }

  /** A copy that can't be drawn is fetched anew the next time; the site itself is at fault without one. */
  @action markFaviconFailed(favicon: FaviconReference, drawnUri: string) {
    const asset = this.faviconAsset(favicon);
    const entry = this.entries.get(this.idOf(asset));
    if (!entry?.localUri || entry.localUri !== drawnUri || drawnUri === entry.url) {
      return this.markFailed(asset);
    }
    this.dropCopy(entry);
    this.entries.set(entry.id, { ...entry, status: "loading", localUri: null });
  }

  /** Their rows have gone. What is in view stays, and gets a new one. */
  @action forget(ids: readonly string[]) {
    for (const id of ids) {
      const entry = this.entries.get(id);
      this.storedAt.delete(id);
      if (entry && this.isShown(id)) {
        this.touch(entry);
        continue;
      }
      if (entry) this.release(entry);
      this.entries.delete(id);
      this.runtime.deleteCachedAsset(id).catch(ignore);
    }
  }

  /** Takes up what earlier pages have left, and drops what nobody has looked at for long. */
  private async readRows(): Promise<void> {
    const { db } = this.runtime;
    const rows = await db.getAll(...selectAssetRenderCache()).catch(() => []);
    const entries = rows.map(entryOf);
    const isOld = ({ status, lastSeenAt }: Entry) => Date.now() - lastSeenAt > keptMs[status];
    const oldIds = entries.filter(isOld).map(({ id }) => id);
    await db.execute(...deleteAssetRenderCacheEntries(oldIds)).catch(ignore);
    runInAction(() => {
      this.storedAt.clear();
      for (const entry of entries.filter((entry) => !isOld(entry))) {
        if (entry.status === "loaded") this.storedAt.set(entry.id, entry.lastSeenAt);
        if (!this.entries.has(entry.id)) this.entries.set(entry.id, entry);
      }
      this.forget(oldIds);
    });
  }

  private async load({ id, kind, url }: Pick<Entry, "id" | "kind" | "url">): Promise<void> {
    if (this.loads.has(id)) return;
    this.loads.add(id);
    const lastSeenAt = Date.now();
    const unknown = { localUri: null, contentType: null, renderFailed: false };
    this.entries.set(id, { id, kind, url, status: "loading", lastSeenAt, ...unknown });
    const asset = await this.findCopy(id, url).catch(() => null);
    const wasClosed = !this.loads.delete(id);
    if (wasClosed) {
      if (asset) this.runtime.releaseCachedAssetUri(asset.uri);
      return;
    }
    runInAction(() => {
      if (!asset) {
        this.settle({ id, kind, url, status: "failed" });
        if (this.runtime.isApiUrl(url)) this.retryLater();
        return;
      }
      this.retryMs = retryMs;
      const { uri: localUri, contentType } = asset;
      // Some servers answer with nothing at all for what has no picture.
      if (/^data:[^,]*,$/.test(localUri)) this.markFailed({ kind, url });
      else this.settle({ id, kind, url, status: "loaded", localUri, contentType });
    });
  }

  /** Several windows may want it at once, and the shell fetches it once for all. */
  private async findCopy(id: string, url: string): Promise<CachedAsset | null> {
    const uri = await this.runtime.readCachedAsset(id);
    if (!uri) return this.runtime.cacheRemoteAsset(id, url);
    return { uri, contentType: /^data:([^;,]+)/.exec(uri)?.[1] ?? null };
  }

  /** Only the service is asked again by itself: its pictures stand all over the page. */
  private retryLater() {
    this.retry.start(this.retryMs, () => {
      this.retryMs = Math.min(this.retryMs * 2, maxRetryMs);
      for (const { id, kind, url, status, renderFailed } of [...this.entries.values()]) {
        const hasNotCome = status === "failed" && !renderFailed && this.runtime.isApiUrl(url);
        if (hasNotCome && this.isShown(id)) void this.load({ id, kind, url });
      }
    });
  }

  private settle(entry: Pick<Entry, "id" | "kind" | "url" | "status"> & Partial<Entry>) {
    const unknown = { localUri: null, contentType: null, renderFailed: false };
    const settled = { ...unknown, lastSeenAt: Date.now(), ...entry };
    this.entries.set(entry.id, settled);
    this.store(settled);
  }

  private touch(entry: Entry) {
    entry.lastSeenAt = Date.now();
    this.store(entry);
  }

  /** A row says when its picture was seen, to the day. The copy itself lies with the shell. */
  private store(entry: Entry) {
    const { id, url, status, localUri, lastSeenAt } = entry;
    if (isData(url)) return;
    const isLoaded = status === "loaded";
    if (isLoaded && lastSeenAt - (this.storedAt.get(id) ?? 0) < dayMs) return;
    if (isLoaded) this.storedAt.set(id, lastSeenAt);
    else this.storedAt.delete(id);
    const { db, drive } = this.runtime;
    const row = { ...entry, localUri: localUri && isData(localUri) ? null : localUri };
    db.execute(...upsertAssetRenderCacheEntry(row))
      .then(() => drive.cache.eviction.tickAssetCacheWrite((ids) => this.forget(ids)))
      .catch(ignore);
  }

  private dropCopy(entry: Entry) {
    this.release(entry);
    this.runtime.deleteCachedAsset(entry.id).catch(ignore);
  }

  private release({ localUri, url }: Entry) {
    if (localUri && localUri !== url) this.runtime.releaseCachedAssetUri(localUri);
  }

  private isShown(id: string): boolean {
    return getObserverTree(this.entries, id).observers !== undefined;
  }

  private faviconAsset(favicon: FaviconReference): AssetReference {
    const { url } = favicon;
    const faviconUrl = favicon.faviconUrl || this.runtime.browser.faviconOf(url);
    const address = faviconAddress({ url, faviconUrl }, this.runtime.theme.effectiveMode);
    return { kind: "favicon", url: address };
  }

  /** Sites have other favicons for light pages. */
  private idOf({ kind, url }: AssetReference): string {
    const mode = kind === "favicon" ? `${this.runtime.theme.effectiveMode}:` : "";
    return `${kind}:${mode}${url ?? ""}`;
  }
}

function entryOf(row: SqlRow): Entry {
  return {
    id: String(row.id),
    kind: row.kind as Entry["kind"],
    url: String(row.url),
    status: row.status === "loaded" ? "loaded" : "failed",
    localUri: textOf(row.local_uri) ?? null,
    contentType: textOf(row.content_type) ?? null,
    renderFailed: row.render_failed === 1,
    lastSeenAt: Number(row.last_seen_at),
  };
}

function isDrawable(url: string): boolean {
  return /^(https?|data):/i.test(url);
}

function isData(url: string): boolean {
  return /^data:/i.test(url);
}

function ignore() {}
