import { msg } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { translate } from "../../../locale/i18n.ts";
import type { ThreadMode } from "../../../types/chat.ts";
import type { Mention, MentionPickerCategory } from "../../../types/mention.ts";
import {
  type ComposerMenuAction,
  isSelectableMenuItem,
  joinMenuGroups,
} from "../composer/composer-menu.ts";

export interface MentionCandidate extends Mention {
  /** The name of the group that it came from. */
  sourceCategory?: string;
}

export interface MentionAction {
  id: ComposerMenuAction;
  mode?: ThreadMode;
  label: string;
  description: string;
  iconName: string;
  color?: string;
}

export type MentionRow =
  | { kind: "candidate"; candidate: MentionCandidate }
  | { kind: "category"; categoryId: MentionPickerCategory }
  | { kind: "action"; action: MentionAction }
  | { kind: "separator" };

export type MentionBrowsePools = Record<MentionPickerCategory, MentionCandidate[]>;

export interface MentionFindings {
  rows: MentionRow[];
  /** What its categories hold; only a blank query has them. */
  pools?: MentionBrowsePools;
}

const categoryLabels = {
  browser: msg`Browser`,
  terminal: msg`Terminal`,
  tabs: msg`Tabs`,
  apps: msg`Apps`,
  files: msg`Files`,
  threads: msg`Threads`,
};

export function categoryLabel(id: MentionPickerCategory): string {
  return translate(categoryLabels[id]);
}

export function candidateRows(candidates: readonly MentionCandidate[]): MentionRow[] {
  return candidates.map((candidate) => ({ kind: "candidate", candidate }));
}

/** The rows of an "@" menu, of which one is selected. */
export class MentionRowList {
  @observableRef accessor rows: readonly MentionRow[] = [];
  @observable accessor selectedIndex = 0;

  @computed get results(): MentionCandidate[] {
    return this.rows.flatMap((row) => (row.kind === "candidate" ? row.candidate : []));
  }

  @action setSelectedIndex(index: number) {
    this.selectedIndex = index;
  }

  /** Skips separators, and goes round at the ends. */
  @action move(delta: 1 | -1) {
    const stops = this.rows.flatMap((row, index) => (isSelectableMenuItem(row) ? index : []));
    const position = stops.indexOf(this.selectedIndex);
    const from = delta < 0 ? Math.max(0, position) : position;
    this.selectedIndex = stops.at((from + delta) % stops.length) ?? 0;
  }

  @action protected show(rows: readonly MentionRow[]) {
    this.rows = rows;
    this.selectedIndex = 0;
  }

  /** Moves no row under a choice. */
  @action protected append(rows: readonly MentionRow[]) {
    this.rows = joinMenuGroups(this.rows, rows);
  }
}
