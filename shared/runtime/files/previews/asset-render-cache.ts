import { observable, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

export interface AssetReference {
  kind: "favicon" | "image" | "icon";
  url: string | null | undefined;
}

export interface FaviconReference {
  /** The page whose sign it is. */
  url: string;
  faviconUrl?: string | null;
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

/**
 * Says which remote pictures can be drawn. It keeps no copies yet: the browser loads each picture
 * from its own address, and here stays only which ones failed.
 */
export class AssetRenderCache implements RuntimeModule {
  /** A map, since a view that asks a set for one id is drawn again for each other one. */
  private readonly failures = observable.map<string, true>();

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  close() {
    runInAction(() => this.failures.clear());
  }

  view({ kind, url }: AssetReference): AssetView {
    const id = this.idOf({ kind, url });
    const renderFailed = this.failures.has(id);
    const drawable = url && isDrawable(url) && !renderFailed ? url : null;
    return {
      id,
      kind,
      url: url || null,
      status: renderFailed ? "failed" : drawable ? "loaded" : "idle",
      localUri: null,
      renderUri: drawable,
      readyRenderUri: drawable,
      contentType: null,
      renderFailed,
    };
  }

  faviconView(favicon: FaviconReference): AssetView {
    return this.view(faviconAsset(favicon));
  }

  /** A picture that failed gets another chance. */
  ensure(asset: AssetReference) {
    runInAction(() => this.failures.delete(this.idOf(asset)));
  }

  ensureFavicon(favicon: FaviconReference) {
    this.ensure(faviconAsset(favicon));
  }

  markFailed(asset: AssetReference) {
    runInAction(() => this.failures.set(this.idOf(asset), true));
  }

  markFaviconFailed(favicon: FaviconReference, _drawnUri: string) {
    this.markFailed(faviconAsset(favicon));
  }

  /** Sites have other favicons for light pages. */
  private idOf({ kind, url }: AssetReference): string {
    const mode = kind === "favicon" ? `${this.runtime.theme.effectiveMode}:` : "";
    return `${kind}:${mode}${url ?? ""}`;
  }
}

function isDrawable(url: string): boolean {
  return /^(https?|data):/i.test(url);
}

function faviconAsset({ url, faviconUrl }: FaviconReference): AssetReference {
  if (faviconUrl) return { kind: "favicon", url: faviconUrl };
  const page = URL.canParse(url) ? new URL(url) : null;
  const isSite = page !== null && /^https?:$/.test(page.protocol);
  return { kind: "favicon", url: isSite ? `${page.origin}/favicon.ico` : null };
}
