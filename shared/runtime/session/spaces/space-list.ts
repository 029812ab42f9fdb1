import { action, computed, observable, observableRef, reaction, runInAction, when } from "mobx";
import { dedupeById } from "../../../sync/dedupe-by-id.ts";
import { selectSessionSpaces } from "../../../sync/queries/spaces.ts";
import type { SpaceSummary } from "../../../types/accounts.ts";
import { actorIdOf } from "../../../types/active-session.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { spaceFromRow } from "./space-from-row.ts";
import type { SpaceStore } from "./space-store.ts";

/** The spaces that the accounts should remember for a user or a computer. */
export interface SpaceRegistrySnapshot {
  type: "user" | "computer";
  id: string;
  spaces: readonly SpaceSummary[];
}

/**
 * The identity's spaces, from four sources: the rows of the database; what the accounts remember,
 * until rows come; and this page's own creations and deletions, until the rows show them.
 */
export class SpaceList {
  @observable accessor isLoading = true;
  /** The list is known well enough to open the shell on it. */
  @observable accessor spacesReady = false;

  /** Null before the first delivery. */
  @observableRef private accessor watcherRows: readonly SpaceSummary[] | null = null;
  @observableRef private accessor seededSpaces: readonly SpaceSummary[] = [];
  /** The last space is known to have gone: no rows now means no spaces, whatever the accounts remember. */
  @observable private accessor wasEmptied = false;
  private readonly added = observable.map<string, SpaceSummary>({}, { deep: false });
  private readonly removedIds = observable.set<string>();

