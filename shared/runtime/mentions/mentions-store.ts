/*
 * Holds the state of a mention picker and runs its searches. A search goes through `begin`, which
 * takes a version number, then through the finder, which is imported on first use, and then
 * through `finish`, unless a later search or a `reset` has raised the version. A chosen row opens
 * a category, goes to the registered action handler or goes to the select handler. While the
 * select handler runs, and shortly after, `search` is held back so that the picker stays closed.
 */
import { msg } from "@lingui/core/macro";
import { action, observable } from "mobx";
import { translate } from "../../locale/i18n.ts";
import type { MentionPickerCategory } from "../../types/mention.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { RuntimeModule } from "../runtime-module.ts";
import {
  type MentionAction,
  type MentionCandidate,
  type MentionRow,
  MentionRowList,
} from "./mention-rows.ts";

type ActionHandler = (action: MentionAction) => void;
type SelectHandler = (candidate: MentionCandidate) => unknown;

const categoryLabels = {
  browser: msg`Browser`,
  terminal: msg`Terminal`,
  tabs: msg`Tabs`,
  apps: msg`Apps`,
  files: msg`Files`,
  threads: msg`Threads`,
};

/**
 * The "@" picker that all fields of a page share. Its search offers no categories yet, so an opened
 * one is empty.
 */
export class MentionsStore extends MentionRowList implements RuntimeModule {
  /** Inserting a chosen mention makes its field search again, which must not reopen the picker. */
  static readonly suppressionMs = { whileSelecting: 4000, afterwards: 350 };

  /** From the first search until `reset`; other lists of suggestions hold back meanwhile. */
  @observable accessor active = false;
  @observable accessor query = "";
  @observable accessor searching = false;
  @observable accessor openCategoryId: MentionPickerCategory | null = null;

  /**
   * Raised by `begin` and by `reset`. Rows found under an older number are dropped.
   */
  private searchVersion = 0;
  private selectHandler: SelectHandler | null = null;
  private actionHandler: ActionHandler | null = null;
  /**
   * `select` puts a new object here each time and keeps hold of its own, so an earlier choice that
   * ends late changes its own deadline and not that of a newer one.
   */
  private suppression: { until: number } | null = null;

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  init() {}

  close() {
    this.suppression = null;
    this.reset();
  }

  get openCategoryLabel(): string | null {
    return this.openCategoryId && translate(categoryLabels[this.openCategoryId]);
  }

  async search(query: string): Promise<MentionCandidate[]> {
    // Returns before `begin`, so a held-back search leaves `active`, the query and the version as
    // they are.
    if (this.suppression && Date.now() < this.suppression.until) return this.results;
    const version = this.begin(query);
    const { findMentionRows } = await import("./mention-search.ts");
    const rows = this.openCategoryId ? [] : await findMentionRows(this.runtime, query);
    // If "a" starts as version 1 and "ab" as version 2, rows for "a" that arrive last fail this
    // test and cannot replace those for "ab". After a `reset` they cannot fill the closed picker
    // either.
    if (version === this.searchVersion) this.finish(rows);
    return this.results;
  }

  selectRow(row: MentionRow) {
    if (row.kind === "candidate") void this.select(row.candidate);
    if (row.kind === "category") this.openCategory(row.categoryId);
    if (row.kind !== "action") return;
    this.actionHandler?.(row.action);
    this.reset();
  }

  async select(candidate: MentionCandidate) {
    const { whileSelecting, afterwards } = MentionsStore.suppressionMs;
    const suppression = { until: Date.now() + whileSelecting };
    this.suppression = suppression;
    this.reset();
    try {
      await this.selectHandler?.(candidate);
    } finally {
      // A choice at 10,000 ms holds searches back until 14,000. If the handler ends at 10,200, the
      // deadline moves to 10,550. This also runs when the handler fails.
      suppression.until = Date.now() + afterwards;
    }
  }

  @action openCategory(id: MentionPickerCategory) {
    this.openCategoryId = id;
    void this.search("");
  }

  @action closeCategory() {
    this.openCategoryId = null;
    void this.search("");
  }

  @action reset() {
    this.searchVersion++;
    this.active = false;
    this.query = "";
    this.openCategoryId = null;
    this.finish([]);
  }

  setSelectHandler(handler: SelectHandler) {
    this.selectHandler = handler;
  }

  clearSelectHandler(handler: SelectHandler) {
    // A field that goes away after another has registered must not remove the newer handler, so
    // only the handler that is still set can be cleared.
    if (this.selectHandler === handler) this.selectHandler = null;
  }

  setActionHandler(handler: ActionHandler) {
    this.actionHandler = handler;
  }

  clearActionHandler(handler: ActionHandler) {
    if (this.actionHandler === handler) this.actionHandler = null;
  }

  @action private begin(query: string): number {
    this.active = true;
    this.query = query;
    this.searching = true;
    this.selectedIndex = 0;
    // Typed text leaves the category and searches everywhere, while the empty query from
    // `openCategory` keeps it open.
    if (query.trim()) this.openCategoryId = null;
    return ++this.searchVersion;
  }

  @action private finish(rows: MentionRow[]) {
    this.show(rows);
    this.searching = false;
  }
}
