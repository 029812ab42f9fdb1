import type { FsEntryType } from "../sync/fs-entry.ts";
import type { FsMove } from "./realtime.ts";

/** How long what was deleted can be brought back. */
export const trashLastsDays = 7;

/** A file or folder of a container that can still be brought back. */
export interface TrashedFile {
  id: string;
  containerId: string;
  /** Where it lay. */
  path: string;
  type: FsEntryType;
  /** Of a file. */
  size?: number;
  deletedAt: number;
}

/** The answer of `GET /spaces/:spaceId/fs/moved`. */
export interface MovedEntryReply {
  /** Null when nobody knows, or something lies at the old place. */
  place: FsMove["to"] | null;
}

/** The answer of `GET /spaces/:spaceId/fs/trash`. */
export interface TrashedFilesReply {
  files: TrashedFile[];
}

/** Why a file or folder stays where it was, and nothing is where it should go. */
export const changedMeanwhile = "It has changed while it was copied.";

/** Of a request that changes many things, those that stay as they were, each with the reason. */
export interface RefusalsReply {
  refused: [name: string, reason: string][];
}

/** The answer of `POST /spaces/:spaceId/drive/ops/…` for several paths. */
export interface TransfersReply extends RefusalsReply {
  /** So many files and folders have another name at the target, whose disk could not have theirs. */
  renamedCount: number;
}

/** The answer of `POST /spaces/:spaceId/fs/restore` for several ids. */
export interface RestorationsReply extends RefusalsReply {
  /** Where each lies now: its name may have been taken. */
  restored: [id: string, path: string][];
}

/** The answer of `POST /spaces/:spaceId/fs/delete` for several paths. */
export interface DeletionsReply extends RefusalsReply {
  /** Under which id each path lies in the trash. What was gone already may have none. */
  trashed: [path: string, id: string][];
}