  private watchGeneration = 0;
  private stopWatch: Disposer | null = null;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly store: SpaceStore,
  ) {}

  init() {
    this.disposers.add(
      reaction(
        () =>
          this.runtime.syncStatus.firstPrioritySynced && this.watchHasEmitted && !this.spacesReady,
        (isDue) => {
          if (isDue) void this.settleReadiness();
        },
        { fireImmediately: true },
      ),
      reaction(
        () => this.registrySnapshot(),
        (snapshot) => {
          if (snapshot) this.remember(snapshot);
        },
        { fireImmediately: true, equals: sameSnapshot },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.stopWatching();
  }

  @computed get spaces(): readonly SpaceSummary[] {
    const all = dedupeById([...this.baseSpaces, ...this.added.values()]);
    return all.filter(({ id }) => !this.removedIds.has(id));
  }

  @computed get watchHasEmitted(): boolean {
    return this.watcherRows !== null;
  }

  find(spaceId: string | null): SpaceSummary | null {
    return this.spaces.find(({ id }) => id === spaceId) ?? null;
  }

  @action startWatching() {
    this.stopWatching();
    this.watcherRows = null;
    this.wasEmptied = false;
    this.spacesReady = false;
    const { db, session } = this.runtime;
    const [sql, params] = selectSessionSpaces(session.activeSession);
    if (sql === null) return;
    this.stopWatch = db.watchRows(
      sql,
      params,
      (rows) => this.syncSpaces(rows.map(spaceFromRow)),
      runInAction,
      // No screen opens without this list.
      { priority: 0 },
    );
  }

  stopWatching() {
    this.watchGeneration++;
    this.stopWatch?.();
    this.stopWatch = null;
  }

  /** Shown until the database answers. */
  @action setSpaces(spaces: readonly SpaceSummary[]) {
    this.seededSpaces = spaces;
  }

  @action upsertOptimisticSpace(space: SpaceSummary) {
    this.removedIds.delete(space.id);
    // The row can be faster than the service's answer, and then no delivery would follow to take
    // the entry out again.
    if (!this.hasRow(space.id)) this.added.set(space.id, space);
    this.spacesReady = true;
  }

  /** A new space has no row yet that a write could change. Until it has, the change is only shown. */
  @action async untilStored(spaceId: string, change: Partial<SpaceSummary>): Promise<void> {
    const created = this.added.get(spaceId);
    if (created) this.added.set(spaceId, { ...created, ...change });
    await when(() => !this.added.has(spaceId));
  }

  /** Answers what brings the space back. */
  @action removeOptimisticSpace(spaceId: string): () => void {
    const { watchGeneration } = this;
    const created = this.added.get(spaceId);
    this.added.delete(spaceId);
    this.removedIds.add(spaceId);
    return action(() => {
      if (watchGeneration !== this.watchGeneration) return;
      if (created) this.upsertOptimisticSpace(created);
      else this.removedIds.delete(spaceId);
    });
  }

  @action syncSpaces(spaces: readonly SpaceSummary[], isLoading = false) {
    const rows = dedupeById(spaces);
    this.isLoading = isLoading;
    if (isLoading && rows.length === 0 && this.spaces.length > 0) return;

    const { firstPrioritySynced } = this.runtime.syncStatus;
    if (rows.length > 0) this.wasEmptied = false;
    else if (firstPrioritySynced && this.watcherRows?.length) this.wasEmptied = true;
    const lost = this.openSpaceLostIn(rows);
    this.watcherRows = rows;
    this.seededSpaces = [];
    if (firstPrioritySynced && rows.length > 0) this.spacesReady = true;
    if (isLoading) return;

    for (const id of this.removedIds) if (!this.hasRow(id)) this.removedIds.delete(id);
    for (const id of this.added.keys()) if (this.hasRow(id)) this.added.delete(id);
    if (lost) this.runtime.panes.chat.leaveLostSpace(lost);
    this.reconcileCurrentSpace();
    const { selection } = this.store;
    if (this.hasRow(selection.currentSpaceId)) selection.confirmCurrentSpace();
  }

  /** Opens the space that was asked for, else keeps the open one, else opens the first. */
  reconcileCurrentSpace() {
    const { selection } = this.store;
    const { selectedSpaceIntentId, currentSpaceId } = selection;
    const space = this.find(selectedSpaceIntentId) ?? this.find(currentSpaceId) ?? this.spaces[0];
    const spaceId = space?.id ?? null;
    if (spaceId !== currentSpaceId) void selection.setCurrentSpace(spaceId);
  }

  @action reset() {
    this.stopWatching();
    this.watcherRows = null;
    this.seededSpaces = [];
    this.wasEmptied = false;
    this.added.clear();
    this.removedIds.clear();
    this.spacesReady = false;
    this.isLoading = true;
  }

  private get baseSpaces(): readonly SpaceSummary[] {
    const rows = this.watcherRows;
    if (!rows) return this.seededSpaces;
    return rows.length > 0 || this.wasEmptied ? rows : this.store.membership.cachedSpaces;
  }

  /** Somebody has sent the user away from what they look at, or has deleted it. */
  private openSpaceLostIn(rows: readonly SpaceSummary[]): SpaceSummary | undefined {
    const { currentSpaceId } = this.store.selection;
    if (!currentSpaceId || this.removedIds.has(currentSpaceId)) return undefined;
    if (rows.some(({ id }) => id === currentSpaceId)) return undefined;
    return this.watcherRows?.find(({ id }) => id === currentSpaceId);
  }

  private hasRow(spaceId: string | null): boolean {
    return this.watcherRows?.some(({ id }) => id === spaceId) ?? false;
  }

  /** The status can tell of the first sync before the watch tells of its rows, so they are read. */
  private async settleReadiness(): Promise<void> {
    const { db, session } = this.runtime;
    const generation = this.watchGeneration;
    const [sql, params] = selectSessionSpaces(session.activeSession);
    const rows = sql === null ? null : await db.getAll(sql, params).catch(() => null);
    if (generation !== this.watchGeneration || this.spacesReady) return;
    if (rows?.length) return this.syncSpaces(rows.map(spaceFromRow));
    const areRowsToCome = rows !== null && this.store.membership.cachedSpaces.length > 0;
    runInAction(() => {
      this.spacesReady = !areRowsToCome;
    });
    if (areRowsToCome) await this.doubtRememberedSpaces();
  }

  /** They may have gone before this database held them, and then no row would ever come or leave. */
  private async doubtRememberedSpaces(): Promise<void> {
    const generation = this.watchGeneration;
    const { spaces } = await this.runtime.auth.fetchSessionProfile();
    if (generation !== this.watchGeneration || this.spacesReady || spaces?.length !== 0) return;
    runInAction(() => {
      this.wasEmptied = true;
      this.spacesReady = true;
      this.reconcileCurrentSpace();
    });
  }

  /** Null while the list says nothing certain. */
  private registrySnapshot(): SpaceRegistrySnapshot | null {
    const active = this.runtime.session.activeSession;
    if (!active || !this.spacesReady) return null;
    const { spaces } = this;
    const mayBeEmpty =
      this.removedIds.size > 0 || this.wasEmptied || this.store.membership.state === "empty";
    if (spaces.length === 0 && !mayBeEmpty) return null;
    return { type: active.type, id: actorIdOf(active), spaces };
  }

  private remember({ type, id, spaces }: SpaceRegistrySnapshot) {
    const { accounts } = this.runtime;
    const [write, what] =
      type === "user"
        ? [accounts.updateSpaces(id, [...spaces]), "spaces"]
        : [accounts.updateComputerSpaces(id, [...spaces]), "computer spaces"];
    write.catch((error) =>
      this.store.onAsyncError(`propagate ${what} to accounts registry`, error),
    );
  }
}

const comparedFields = ["id", "name", "identifier", "logoPath", "updatedAt"] as const;

function sameSnapshot(a: SpaceRegistrySnapshot | null, b: SpaceRegistrySnapshot | null): boolean {
  if (!a || !b) return a === b;
  return (
    a.type === b.type &&
    a.id === b.id &&
    a.spaces.length === b.spaces.length &&
    a.spaces.every((space, index) =>
      comparedFields.every((field) => space[field] === b.spaces[index]?.[field]),
    )
  );
}
