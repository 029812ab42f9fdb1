import type { FsEntry } from "../sync/fs-entry.ts";
import type { PageLink, RequiredAction } from "./chat.ts";

export const muxPath = "/ws/mux";

/** The channel of the first frame on a socket, and of the service's answer to it. */
export const authChannel = "_auth";

export const toolChannel = "tool";

export interface MuxHandshake {
  token: string;
  spaceId: string;
  computerId?: string;
}

/** A call of a tool that runs on the user's device. */
export interface ClientToolInvocation {
  toolCallId: string;
  toolName: string;
  input: Record<string, unknown>;
  context: { source: "thread"; threadId: string } | { source: "api" };
}

export interface ToolResultFile {
  /** Base64. */
  data: string;
  ext: string;
  mimeType: string;
  name: string;
  fileType: "image" | "pdf";
  /** Of a picture. */
  width?: number;
  height?: number;
  sizeBytes?: number;
}

export interface ClientToolResult {
  content: string;
  isError: boolean;
  files?: ToolResultFile[];
  requiredAction?: RequiredAction;
  links?: PageLink[];
}

export type ToolChannelMessage =
  | { type: "exec"; request: ClientToolInvocation }
  /** Nobody waits for the result any more. */
  | { type: "cancel"; toolCallId: string }
  | { type: "response"; toolCallId: string; response: ClientToolResult };

export const requestChannel = "request";

/** Requests to the service's API, each with an `id` of the page's, and their answers piece by piece. */
export type RequestChannelMessage =
  | {
      type: "ask";
      id: string;
      method: string;
      path: string;
      headers: Record<string, string>;
      body?: string;
    }
  /** The page wants no more of the answer. */
  | { type: "leave"; id: string }
  | { type: "answer"; id: string; status: number }
  | { type: "text"; id: string; text: string }
  /** After a `cut` the answer is not whole. */
  | { type: "end" | "cut"; id: string };

const infraEvents = [
  "infra:computer-online",
  "infra:computer-offline",
  "infra:computer-waking",
  "infra:computer-ready",
  "infra:process-status",
  "infra:ui-status",
] as const;

/** What the stream of a space tells. The data of each is the JSON of the JSON of its payload. */
export const broadcastEvents = [
  "connected",
  "fs:changes",
  "fs:moved",
  "fs:invalidate",
  "file:content-changed",
  "db:update",
  "db:changes",
  ...infraEvents,
] as const;

export type BroadcastEvent = (typeof broadcastEvents)[number];

export interface InfraEvent extends Record<string, unknown> {
  type: (typeof infraEvents)[number];
  ts: number;
}

/** What has changed in one directory of a container. */
export interface FsChanges {
  containerId: string;
  /** The empty text for the root. */
  path: string;
  branch: string;
  added?: FsEntry[];
  deleted?: string[];
}

export interface FileContentChange {
  containerId: string;
  path: string;
}

/** A member has renamed or moved a file, or a folder with all below it, also into another container. */
export interface FsMove {
  from: { containerId: string; path: string };
  to: { containerId: string; path: string };
}

export type RowValues = Record<string, unknown>;

export interface RowUpdate {
  table: string;
  id: string;
  changes: RowValues;
  updatedAt: number;
}

export type RowChange =
  | { op: "insert"; table: string; id: string; row: RowValues }
  | ({ op: "update" } & RowUpdate)
  | { op: "delete"; table: string; id: string };
