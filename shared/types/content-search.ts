/** A line of a file that holds the text searched for. */
export interface ContentMatch {
  containerId: string;
  path: string;
  /** From 1. */
  line: number;
  snippet: string;
}

/** The answer of `GET /spaces/:spaceId/fs/search`. */
export interface ContentSearchReply {
  contentMatches?: ContentMatch[];
}
