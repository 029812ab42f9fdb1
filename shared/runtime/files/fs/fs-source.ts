import type { FsEntry } from "../../../sync/fs-entry.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** One page of a directory. */
export interface FsListing {
  entries: FsEntry[];
  hasMore: boolean;
  /** Where the next page begins; the service and `shared/sync/fs-entry.ts` read it alike. */
  cursor: string | null;
  /** The empty text where there is none. */
  branch: string;
}

/** Directories by their paths. */
export interface FsTreeListing {
  branch: string;
  listings: Record<string, Omit<FsListing, "branch">>;
}

export interface FsChangeEvent {
  type: "create" | "delete" | "modify";
  path: string;
  /** The directory that holds the changed entry. */
  parentDirPath: string;
}

/**
 * Knows how to reach the files of containers. Paths are relative to the container, with "/" between their
 * names; the root is the empty text.
 */
export interface FsSource {
  listDirectory(
    containerId: string,
    path: string,
    options?: { limit?: number; cursor?: string | null },
  ): Promise<FsListing>;
  /** Several levels at once, where the source can do that. */
  loadTree?(
    containerId: string,
    path: string,
    options?: { budget?: number; minDepth?: number },
  ): Promise<FsTreeListing>;
  watchRoot(containerId: string): Promise<void>;
  unwatchRoot(containerId: string): Promise<void>;
  /** To call once the root is watched. */
  subscribeEvents(containerId: string, onEvent: (event: FsChangeEvent) => void): Disposer;
  readFile(containerId: string, path: string): Promise<Uint8Array>;
}

export class FsCacheNetworkError extends Error {
  override readonly name = "FsCacheNetworkError";

  constructor(what: string) {
    super(`Network error: ${what}`);
  }
}

export class FsCacheDirectoryNotFoundError extends Error {
  override readonly name = "FsCacheDirectoryNotFoundError";

  constructor(what: string) {
    super(`Directory not found: ${what}`);
  }
}
