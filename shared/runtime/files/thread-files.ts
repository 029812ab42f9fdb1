import type { ChatFileRef } from "../../types/chat.ts";

export type ChatFileType = NonNullable<ChatFileRef["fileType"]>;

/** What the service answers to an upload. */
export interface UploadResult {
  path: string;
  fileName: string;
  mimeType: string;
  containerId: string;
}

export type UploadState =
  | { status: "uploading" }
  | { status: "ready"; result: UploadResult }
  | { status: "error"; errorMessage: string };

/** A file that was picked for a message. */
export interface PendingFile {
  id: string;
  name: string;
  mimeType: string;
  fileType: ChatFileType;
  status?: "pending" | "uploading" | "ready" | "error";
  /** A local URL of the file as it is to be sent. */
  uri?: string | null;
  /** A local URL of an image; the stored path for a file of a message that is edited. */
  previewUrl?: string | null;
  file?: Blob | null;
  width?: number;
  height?: number;
}

export interface FilePreview {
  previewUri: string | null;
  /** What a request for the URI has to carry. */
  previewHeaders?: Record<string, string>;
}

/** A file that a stored message names, under a new id, as if it had just been uploaded. */
export function uploadedFile(ref: ChatFileRef) {
  const { path, mimeType = "", containerId = "", fileType = "binary", width, height } = ref;
  const name = ref.fileName ?? path.slice(path.lastIndexOf("/") + 1);
  const uploadResult: UploadResult = { path, fileName: name, mimeType, containerId };
  return { id: crypto.randomUUID(), name, mimeType, fileType, width, height, uploadResult };
}
