import { action, computed, observable, reaction, when } from "mobx";
import type { Directory } from "../../../../sync/queries/fs-listings.ts";
import { computerOffline } from "../../../../types/failure-codes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { hasCode } from "../../../ground/api/responses.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { FsCacheDirectoryNotFoundError } from "../../fs/fs-source.ts";
import type { FsNodeState } from "../availability.ts";
import { fsNodeKey } from "../node-keys.ts";
import type { DirectoryListings, Listing } from "./directory-listings.ts";

/** The user's own requests need connections too. */
const maxRunning = 4;

/** What is written comes to the tree by way of the database. */
const arrivalMs = 1000;

/**
 * The service may not know a new storage yet, whose row is on the way, or wait for a computer after a restart. Each try
 * waits twice as long as the one before.
 */
const retryMs = 1000;
const maxRetries = 6;

/** "offline" is the computer that has the files. */
type Failure = "offline" | "unreachable";

/**
 * Has the directories of the tree listed, each when it is not cached or may have changed. One that fails
 * is tried again for a while, and then waits for the next connection, or until the user opens something.
 */
export class DirectoryLoader {
  private readonly states = observable.map<string, "running" | Failure>();
  /** The listings that directories had after they were last loaded: what is stale there is not yet read anew. */
  private readonly settled = new Map<string, Listing | undefined>();
  private readonly retries = new Map<string, number>();
  private readonly openContainers = new Set<string>();
  private readonly disposers = new Disposers();

  /** `directories` has the root of each container that can be reached, and what is open in it. */
  constructor(
    private readonly runtime: AppRuntime,
    private readonly listings: DirectoryListings,
    private readonly directories: () => readonly Directory[],
    private readonly onGone: (directoryKey: string) => void,
  ) {}

  init() {
    const { broadcast, server } = this.runtime;
    this.disposers.add(
      reaction(
        () => this.keys,
        (keys) => this.forgetAllBut(keys),
      ),
      reaction(
        () => this.next,
        (directories) => {
          for (const directory of directories) void this.load(directory);
        },
        { fireImmediately: true },
      ),
      reaction(
        () => server.reachable,
        (isReachable) => isReachable && this.retryFailed(),
      ),
      broadcast.onConnected(() => this.retryFailed()),
    );
  }

  close() {
    this.disposers.dispose();
    this.forgetAllBut(new Set());
  }

  /** What a row says of its directory. While that shows from the cache, nobody need know that it is loading. */
  nodeStateOf(directoryKey: string): FsNodeState {
    const listing = this.listings.get(directoryKey);
    const state = this.states.get(directoryKey);
    if (!state || (listing && !listing.isStale)) return {};
    if (state !== "running") return { fsStatus: "unavailable", fsUnavailableReason: state };
    return listing?.entries === null ? { fsStatus: "loading" } : {};
  }

  @action retryFailed() {
    for (const [key, state] of this.states) if (state !== "running") this.states.delete(key);
  }

  @computed private get keys(): ReadonlySet<string> {
    return new Set(this.directories().map(keyOf));
  }

  @computed private get next(): readonly Directory[] {
    const running = [...this.states.values()].filter((state) => state === "running").length;
    return this.directories()
      .filter((directory) => this.isDue(directory))
      .slice(0, maxRunning - running);
  }

  private isDue(directory: Directory): boolean {
    const key = keyOf(directory);
    if (this.states.has(key)) return false;
    if (directory.path === "" && !this.openContainers.has(directory.containerId)) return true;
    const listing = this.listings.get(key);
    return listing?.isStale === true && this.settled.get(key) !== listing;
  }

  private async load(directory: Directory): Promise<void> {
    const key = keyOf(directory);
    this.setState(key, "running");
    try {
      // What was marked stale while it was loaded may be older than the mark.
      do await this.request(directory);
      while (await this.isStale(directory));
      this.settled.set(key, this.listings.get(key));
      this.retries.delete(key);
      this.setState(key, undefined);
    } catch (error) {
      if (!this.keys.has(key)) return this.setState(key, undefined);
      this.setState(key, hasCode(error, computerOffline) ? "offline" : "unreachable");
      if (error instanceof FsCacheDirectoryNotFoundError && directory.path) this.onGone(key);
      else this.retryLater(key);
      return;
    }
    await this.replaceLost(directory);
  }

  /** The cache may have dropped it before the tree has read it, and nothing would tell of that. */
  private async replaceLost(directory: Directory): Promise<void> {
    const key = keyOf(directory);
    const isRead = () => !this.keys.has(key) || !this.listings.get(key)?.isStale;
    await when(isRead, { timeout: arrivalMs }).catch(() => {});
    if (isRead() || this.states.has(key)) return;
    const { path, containerId } = directory;
    const { cache } = this.runtime.drive;
    const isLost = (await cache.fs.readCachedState(containerId, path)) === null;
    if (isLost) await this.request(directory).catch(() => {});
  }

  private retryLater(key: string) {
    const count = this.retries.get(key) ?? 0;
    if (count === maxRetries) return;
    this.retries.set(key, count + 1);
    setTimeout(
      () => {
        const isFailed = this.states.has(key) && this.states.get(key) !== "running";
        if (isFailed && this.runtime.server.reachable) this.setState(key, undefined);
      },
      retryMs * 2 ** count,
    );
  }

  private async request({ containerId, path }: Directory): Promise<void> {
    const { fs } = this.runtime;
    if (path || this.openContainers.has(containerId)) return fs.loadDirectory(containerId, path);
    await fs.openContainer(containerId);
    this.openContainers.add(containerId);
  }

  private async isStale({ containerId, path }: Directory): Promise<boolean> {
    const state = await this.runtime.drive.cache.fs.readCachedState(containerId, path);
    return state?.stale ?? false;
  }

  @action private setState(key: string, state: "running" | Failure | undefined) {
    if (state) this.states.set(key, state);
    else this.states.delete(key);
  }

  @action private forgetAllBut(keys: ReadonlySet<string>) {
    for (const [key, state] of this.states) {
      if (state !== "running" && !keys.has(key)) this.states.delete(key);
    }
    for (const known of [this.settled, this.retries]) {
      for (const key of known.keys()) if (!keys.has(key)) known.delete(key);
    }
    for (const id of this.openContainers) {
      if (keys.has(fsNodeKey(id, ""))) continue;
      this.openContainers.delete(id);
      this.runtime.fs.closeContainer(id).catch(() => {});
    }
  }
}

function keyOf({ containerId, path }: Directory): string {
  return fsNodeKey(containerId, path);
}
