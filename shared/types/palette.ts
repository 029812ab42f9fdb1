import type { TabIcon } from "../runtime/ground/icons/tab-icon.ts";

export type PaletteResultType =
  "context" | "pinned" | "action" | "agent" | "file" | "content" | "skill" | "thread" | "page";

/** A row of the search inside files: the heading of a file, or one of its lines. */
export type PaletteContentView =
  | { kind: "file"; fileName: string; folder: string; matchCount: number; collapsed: boolean }
  | { kind: "match"; line: number; before: string; match: string; after: string };

/** What a command, an option and a thing that was found all show. */
export interface PaletteRowLook {
  id: string;
  label: string;
  sublabel?: string;
  /** Has a check mark. */
  selected?: boolean;
  iconName?: string;
  /** The type of a drive item; its icon wins over the named one. */
  itemType?: string;
  appId?: string;
  iconUrl?: string;
}

export interface PaletteRowView extends PaletteRowLook {
  type: PaletteResultType;
  /** In the signs of the user's platform, as one text and key by key. */
  shortcut?: string;
  shortcutKeys?: string[];
  tabIcon?: TabIcon;
  content?: PaletteContentView;
  /** On the first row of each section. */
  sectionLabel?: string;
}

export type PaletteViewModel = {
  query: string;
  results: readonly PaletteRowView[];
  selectedIndex: number;
  isPicker: boolean;
  pickerTitle: string | null;
  placeholder: string;
  contentSearchStatus: string | null;
  emptyMessage: string | null;
};

/** The list may have changed since it was drawn, so the id says which row is meant. */
export type PaletteEvent =
  | { type: "query"; value: string }
  | { type: "move-up" | "move-down" | "back" }
  | { type: "select" | "hover"; index: number; id: string };
