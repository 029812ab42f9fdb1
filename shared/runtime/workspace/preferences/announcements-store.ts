/*
 * Works out which announcement cards to show, which one has its modal open and which are
 * dismissed. Cards pass from the catalogue through the platform and sign-in filters, then lose the
 * dismissed ones, all as computed values. Dismissals live in the user preferences when signed in
 * and in a field here otherwise; dismissedIds and writeDismissed hide that choice from the rest.
 * Stale ids are pruned only after init has run, and close ends that and resets the state.
 */
import { action, computed, observable, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { type Announcement, announcements, compareAnnouncements } from "./announcements.ts";

/** The stack of cards at the foot of the sidebar, and which of them the user has dismissed. */
export class AnnouncementsStore implements RuntimeModule {
  /** The card whose modal is open. */
  @observable accessor openId: string | null = null;
  /** What was dismissed while signed out; it goes with the page. */
  @observableRef accessor sessionDismissedIds: string[] = [];
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly catalogue = announcements,
  ) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.dismissedIds,
        (ids) => this.prune(ids),
        { fireImmediately: true },
      ),
    );
  }

  @action close() {
    this.disposers.dispose();
    this.openId = null;
    this.sessionDismissedIds = [];
  }

  @computed get dismissedIds(): string[] {
    const { userPreferences } = this.runtime;
    return this.isSignedIn ? userPreferences.dismissedAnnouncementIds : this.sessionDismissedIds;
  }

  @computed get allCards(): Announcement[] {
    // A card without platforms passes everywhere, one with an empty list nowhere. The filters
    // return new arrays, so sorting leaves the catalogue as it was.
    return this.catalogue
      .filter(({ platforms }) => platforms?.includes(this.runtime.platform) ?? true)
      .filter(({ kind }) => this.isSignedIn || kind === "whats_new")
      .sort(compareAnnouncements);
  }

  /** None until it is known which were dismissed on other devices. */
  @computed get activeCards(): Announcement[] {
    const { syncStatus, userPreferences } = this.runtime;
    // Signed-out users need not wait, as their dismissals are in memory.
    if (this.isSignedIn && !(syncStatus.hasSynced && userPreferences.loaded)) return [];
    return this.allCards.filter(({ id }) => !this.dismissedIds.includes(id));
  }

  /**
   * Looks in allCards, not activeCards, so a dismissed card can still be open. An id that is no
   * longer offered, such as a "get_started" card after signing out, gives null.
   */
  @computed get openCard(): Announcement | null {
    return this.allCards.find(({ id }) => id === this.openId) ?? null;
  }

  @computed get hostVisible(): boolean {
    return this.peekCount > 0 || this.openCard !== null;
  }

  @computed get peekCount(): number {
    return this.activeCards.length;
  }

  @action open(id: string) {
    if (this.allCards.some((card) => card.id === id)) this.openId = id;
  }

  @action closeOpen() {
    this.openId = null;
  }

  @action acknowledge() {
    // The id must be read before closeOpen clears it.
    const id = this.openId;
    this.closeOpen();
    if (id) this.dismiss(id);
  }

  /** A card whose action does something else than opening it has served its purpose. */
  @action clickCard(id: string, cardAction: (openCard: () => void) => void) {
    // Signed out, the card's own action is not run: the click just opens the card.
    if (!this.isSignedIn) return this.open(id);
    let hasOpened = false;
    // The flag is read as soon as cardAction returns, so the callback has to be called
    // synchronously to keep the card from being dismissed.
    cardAction(() => {
      hasOpened = true;
      this.open(id);
    });
    if (!hasOpened) this.dismiss(id);
  }

  @action dismiss(id: string) {
    if (!this.isKnown(id) || this.dismissedIds.includes(id)) return;
    this.writeDismissed([...this.dismissedIds, id]);
  }

  @action dismissAll() {
    const ids = this.activeCards.map(({ id }) => id);
    // The dismissed ids come first and keep their order: "desktop", "old", "new" with "start"
    // still active becomes those three, then "start".
    if (ids.length > 0) this.writeDismissed([...new Set([...this.dismissedIds, ...ids])]);
  }

  private get isSignedIn(): boolean {
    return this.runtime.session.isLoggedInAsUser;
  }

  private isKnown(id: string): boolean {
    return this.catalogue.some((card) => card.id === id);
  }

  /**
   * Taking a card out of the catalogue also forgets its dismissal. Writing changes dismissedIds
   * and runs the reaction again, which then finds nothing to remove; without the length check it
   * would keep writing.
   */
  private prune(ids: string[]) {
    const known = ids.filter((id) => this.isKnown(id));
    if (known.length < ids.length) this.writeDismissed(known);
  }

  @action private writeDismissed(ids: string[]) {
    if (this.isSignedIn) this.runtime.userPreferences.setDismissedAnnouncementIds(ids);
    else this.sessionDismissedIds = ids;
  }
}

/**
 * The store is made and initialised on the first call and kept on the runtime, so later callers
 * share its open card and dismissals.
 */
export function announcementsOf(runtime: AppRuntime): AnnouncementsStore {
  const place = runtime.announcements;
  if (!place.store) {
    place.store = new AnnouncementsStore(runtime);
    place.store.init();
  }
  return place.store;
}
