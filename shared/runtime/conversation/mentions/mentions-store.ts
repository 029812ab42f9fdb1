import { action, observable } from "mobx";
import type { MentionPickerCategory } from "../../../types/mention.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import {
  candidateRows,
  categoryLabel,
  type MentionAction,
  type MentionCandidate,
  type MentionFindings,
  type MentionRow,
  MentionRowList,
} from "./mention-rows.ts";

const loadSearch = () => import("./mention-search.ts");

type ActionHandler = (action: MentionAction) => void;
type SelectHandler = (candidate: MentionCandidate) => unknown;

/** The "@" picker that all fields of a page share. */
export class MentionsStore extends MentionRowList implements RuntimeModule {
  /** Inserting a chosen mention makes its field search again, which must not reopen the picker. */
  static readonly suppressionMs = { whileSelecting: 4000, afterwards: 350 };

  /** From the first search until `reset`; other lists of suggestions hold back meanwhile. */
  @observable accessor active = false;
  @observable accessor query = "";
  @observable accessor searching = false;
  @observable accessor openCategoryId: MentionPickerCategory | null = null;

  private searchVersion = 0;
  /** Of the last search; categories open and close on them, without another. */
  private findings: MentionFindings | null = null;
  private selectHandler: SelectHandler | null = null;
  private actionHandler: ActionHandler | null = null;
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
    return this.openCategoryId && categoryLabel(this.openCategoryId);
  }

  /** Ahead of the first search, which then needs no network. */
  prepare() {
    loadSearch().catch(() => {});
  }

  /** Without `actionIds` it offers all actions of a message box. */
  async search(query: string, actionIds?: readonly string[]): Promise<MentionCandidate[]> {
    if (this.suppression && Date.now() < this.suppression.until) return this.results;
    const version = this.begin(query);
    let findings: MentionFindings | undefined;
    try {
      const { findMentions } = await loadSearch();
      findings = await findMentions(this.runtime, query, actionIds);
    } finally {
      if (version === this.searchVersion) this.finish(findings);
    }
    void this.addOlderThreads(query, version);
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
      suppression.until = Date.now() + afterwards;
    }
  }

  @action openCategory(id: MentionPickerCategory) {
    this.openCategoryId = id;
    this.showBrowsed();
  }

  @action closeCategory() {
    const closedId = this.openCategoryId;
    this.openCategoryId = null;
    this.showBrowsed();
    const index = this.rows.findIndex(
      (row) => row.kind === "category" && row.categoryId === closedId,
    );
    this.selectedIndex = Math.max(0, index);
  }

  @action reset() {
    this.searchVersion++;
    this.active = false;
    this.query = "";
    this.openCategoryId = null;
    this.finish({ rows: [] });
  }

  setSelectHandler(handler: SelectHandler) {
    this.selectHandler = handler;
  }

  clearSelectHandler(handler: SelectHandler) {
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
    if (query.trim()) this.openCategoryId = null;
    return ++this.searchVersion;
  }

  /** A search that has failed leaves the rows as they are. */
  @action private finish(findings: MentionFindings | undefined) {
    this.searching = false;
    if (!findings) return;
    this.findings = findings;
    this.showFindings(findings);
  }

  private async addOlderThreads(query: string, version: number) {
    const isCurrent = () => version === this.searchVersion;
    const { findOlderMentions } = await loadSearch();
    const older = await findOlderMentions(this.runtime, query, this.results, isCurrent);
    if (isCurrent() && older.length > 0) this.append(older);
  }

  private showBrowsed() {
    if (this.findings?.pools) this.showFindings(this.findings);
    else this.search("").catch((error) => console.warn("[mentions] search failed:", error));
  }

  private showFindings({ rows, pools }: MentionFindings) {
    const pool = this.openCategoryId && pools?.[this.openCategoryId];
    this.show(pool ? candidateRows(pool) : rows);
  }
}
