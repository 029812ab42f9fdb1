import { action, computed, observableRef } from "mobx";
import { fsNodeKey, movedAmong, parseFsNodeKey, splitFsPath } from "../node-keys.ts";

const noKeys: ReadonlySet<string> = new Set();

/** Which rows of a tree are open. */
export class OpenRows {
  /** Ids of items, and keys of directories in their containers. */
  @observableRef accessor expandedKeys = noKeys;
  /** The apps whose files the user has asked to see. */
  @observableRef accessor browsingFiles = noKeys;

  /** The open rows directly below the directory with this key; those of items are below none. */
  openBelow(directoryKey: string | null): ReadonlySet<string> {
    return this.keysByParent.get(directoryKey) ?? noKeys;
  }

  /** Of these rows and all below them. */
  openWithin(keys: readonly string[]): string[] {
    return [...this.expandedKeys].filter((open) =>
      keys.some((key) => open === key || open.startsWith(`${key}/`)),
    );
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
    this.closeAll((one) => one === removed || one.startsWith(below));
  }

  /** All of its directories, but not the container itself. */
  @action collapseDirectories(containerId: string) {
    this.closeAll((key) => key.startsWith(fsNodeKey(containerId, "")));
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

  private closeAll(isClosed: (key: string) => boolean) {
    const kept = [...this.expandedKeys].filter((key) => !isClosed(key));
    if (kept.length < this.expandedKeys.size) this.expandedKeys = new Set(kept);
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
}

/** One directory has one key, however its path is written. */
function canonical(key: string): string {
  const place = parseFsNodeKey(key);
  return place ? fsNodeKey(place.containerId, place.path) : key;
}
