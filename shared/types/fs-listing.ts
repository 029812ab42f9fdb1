/** One entry of a directory. */
export interface ListedEntry {
  name: string;
  type: "file" | "dir";
  size: number;
  modifiedAt: number;
}

export interface ListedPage {
  /** Directories first, then by name, by code point. */
  entries: ListedEntry[];
  hasMore: boolean;
  /** "d:" or "f:" and the name of the last entry; the next page begins behind that place. */
  cursor: string | null;
}

/** The answer of `GET /spaces/:spaceId/fs`. */
export interface DirectoryReply extends ListedPage {
  /** The empty text for a storage. */
  branch: string;
}

/** The answer of `GET /spaces/:spaceId/fs/tree`. */
export interface DirectoryTreeReply {
  branch: string;
  /** By path, with the empty text for the root of the container. */
  listings: Record<string, ListedPage>;
}

/** The `error` of an answer that is no sentence for people. */
export const DIRECTORY_NOT_FOUND = "directory_not_found";
export const COMPUTER_OFFLINE = "computer_offline";
