import { action, observable } from "mobx";
import { parseJson } from "../../../json.ts";
import type { SpaceSummary } from "../../../types/accounts.ts";
import { actorIdOf } from "../../../types/active-session.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SpaceConnection } from "./space-connection.ts";
import type { SpaceStore } from "./space-store.ts";

/** The first two are a window's own; the last is shared, so that a new window opens where one was. */
type StoredKey = "current_space_id" | "current_space_data" | "last_current_space_id";

/** Which space is open; remembered for each identity. */
export class SpaceSelectionStore {
  @observable accessor currentSpaceId: string | null = null;
  /** What the user or the stored selection asked for; it opens as soon as the list holds it. */
  @observable accessor selectedSpaceIntentId: string | null = null;
  /** False between two identities, until the stored selection of the next one is read. */
  @observable accessor hydrationComplete = true;

  private hydrationGeneration = 0;
  private readonly connection: SpaceConnection;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly store: SpaceStore,
  ) {
    this.connection = new SpaceConnection(runtime);
  }

  close() {
    this.connection.dropBroadcast();
    this.runtime.mux.disconnect();
  }

  /** Goes back to the space that the active identity had open. */
  async rehydrate(): Promise<void> {
    const generation = ++this.hydrationGeneration;
    await this.runtime.storage.whenReady?.().catch(() => {});
    if (generation === this.hydrationGeneration) this.applyStoredSelection();
  }

  invalidateHydration() {
    this.hydrationGeneration++;
  }

  @action async setCurrentSpace(spaceId: string | null): Promise<void> {
    const { list, membership } = this.store;
    this.invalidateHydration();
    this.selectedSpaceIntentId = spaceId;
    this.currentSpaceId = spaceId;
    if (!list.find(spaceId) && membership.cachedSpaces.some(({ id }) => id === spaceId)) {
      list.setSpaces(membership.cachedSpaces);
    }
    this.persist("current_space_id", spaceId);
    this.persist("last_current_space_id", spaceId);
    this.persistSpaceData();
    await this.connect();
    this.runtime.debug.recordTransition("space-selected", { spaceId });
  }

  /** The row of the open space has arrived or changed. */
  confirmCurrentSpace() {
    // It was opened for being the first, which it need not stay.
    if (!this.read("current_space_id")) this.persist("current_space_id", this.currentSpaceId);
    this.persistSpaceData();
    void this.connect();
  }

  @action prepareForSessionTransition() {
    this.clear();
    this.hydrationComplete = false;
    this.runtime.mux.disconnect();
  }

  /** Forgets this window's space; the one that new windows open stays. */
  @action reset() {
    this.clear();
    this.hydrationComplete = true;
    this.persist("current_space_id", null);
    this.persist("current_space_data", null);
  }

  @action private applyStoredSelection() {
    const { list, membership } = this.store;
    const cached = membership.cachedSpaces;
    const spaceId =
      this.read("current_space_id") ?? this.read("last_current_space_id") ?? cached[0]?.id ?? null;
    this.selectedSpaceIntentId = spaceId;
    this.hydrationComplete = true;
    if (list.watchHasEmitted) {
      if (list.find(spaceId)) list.reconcileCurrentSpace();
      return;
    }
    const stored = parseJson(this.read("current_space_data")) as SpaceSummary | undefined;
    const space = [stored, ...cached].find((candidate) => candidate?.id === spaceId);
    this.currentSpaceId = spaceId;
    list.setSpaces(space ? [space] : []);
  }

  private async connect(): Promise<void> {
    // The views have been told already, and draw the space before the network hears of it.
    await Promise.resolve();
    await this.connection.follow(() => this.currentSpaceId);
  }

  private clear() {
    this.invalidateHydration();
    this.currentSpaceId = null;
    this.selectedSpaceIntentId = null;
    this.connection.dropBroadcast();
  }

  private persistSpaceData() {
    const space = this.store.list.find(this.currentSpaceId);
    this.persist("current_space_data", space && JSON.stringify(space));
  }

  private persist(key: StoredKey, value: string | null) {
    const { storage } = this.runtime;
    try {
      if (value === null) storage.remove(this.ofIdentity(key));
      else storage.set(this.ofIdentity(key), value);
    } catch (error) {
      const verb = value === null ? "clear" : "persist";
      this.store.onAsyncError(`${verb} ${key.replaceAll("_", " ")}`, error);
    }
  }

  private read(key: StoredKey): string | null {
    return this.runtime.storage.get(this.ofIdentity(key));
  }

  private ofIdentity(key: StoredKey): string {
    const active = this.runtime.session.activeSession;
    if (!active) return key;
    return `${key}:${active.type}:${actorIdOf(active)}`;
  }
}
