import { action, computed, observableRef, reaction } from "mobx";
import { listOf, parseRecord, textOf } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../disposers.ts";
import { fsNodeKey, movedAmong, parseFsNodeKey, splitFsPath } from "../node-keys.ts";

/** Whoever opens many rows in a row has them written once. */
const SAVE_DELAY_MS = 500;

const NO_KEYS: ReadonlySet<string> = new Set();

/** Which rows of the tree are open. Each space has its own. */
export class TreeExpansion {
  /** Ids of items, and keys of directories in their containers. */
  @observableRef accessor expandedKeys = NO_KEYS;
  /** The apps whose files the user has asked to see. */
  @observableRef accessor browsingFiles = NO_KEYS;
  private spaceId: string | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.disposers.add(
      reaction(
        () => runtime.space.currentSpaceId,
        (spaceId) => this.switchTo(spaceId),
        { fireImmediately: true },
      ),
      reaction(
        () => [this.expandedKeys, this.browsingFiles],
        () => this.save(),
        { delay: SAVE_DELAY_MS },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.save();
  }

  /** The open rows directly below the directory with this key; those of items are below none. */
  openBelow(directoryKey: string | null): ReadonlySet<string> {
    return this.keysByParent.get(directoryKey) ?? NO_KEYS;
  }

  isExpanded(key: string): boolean {
    return this.expandedKeys.has(key);
  }

  toggle(key: string) {
    if (this.isExpanded(canonical(key))) this.collapse(key);
    else this.expand(key);
  }

  @action expand(key: string) {
    const added = canonical(key);
    if (!this.isExpanded(added)) this.expandedKeys = new Set(this.expandedKeys).add(added);
  }

  /** With all below it, so that it opens again as it did the first time. */
  @action collapse(key: string) {
    const removed = canonical(key);
    const below = parseFsNodeKey(removed) ? `${removed}/` : fsNodeKey(removed, "");
    const kept = [...this.expandedKeys].filter((one) => one !== removed && !one.startsWith(below));
    if (kept.length < this.expandedKeys.size) this.expandedKeys = new Set(kept);
  }

  /** What was open stays open at its new place. */
  @action move(moves: ReadonlyMap<string, string>) {
    const keys = [...this.expandedKeys].map((key) => movedAmong(key, moves));
    if (keys.some((key) => !this.isExpanded(key))) this.expandedKeys = new Set(keys);
  }

  @action toggleBrowseFiles(appItemId: string) {
    const browsing = new Set(this.browsingFiles);
    if (browsing.delete(appItemId)) {
      this.collapse(appItemId);
    } else {
      browsing.add(appItemId);
      this.expand(appItemId);
    }
    this.browsingFiles = browsing;
  }

  @computed private get keysByParent(): ReadonlyMap<string | null, ReadonlySet<string>> {
    const byParent = new Map<string | null, Set<string>>();
    for (const key of this.expandedKeys) {
      const place = parseFsNodeKey(key);
      const parent = place && fsNodeKey(place.containerId, splitFsPath(place.path).dirPath);
      const siblings = byParent.get(parent);
      if (siblings) siblings.add(key);
      else byParent.set(parent, new Set([key]));
    }
    return byParent;
  }

  @action private switchTo(spaceId: string | null) {
    this.save();
    this.spaceId = spaceId;
    const { storage, baseStorage } = this.runtime;
    const key = this.storageKey;
    // A new window begins as the last one stood.
    const saved = parseRecord(key && (storage.get(key) ?? baseStorage.get(key)));
    this.expandedKeys = keysIn(saved?.expandedKeys);
    this.browsingFiles = keysIn(saved?.browsingFiles);
  }

  private save() {
    const { storage, baseStorage } = this.runtime;
    const key = this.storageKey;
    if (!key) return;
    const [expandedKeys, browsingFiles] = [[...this.expandedKeys], [...this.browsingFiles]];
    const text = JSON.stringify({ expandedKeys, browsingFiles });
    for (const kept of [storage, baseStorage]) if (kept.get(key) !== text) kept.set(key, text);
  }

  private get storageKey(): string | null {
    return this.spaceId && `tovane:${this.runtime.env}:drive-tree:${this.spaceId}`;
  }
}

/** One directory has one key, however its path is written. */
function canonical(key: string): string {
  const place = parseFsNodeKey(key);
  return place ? fsNodeKey(place.containerId, place.path) : key;
}

function keysIn(saved: unknown): ReadonlySet<string> {
  return new Set(
    listOf(saved)
      .map(textOf)
      .filter((key) => key !== undefined),
  );
}
