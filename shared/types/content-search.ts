/** A line of a file that holds the text searched for. */
export interface FoundLine {
  path: string;
  /** From 1. */
  line: number;
  snippet: string;
}

export interface ContentMatch extends FoundLine {
  containerId: string;
}

/** A container of which lines may be missing in the answer. */
export interface UnsearchedContainer {
  containerId: string;
  /** Its computer can't be reached, so nothing in it was searched. */
  isOffline: boolean;
}

/** The answer of `GET /spaces/:spaceId/fs/search`. */
export interface ContentSearchReply {
  contentMatches?: ContentMatch[];
  unsearched?: UnsearchedContainer[];
}
