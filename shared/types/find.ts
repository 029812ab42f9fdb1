import type { SearchTier } from "../sync/search-text.ts";

export interface FindExtraAction {
  id: string;
  kind?: "toggle";
  icon?: string;
  label: string;
  active: boolean;
}

export type FindBarProps = {
  /** Counts how often the bar was asked for: each time its text is there to be replaced. */
  opening: number;
  query: string;
  matchLabel: string;
  searching: boolean;
  canNavigate: boolean;
  extraActions: FindExtraAction[];
};

/** The opener places the bar by its size. It is narrower where there is no room. */
export const findBarSize = { width: 360, height: 36 };

/** One searchable text of a segment. */
export interface ThreadSearchRow {
  thread_id: string;
  message_id: string;
  segment_id: string | null;
  segment_order: number;
  turn_order: number | null;
  message_created_at: number;
  role: string;
  tier: SearchTier;
  search_text: string;
}

export interface SearchPage<Result> {
  results: Result[];
  nextCursor: string | null;
  exhausted: boolean;
}
