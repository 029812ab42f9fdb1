import type { SqlRow } from "../../../sync/engine.ts";
import type {
  ManifestReply,
  RestoreReply,
  TurnChangePathKind,
  TurnChangeType,
} from "../../../types/changes.ts";

/** The service may set others, which mean nothing here. */
export type TurnChangeStatus = "accepted" | "restored" | "expired" | (string & {});
export type TurnChangePathStatus = "pending" | "accepted" | "restored";

/** What a change and each of its paths both say. */
interface ChangeRecord {
  id: string;
  threadId: string;
  spaceId: string;
  userId: string;
  messageId: string;
  type: TurnChangeType;
  /** Names the checkpoint on its computer or in the storage. */
  changeId: string;
  computerId?: string;
  createdAt: number;
  updatedAt: number;
}

/** The checkpoint of one turn, on one computer or in the storage of the space. */
export interface TurnChange extends ChangeRecord {
  itemCount: number;
  revision: number;
  manifestHash: string;
  status: TurnChangeStatus;
}

/** One file of a change. */
export interface TurnChangePath extends ChangeRecord {
  turnChangeId: string;
  /** In the storage: "<space>/<container>/<path>". */
  path: string;
  /** Where a file was moved to. */
  destinationPath?: string;
  kind: TurnChangePathKind;
  status: TurnChangePathStatus;
  turnChangeStatus: TurnChangeStatus;
  containerId?: string;
}

export type ChangeManifest = ManifestReply & { type: TurnChangeType };

export type RestoreResult = Required<RestoreReply> & { changeId: string };

export function turnChangeFromRow(row: SqlRow): TurnChange {
  return Object.assign(changeRecordFromRow(row), {
    itemCount: Number(row.item_count),
    revision: Number(row.revision),
    manifestHash: String(row.manifest_hash ?? ""),
    status: String(row.status),
  });
}

export function turnChangePathFromRow(row: SqlRow): TurnChangePath {
  return Object.assign(changeRecordFromRow(row), {
    turnChangeId: String(row.turn_change_id),
    path: String(row.path ?? ""),
    destinationPath: row.destination_path?.toString(),
    kind: row.kind as TurnChangePathKind,
    status: row.status as TurnChangePathStatus,
    turnChangeStatus: String(row.turn_change_status),
    containerId: row.container_id?.toString(),
  });
}

/** For a path that has come before the row of its change. */
export function turnChangeFromPath(row: TurnChangePath): TurnChange {
  const { turnChangeId, turnChangeStatus, path, destinationPath, kind, containerId, ...rest } = row;
  const unknown = { itemCount: 0, revision: 0, manifestHash: "" };
  return { ...rest, ...unknown, id: turnChangeId, status: turnChangeStatus };
}

export function changeDisplayPath({ path, type, spaceId }: TurnChangePath): string {
  if (!path) return "unknown";
  if (type !== "storage") return path;
  const inSpace = path.startsWith(`${spaceId}/`) ? path.slice(spaceId.length + 1) : path;
  return inSpace.slice(inSpace.indexOf("/") + 1);
}

function changeRecordFromRow(row: SqlRow): ChangeRecord {
  return {
    id: String(row.id),
    threadId: String(row.thread_id),
    spaceId: String(row.space_id),
    userId: String(row.user_id),
    messageId: String(row.message_id ?? ""),
    type: row.type as TurnChangeType,
    changeId: String(row.change_id ?? ""),
    computerId: row.computer_id?.toString(),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  };
}
