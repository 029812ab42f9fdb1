/*
 * Holds the state of one find bar and hands what the user asks for to a driver, which does the
 * searching. A query goes in by `setQuery`, the driver reports by `applyProgress` or
 * `applyResult`, and both of these end in `takeNumbers`, which clamps what it gets. Two sets of
 * numbers are kept: the newest, which decide `canNavigate`, and the visible ones, which feed the
 * label and may lag behind. The overlay hooks and the extra actions are set from outside.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { FindExtraAction } from "../../../types/find.ts";
import type { PanelRect } from "../../../types/overlay.ts";

/** What searches for a bar, and reports back by `applyProgress` or `applyResult`. */
export interface FindDriver {
  setQuery(query: string): void;
  next(): void;
  prev(): void;
  stop(): void;
}

interface FindOverlayHooks {
  show?(anchor: PanelRect): void;
  hide?(): void;
  reposition?(anchor: PanelRect): void;
}

/**
 * NaN and the infinities count as no matches; 3.7 becomes 3 and -2 becomes 0.
 */
export function clampFindTotal(total: number): number {
  return Number.isFinite(total) ? Math.max(0, Math.trunc(total)) : 0;
}

/**
 * Matches count from 1, and 0 stands for none: of 5 matches, an active 0 becomes 1 and a 9 becomes
 * 5.
 */
export function clampActiveMatch(active: number, total: number): number {
  if (total <= 0) return 0;
  return Number.isFinite(active) ? Math.min(Math.max(1, Math.trunc(active)), total) : 1;
}

/** The find bar of a tab of any kind. */
export class FindBarStore {
  @observable accessor open = false;
  @observable accessor query = "";
  @observable accessor activeMatch = 0;
  @observable accessor totalMatches = 0;
  /** What shows stays as it was until a search has a hit or is over, so that it does not flicker. */
  @observable accessor visibleActiveMatch = 0;
  @observable accessor visibleTotalMatches = 0;
  @observable accessor visibleNoResults = false;
  /**
   * False from a new query or a step until the driver reports that it is done.
   */
  @observable accessor resolved = true;
  @observable accessor searching = false;
  /** There are others that have not been looked for. */
  @observable accessor hasFurtherMatches = false;
  /** Why this content can't be searched. */
  @observable private accessor refusal = "";
  @observableRef accessor extraActions: FindExtraAction[] = [];

  @observableRef private accessor driver: FindDriver | null = null;
  private hooks: FindOverlayHooks = {};
  /**
   * The functions behind `extraActions`, by id; the observable list holds the same actions without
   * them.
   */
  private triggers = new Map<string, () => void>();

  get matchLabel(): string {
    const { query, visibleActiveMatch: active, visibleTotalMatches: count } = this;
    if (!query) return "";
    if (this.refusal) return this.refusal;
    // A count of 0 stays blank until a search that is over has confirmed it.
    if (count === 0) return this.visibleNoResults ? t`No results` : "";
    const total = this.hasFurtherMatches ? `${count}+` : count;
    return t`${active} of ${total}`;
  }

  get hasNoResults(): boolean {
    return this.query !== "" && !this.searching && this.resolved && this.visibleNoResults;
  }

  get canNavigate(): boolean {
    return this.query !== "" && this.totalMatches > 0;
  }

  get hasDriver(): boolean {
    return this.driver !== null;
  }

  @action openBar(anchor?: PanelRect) {
    this.open = true;
    this.clearQuery();
    if (anchor) this.hooks.show?.(anchor);
  }

  @action closeBar() {
    if (!this.open) return;
    this.open = false;
    // By `setQuery` rather than `clearQuery`, so that the driver is stopped too.
    this.setQuery("");
    this.hooks.hide?.();
  }

  @action setQuery(query: string) {
    if (!query) {
      this.driver?.stop();
      this.clearQuery();
      return;
    }
    this.query = query;
    this.activeMatch = this.totalMatches = 0;
    this.resolved = false;
    // Without a driver nobody would report the end, so nothing counts as searching.
    this.searching = this.hasDriver;
    // Comes last: a driver may report before this call returns, and the resets above would wipe
    // out its numbers.
    this.driver?.setQuery(query);
  }

  @action refuse(reason: string) {
    this.refusal = reason;
  }

  /** The content has given way to another. Enter searches that too. */
  @action forgetMatches() {
    this.refusal = "";
    this.applyProgress(0, 0, false);
    // The call above reports a finished search with 0 matches, which sets this to true.
    this.visibleNoResults = false;
  }

  next() {
    this.step("next");
  }

  prev() {
    this.step("prev");
  }

  @action applyProgress(active: number, total: number, searching: boolean, hasFurther = false) {
    this.takeNumbers(active, total, !searching);
    this.searching = searching;
    this.resolved = !searching;
    this.hasFurtherMatches = hasFurther;
  }

  /**
   * A result that is not final changes the numbers alone and leaves `searching`, `resolved` and
   * `hasFurtherMatches` as they are.
   */
  @action applyResult(active: number, total: number, final: boolean) {
    if (final) this.applyProgress(active, total, false);
    else this.takeNumbers(active, total, false);
  }

  @action setDriver(driver: FindDriver | null) {
    this.driver = driver;
    // A query that was typed before the driver came is searched now.
    if (driver && this.query) this.setQuery(this.query);
  }

  setOverlayHooks(hooks: FindOverlayHooks) {
    this.hooks = hooks;
  }

  reposition(anchor: PanelRect) {
    if (this.open) this.hooks.reposition?.(anchor);
  }

  @action setExtraActions(actions: (FindExtraAction & { trigger(): void })[]) {
    // If two actions share an id, the last one's trigger is kept.
    this.triggers = new Map(actions.map(({ id, trigger }) => [id, trigger]));
    this.extraActions = actions.map(({ trigger: _, ...shown }) => shown);
  }

  triggerAction(id: string) {
    this.triggers.get(id)?.();
  }

  @action reset() {
    this.open = false;
    this.clearQuery();
  }

  @action private step(direction: "next" | "prev") {
    if (!this.query) return;
    this.resolved = false;
    this.driver?.[direction]();
  }

  private takeNumbers(active: number, total: number, isSettled: boolean) {
    this.totalMatches = clampFindTotal(total);
    this.activeMatch = clampActiveMatch(active, this.totalMatches);
    // While "2 of 5" shows and a new query has found nothing yet, the label stays; a settled 0
    // gets past this line and turns it into "No results".
    if (this.totalMatches === 0 && !isSettled) return;
    this.visibleActiveMatch = this.activeMatch;
    this.visibleTotalMatches = this.totalMatches;
    this.visibleNoResults = this.totalMatches === 0;
  }

  private clearQuery() {
    this.query = "";
    this.forgetMatches();
  }
}
