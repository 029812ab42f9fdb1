import { action, observableRef } from "mobx";
import { selectDriveItemById } from "../../../sync/queries/drive.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readRows } from "../../ground/db/read-rows.ts";
import { findOlderThreads } from "../search/older-threads.ts";
import {
  type PoolThread,
  poolSearchOf,
  runSearchPools,
  type SearchPools,
} from "../search/search-pools.ts";

export interface Findings extends SearchPools {
  query: string;
  spaceId: string;
  /** By the id of the app's drive item. */
  appIcons: ReadonlyMap<string, string>;
  /** Those that the service alone knows; null until it has been asked. */
  olderThreads: readonly PoolThread[] | null;
}

/** Reads the pools for what is typed: for the first key at once, and for the last one always. */
export class PaletteSearch {
  static readonly intervalMs = 150;

  /** Of the newest search that has answered; a failed one leaves them. */
  @observableRef accessor findings: Findings | null = null;

  private searchVersion = 0;
  private lastStartedAt = Number.NEGATIVE_INFINITY;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly runtime: AppRuntime) {}

  request(query: string) {
    clearTimeout(this.timer);
    const waitMs = this.lastStartedAt + PaletteSearch.intervalMs - performance.now();
    if (waitMs > 0) {
      this.timer = setTimeout(() => this.request(query), Math.ceil(waitMs));
      return;
    }
    this.lastStartedAt = performance.now();
    this.run(query).catch((error) => console.error("[palette] the search failed", error));
  }

  @action reset() {
    clearTimeout(this.timer);
    this.searchVersion++;
    this.findings = null;
  }

  private async run(query: string) {
    const version = ++this.searchVersion;
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) return;
    const pools = await runSearchPools(poolSearchOf(this.runtime, query));
    const appIcons = await this.readAppIcons(pools);
    const isCurrent = () => version === this.searchVersion;
    if (!isCurrent()) return;
    const findings = { ...pools, query, spaceId, appIcons };
    this.take({ ...findings, olderThreads: null });
    const olderThreads = await findOlderThreads(this.runtime, query, pools.threads, isCurrent);
    if (isCurrent()) this.take({ ...findings, olderThreads });
  }

  /** The drive knows them too, but would bring all its rows into the page for it. */
  private async readAppIcons({ driveItems }: SearchPools) {
    const icons = new Map<string, string>();
    const read = async (id: string) => {
      const [row] = await readRows(this.runtime.db, selectDriveItemById(id));
      if (row?.app_icon_url) icons.set(id, String(row.app_icon_url));
    };
    await Promise.all(driveItems.map(({ id, itemType }) => itemType === "app" && read(id)));
    return icons;
  }

  @action private take(findings: Findings) {
    this.findings = findings;
  }
}
