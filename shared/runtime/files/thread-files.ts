export type ChatFileType = "image" | "pdf" | "text" | "code" | "binary";

/** An uploaded file, as a message names it. */
export interface ChatFileRef {
  path: string;
  fileType?: ChatFileType;
  mimeType?: string;
  fileName?: string;
  /** The drive container that holds it. */
  containerId?: string;
  width?: number;
  height?: number;
}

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
