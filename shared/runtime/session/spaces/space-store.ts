import { action, compareStructural, computed, reaction, runInAction } from "mobx";
import { updateSpaceName } from "../../../sync/queries/spaces.ts";
import type { SpaceSummary } from "../../../types/accounts.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse, readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SpaceList } from "./space-list.ts";
import { SpaceLogos } from "./space-logos.ts";
import { type MembershipState, SpaceMembership } from "./space-membership.ts";
import { SpaceSelectionStore } from "./space-selection-store.ts";

/** The spaces of the identity and the one that is open; creates, renames and deletes them. */
export class SpaceStore implements RuntimeModule {
  readonly membership: SpaceMembership;
  readonly list: SpaceList;
  readonly selection: SpaceSelectionStore;

  /** A request for a new space that has not been granted. Sent again it has the same id, and makes no second one. */
  private creation: { name: string; userId: string; requestId: string } | null = null;
  private readonly logos: SpaceLogos;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.membership = new SpaceMembership(runtime);
    this.list = new SpaceList(runtime, this);
    this.selection = new SpaceSelectionStore(runtime, this);
    this.logos = new SpaceLogos(runtime);
  }

  init() {
    const { session, syncStatus, auth } = this.runtime;
    const atOnce = { fireImmediately: true, equals: compareStructural };
    this.list.init();
    this.disposers.add(
      // Until the session has opened its own database, the last identity's would answer.
      reaction(
        () => session.hasActiveSession && syncStatus.localReady,
        (isOpen) => (isOpen ? this.list.startWatching() : this.list.stopWatching()),
        atOnce,
      ),
      reaction(
        () => this.spaces.map(({ id, logoPath }) => [id, logoPath]),
        () => this.resolveSpaceLogoUrls(),
        atOnce,
      ),
      // The list is shown from the local database before there is a token to fetch logos with.
      auth.subscribe(() => this.resolveSpaceLogoUrls()),
    );
  }

  close() {
    this.disposers.dispose();
    this.list.close();
    this.selection.close();
    this.logos.resolve([]);
  }

  get spaces(): readonly SpaceSummary[] {
    return this.list.spaces;
  }

  @computed get hasSpaces(): boolean {
    return this.spaces.length > 0;
  }

  get spacesReady(): boolean {
    return this.list.spacesReady;
  }

  get isLoading(): boolean {
    return this.list.isLoading;
  }

  get hasSynced(): boolean {
    return this.runtime.syncStatus.hasSynced;
  }

  @computed get isReady(): boolean {
    return (!this.isLoading && this.hasSynced) || this.hasSpaces;
  }

  @computed get showLoadingInUI(): boolean {
    return this.isLoading || (!this.hasSpaces && !this.hasSynced);
  }

  get membershipState(): MembershipState {
    return this.membership.state;
  }

  get currentSpaceId(): string | null {
    return this.selection.currentSpaceId;
  }

  get selectedSpaceIntentId(): string | null {
    return this.selection.selectedSpaceIntentId;
  }

  get hydrationComplete(): boolean {
    return this.selection.hydrationComplete;
  }

  @computed get currentSpace(): SpaceSummary | null {
    return this.list.find(this.currentSpaceId);
  }

  get currentSpaceLogoUrl(): string | undefined {
    return this.logoUrlForSpace(this.currentSpaceId ?? "");
  }

  logoUrlForSpace(spaceId: string): string | undefined {
    return this.logos.urls.get(spaceId);
  }

  syncSpaces(spaces: readonly SpaceSummary[], isLoading = false) {
    this.list.syncSpaces(spaces, isLoading);
  }

  rehydrate() {
    void this.selection.rehydrate();
  }

  setCurrentSpace(spaceId: string | null): Promise<void> {
    return this.selection.setCurrentSpace(spaceId);
  }

  @action prepareForSessionTransition() {
    this.selection.prepareForSessionTransition();
    this.list.reset();
  }

  /** A user's session stops. */
  @action reset() {
    this.selection.reset();
    this.list.reset();
  }

  /** The new space is listed and open before its row arrives. Answers its id. */
  async createSpace(name: string, identifier?: string): Promise<string> {
    const { api, session, locale, computer } = this.runtime;
    const userId = session.user?.id;
    if (!userId) throw new Error("Must be logged in to create a space");
    const deviceId = computer.deviceComputerId ?? undefined;
    if (this.creation?.name !== name || this.creation.userId !== userId) {
      this.creation = { name, userId, requestId: crypto.randomUUID() };
    }
    const { requestId } = this.creation;
    const json = { name, identifier, userId, locale: locale.currentLocale, deviceId, requestId };
    const created = await readJsonResponse<{ id: string; identifier?: string }>(
      api.rpc.post("/spaces", { json }),
    );
    this.creation = null;
    // The window has gone over to another account meanwhile, whose space this is not.
    if (session.user?.id !== userId) return created.id;

    const now = Date.now();
    const slug = created.identifier ?? identifier ?? name.toLowerCase().replace(/[^a-z0-9]+/g, "-");
    await runInAction(() => {
      const space = { id: created.id, identifier: slug, name, createdAt: now, updatedAt: now };
      this.list.upsertOptimisticSpace(space);
      return this.setCurrentSpace(created.id);
    });
    return created.id;
  }

  /** The space goes at once, and comes back if the service does not delete it. */
  @action async deleteSpace(spaceId: string): Promise<void> {
    const wasOpen = spaceId === this.currentSpaceId;
    const restore = this.list.removeOptimisticSpace(spaceId);
    const successorId = this.spaces[0]?.id ?? null;
    if (wasOpen) void this.setCurrentSpace(successorId);
    try {
      const { rpc } = this.runtime.api;
      await expectOkResponse(rpc.delete("/spaces/:spaceId", { param: { spaceId } }));
    } catch (error) {
      runInAction(() => {
        restore();
        // Whoever has chosen another space meanwhile stays there.
        const reopens = wasOpen && this.currentSpaceId === successorId && this.list.find(spaceId);
        if (reopens) void this.setCurrentSpace(spaceId);
      });
      throw error;
    }
  }

  async renameSpace(spaceId: string, name: string): Promise<void> {
    await this.list.untilStored(spaceId, { name });
    await this.runtime.db.execute(...updateSpaceName(spaceId, name, Date.now()));
  }

  resolveSpaceLogoUrls() {
    this.logos.resolve(this.spaces);
  }

  onAsyncError(what: string, error: unknown) {
    console.error(`[spaces] ${what} failed:`, error);
  }
}
