import type { Mention } from "./mention.ts";

export interface MentionSearchResponse {
  requestId: number;
  results: Mention[];
}

/** What the form for a report shows. */
export interface ReportView {
  body: string;
  submitting: boolean;
  mentionSearchResponse: MentionSearchResponse | null;
}

/** What it tells its opener. */
export type ReportAction =
  | { type: "close" }
  | { type: "set-body"; value: string }
  | { type: "mention-search"; query: string; requestId: number }
  | { type: "mention-reset" }
  | { type: "submit"; body: string };
