/** What client and service tell each other about the files that a turn has changed. */

export type TurnChangeType = "files" | "storage";
export type TurnChangePathKind = "write" | "unlink";
export type SnapshotVersion = "before" | "after";
export type RestoreOutcome = "succeeded" | "failed" | "unavailable" | "partial";

/** The paths are those of the rows in `turn_change_paths`. */
export type ChangeScope = { type: "all" } | { type: "paths"; paths: string[] };

export interface ManifestPath {
  path: string;
  destinationPath?: string;
  kind: TurnChangePathKind;
  beforeExists: boolean;
  afterExists: boolean;
}

/** GET /spaces/:spaceId/changes/storage/:changeId/manifest */
export interface ManifestReply {
  changeId: string;
  revision: number;
  manifestHash: string;
  paths: ManifestPath[];
}

/** A computer's answer to "checkpoints.getManifest". */
export interface CheckpointManifestReply {
  revision: number;
  manifestHash: string;
  mutations: (Pick<ManifestPath, "path" | "destinationPath" | "kind"> &
    Record<SnapshotVersion, { exists: boolean }>)[];
}

export interface SnapshotReply {
  /** Base64; null when there was no such file. */
  data: string | null;
}

export interface RestoreReply {
  status: RestoreOutcome;
  restoredPaths: string[];
  /** Left as they are without `force`, since others have written into them. */
  newerPaths?: string[];
  /** Of the caller's own threads among those. */
  threadTitles?: string[];
  errors: string[];
}

/** POST /spaces/:spaceId/changes/undo/:threadId/apply */
export interface UndoReply {
  messageId: string;
  changeIds: string[];
}

/**
 * Stands in the 409 of an undo, a redo or a revert that would replace what others have written since. The same request
 * with `force` does it.
 */
export interface NewerText {
  /** The names of the files. */
  fileNames: string[];
  /** Of the caller's own threads among those that have written. */
  threadTitles: string[];
}
