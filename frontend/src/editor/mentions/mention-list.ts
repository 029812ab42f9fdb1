import { action } from "mobx";
import {
  candidateRows,
  MentionRowList,
} from "#shared/runtime/conversation/mentions/mention-rows.ts";
import type { MentionsStore } from "#shared/runtime/conversation/mentions/mentions-store.ts";
import type { Mention } from "#shared/types/mention.ts";

/** What fills the "@" menu. Only the page's store has actions and categories. */
export type MentionPicker = MentionRowList &
  Pick<MentionsStore, "search" | "reset"> &
  Partial<
    Pick<MentionsStore, "selectRow" | "closeCategory" | "openCategoryId" | "openCategoryLabel">
  >;

/** The candidates that the owner of a field finds by itself. */
export class MentionList extends MentionRowList {
  private generation = 0;

  constructor(private readonly find: (query: string) => Promise<Mention[]> | undefined) {
    super();
  }

  async search(query: string): Promise<Mention[]> {
    const generation = ++this.generation;
    const found = (await this.find(query)) ?? [];
    if (generation === this.generation) this.show(candidateRows(found));
    return this.results;
  }

  @action reset() {
    this.generation++;
    this.show([]);
  }
}
