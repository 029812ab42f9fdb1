/*
 * Keeps the open rows of the current space in storage and swaps them when the space changes. One
 * reaction loads, the other saves after a pause; both go through `storageKey`, which follows
 * `spaceId`.
 */
import { action, reaction } from "mobx";
import { listOf, parseRecord, textOf } from "../../../../json.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { OpenRows } from "./open-rows.ts";

/** Whoever opens many rows in a row has them written once. */
const saveDelayMs = 500;

/** Which rows of the drive's tree are open. Each space has its own. */
export class TreeExpansion extends OpenRows {
  private spaceId: string | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    super();
    // The first reaction runs at once, so the saved rows are in place before the second begins to
    // watch, and loading them at the start counts as no change.
    this.disposers.add(
      reaction(
        () => runtime.space.currentSpaceId,
        (spaceId) => this.switchTo(spaceId),
        { fireImmediately: true },
      ),
      reaction(
        () => [this.expandedKeys, this.browsingFiles],
        () => this.save(),
        { delay: saveDelayMs },
      ),
    );
  }

  close() {
    // Disposing drops a save that still waits for its delay, so the last changes are written by
    // hand.
    this.disposers.dispose();
    this.save();
  }

  @action private switchTo(spaceId: string | null) {
    // Has to run while `spaceId` is still the old one, or the old space's rows would land under
    // the new space's key. At the start there is no space and nothing is written.
    this.save();
    this.spaceId = spaceId;
    const { storage, baseStorage } = this.runtime;
    const key = this.storageKey;
    // A new window begins as the last one stood.
    const saved = parseRecord(key && (storage.get(key) ?? baseStorage.get(key)));
    this.expandedKeys = keysIn(saved?.expandedKeys);
    this.browsingFiles = keysIn(saved?.browsingFiles);
  }

  save() {
    const { storage, baseStorage } = this.runtime;
    const key = this.storageKey;
    if (!key) return;
    const [expandedKeys, browsingFiles] = [[...this.expandedKeys], [...this.browsingFiles]];
    const text = JSON.stringify({ expandedKeys, browsingFiles });
    // Each store is compared by itself, as one may hold the text already while the other doesn't.
    for (const kept of [storage, baseStorage]) if (kept.get(key) !== text) kept.set(key, text);
  }

  private get storageKey(): string | null {
    return this.spaceId && `tovane:${this.runtime.env}:drive-tree:${this.spaceId}`;
  }
}

function keysIn(saved: unknown): ReadonlySet<string> {
  return new Set(
    listOf(saved)
      .map(textOf)
      .filter((key) => key !== undefined),
  );
}
