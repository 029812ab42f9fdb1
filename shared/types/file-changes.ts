import type { FsEntryType } from "../sync/fs-entry.ts";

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

/** The answer of `GET /spaces/:spaceId/fs/trash`. */
export interface TrashedFilesReply {
  files: TrashedFile[];
}

/** Of a request that changes many things, those that stay as they were, each with the reason. */
export interface RefusalsReply {
  refused: [name: string, reason: string][];
}

/** The answer of `POST /spaces/:spaceId/fs/delete` for several paths. */
export interface DeletionsReply extends RefusalsReply {
  /** Under which id each path lies in the trash. What was gone already may have none. */
  trashed: [path: string, id: string][];
}
