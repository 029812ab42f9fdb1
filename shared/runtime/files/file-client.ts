import { t } from "@lingui/core/macro";
import { action, computed, observable, when } from "mobx";
import { isNetworkError } from "../../http/network-error.ts";
import { type ChatFileRef, largestAttachmentMb } from "../../types/chat.ts";
import { pathSegment } from "../../url/api-path.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { failureText } from "../ground/api/failure-text.ts";
import { readJsonResponse } from "../ground/api/responses.ts";
import type { RuntimeModule } from "../ground/stores/runtime-module.ts";
import { BlobCache } from "./blob-cache.ts";
import type { FilePreview, PendingFile, UploadResult, UploadState } from "./thread-files.ts";

/** Give the bytes themselves where they are at hand: for a local URL the page waits for the browser. */
type LocalSource = string | Blob;

/** Nobody may tell that the service is back. */
const uploadAgainMs = 5_000;

/** Whether the page itself has the bytes of a URL. */
export function isLocalUrl(url: string): boolean {
  return /^(file|blob|content|data):/i.test(url);
}

/**
 * Uploads the files of threads, and turns their stored paths into URLs that the page can show: from
 * memory, else from the page's cache, and only then from the service.
 */
export class FileClient implements RuntimeModule {
  static readonly MAX_CACHE_ENTRIES = 500;
  /** Browsers take back all of a page's data at once when it is too much. */
  private static readonly maxCacheBytes = 500 * 2 ** 20;

  /** By attachment id. */
  readonly uploads = observable.map<string, UploadState>({}, { deep: false });
  private readonly urls = new Map<string, string>();
  private readonly resolving = new Map<string, Promise<string | null>>();
  private readonly downloaded = new BlobCache("tovane-thread-files", "/thread-file-cache/");

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  close() {}

  @computed get hasActiveUploads(): boolean {
    return [...this.uploads.values()].some(({ status }) => status === "uploading");
  }

  getUpload(attachmentId: string): UploadState | undefined {
    return this.uploads.get(attachmentId);
  }

  registerResult(attachmentId: string, result: UploadResult) {
    this.setUpload(attachmentId, { status: "ready", result });
  }

  @action clearUpload(attachmentId: string) {
    this.uploads.delete(attachmentId);
  }

  @action clearAllUploads() {
    this.uploads.clear();
  }

  /** Uploads an attachment, and tells of its progress in `uploads`. */
  async startUpload(...upload: Parameters<FileClient["upload"]>): Promise<UploadResult> {
    const [attachmentId] = upload;
    this.setUpload(attachmentId, { status: "uploading" });
    try {
      const result = await this.upload(...upload);
      this.registerResult(attachmentId, result);
      return result;
    } catch (error) {
      this.setUpload(attachmentId, { status: "error", errorMessage: failureText(error) });
      throw error;
    }
  }

  /** One after the other; an attachment that fails is left out. */
  async uploadFiles(
    attachments: readonly PendingFile[],
    spaceId: string,
    threadId = "",
  ): Promise<ChatFileRef[]> {
    const files: ChatFileRef[] = [];
    for (const attachment of attachments) {
      if (attachment.status === "error") continue;
      let result = this.uploadResultOf(attachment);
      if (!result) {
        const { id, name, mimeType } = attachment;
        const url = this.getLocalFileUrl(attachment);
        if (!url) continue;
        result = await this.startUpload(id, url, name, mimeType, spaceId, threadId).catch(
          () => null,
        );
      }
      if (result) files.push(chatFileRef(attachment, result));
    }
    return files;
  }

  /** Waits for the service where that is out of reach, unless its user leaves or takes the attachment out. */
  async upload(
    attachmentId: string,
    source: LocalSource,
    fileName: string,
    mimeType: string,
    spaceId: string,
    threadId = "",
  ): Promise<UploadResult> {
    const { server, session } = this.runtime;
    const userId = session.user?.id;
    const file = new File([await this.readLocal(source)], fileName, { type: mimeType });
    // The service refuses it too, but that answer may be lost while the browser still sends.
    if (file.size > largestAttachmentMb * 2 ** 20) {
      throw new Error(t`A message takes files of up to ${largestAttachmentMb} MB.`);
    }
    for (;;) {
      try {
        return await this.uploadThreadFileForm(spaceId, file, threadId);
      } catch (error) {
        if (!isNetworkError(error)) throw error;
        // Of one that has changed on the disk since, browsers say the same.
        await file.slice(0, 1).arrayBuffer().catch(failToRead);
        const wasReachable = server.reachable;
        const isBack = () => !wasReachable && server.reachable;
        await when(isBack, { timeout: uploadAgainMs }).catch(() => {});
        if (session.user?.id !== userId || !this.uploads.has(attachmentId)) throw error;
      }
    }
  }

  uploadThreadFileForm(spaceId: string, file: File, threadId = ""): Promise<UploadResult> {
    const body = new FormData();
    body.append("file", file);
    if (threadId) body.append("threadId", threadId);
    return this.post(`${filesPath(spaceId)}/upload`, { body });
  }

  uploadThreadFileBase64(
    spaceId: string,
    file: { fileName: string; mimeType: string; base64: string },
    threadId = "",
  ): Promise<UploadResult> {
    return this.post(`${filesPath(spaceId)}/upload-base64`, {
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ ...file, threadId }),
    });
  }

  /** From memory only. */
  getCachedFileUrl(spaceId: string, path: string): string | null {
    return this.urls.get(keyOf(spaceId, path)) ?? null;
  }

  /** Lets a file that this page has just sent be shown without downloading it. */
  preCacheBlobUrl(spaceId: string, path: string, url: string) {
    if (spaceId && path && url) this.urls.set(keyOf(spaceId, path), url);
  }

  /** Null for whatever goes wrong. */
  async resolveFileUrl(spaceId: string, path: string): Promise<string | null> {
    const key = keyOf(spaceId, path);
    const known = this.urls.get(key) ?? this.resolving.get(key);
    if (known) return known;
    const resolution = this.loadFileUrl(spaceId, path)
      .catch(() => null)
      .finally(() => this.resolving.delete(key));
    this.resolving.set(key, resolution);
    return resolution;
  }

  /** At a log-out. The cache does not know whose a file is; other accounts fetch theirs again. */
  forgetDownloads(): Promise<void> {
    this.urls.clear();
    return this.downloaded.trim(0);
  }

  /** At a log-out, when the user is no longer the session's. */
  forgetUnsent(userId: string): Promise<void> {
    return unsentFilesOf(userId).trim(0);
  }

  getPendingFilePreview(spaceId: string, attachment: PendingFile): FilePreview {
    const { previewUrl, uri } = attachment;
    if (previewUrl && isLocalUrl(previewUrl)) return { previewUri: previewUrl };
    const result = this.uploadResultOf(attachment);
    if (result) return this.getThreadFilePreview(spaceId, chatFileRef(attachment, result));
    return { previewUri: previewUrl || uri || null };
  }

  getThreadFilePreview(spaceId: string, { path, fileType }: ChatFileRef): FilePreview {
    const cached = this.getCachedFileUrl(spaceId, path);
    const { baseUrl } = this.runtime.api;
    if (cached || fileType !== "image" || !baseUrl) return { previewUri: cached };
    return {
      previewUri: baseUrl + contentPath(spaceId, path),
      previewHeaders: this.runtime.apiRequestHeaders(),
    };
  }

  /** The empty text for an attachment that has no bytes in this page. */
  getLocalFileUrl({ uri, previewUrl, file }: PendingFile): string {
    return uri || previewUrl || (file ? URL.createObjectURL(file) : "");
  }

  async isFileAvailable(url: string | null | undefined): Promise<boolean> {
    if (!url) return false;
    // Object URLs answer no HEAD request.
    const method = url.startsWith("blob:") ? "GET" : "HEAD";
    const response = await this.runtime.fetch(url, { method }).catch(() => null);
    return response?.ok ?? false;
  }

  /** Keeps a file that is not uploaded yet beyond the life of the page; false when that failed. */
  async keepLocalFile(id: string, source: LocalSource): Promise<boolean> {
    // The account may change while the file is read.
    const { unsent } = this;
    const blob = await this.readLocal(source).catch(() => null);
    return blob !== null && unsent.write(id, blob);
  }

  /** A new local URL of a file that was kept, by default for the session's user. */
  async loadLocalFile(id: string, userId?: string): Promise<string | null> {
    const blob = await (userId === undefined ? this.unsent : unsentFilesOf(userId)).read(id);
    return blob && URL.createObjectURL(blob);
  }

  listLocalFileIds(): Promise<string[]> {
    return this.unsent.keys();
  }

  async deleteLocalFiles(id: string): Promise<void> {
    await this.unsent.delete(id);
  }

  async cleanupOrphans(idsToKeep: readonly string[]): Promise<void> {
    const { unsent } = this;
    const orphans = (await unsent.keys()).filter((id) => !idsToKeep.includes(id));
    await Promise.all(orphans.map((id) => unsent.delete(id)));
  }

  /** The service has no copy of these, so neither a trim nor another account's clean-up reaches them. */
  private get unsent(): BlobCache {
    return unsentFilesOf(this.runtime.session.user?.id ?? "");
  }

  @action private setUpload(attachmentId: string, state: UploadState) {
    this.uploads.set(attachmentId, state);
  }

  private uploadResultOf({ id }: PendingFile): UploadResult | null {
    const upload = this.uploads.get(id);
    return upload?.status === "ready" ? upload.result : null;
  }

  private async readLocal(source: LocalSource): Promise<Blob> {
    if (typeof source !== "string") return source;
    const response = await this.runtime.fetch(source).catch(failToRead);
    const { ok, status } = response;
    if (!ok) throw new Error(t`Could not read the file (${status})`);
    return response.blob();
  }

  private post(path: string, request: RequestInit): Promise<UploadResult> {
    return readJsonResponse<UploadResult>(
      this.runtime.api.fetch(path, { ...request, method: "POST" }),
      (status) => t`Upload failed (${status})`,
    );
  }

  private async loadFileUrl(spaceId: string, path: string): Promise<string | null> {
    const key = keyOf(spaceId, path);
    const blob = (await this.downloaded.read(key)) ?? (await this.download(spaceId, path));
    if (!blob) return null;
    const url = URL.createObjectURL(blob);
    this.urls.set(key, url);
    return url;
  }

  private async download(spaceId: string, path: string): Promise<Blob | null> {
    const response = await this.runtime.api.fetch(contentPath(spaceId, path));
    if (!response.ok) return null;
    const key = keyOf(spaceId, path);
    const blob = await response.blob();
    await this.downloaded.write(key, blob);
    // What is read back lies on the disk, so its URL holds no memory.
    const stored = await this.downloaded.read(key);
    void this.downloaded.trim(FileClient.MAX_CACHE_ENTRIES, FileClient.maxCacheBytes);
    return stored ?? blob;
  }
}

export function failToRead(): never {
  throw new Error(t`This file can no longer be read.`);
}

/** How a message names an attachment that has been uploaded. */
export function chatFileRef(
  file: Pick<PendingFile, "name" | "mimeType" | "fileType" | "width" | "height">,
  { path, fileName, mimeType, containerId }: UploadResult,
): ChatFileRef {
  const { fileType, width, height } = file;
  return {
    path,
    fileName: fileName || file.name,
    mimeType: mimeType || file.mimeType,
    fileType,
    containerId,
    width,
    height,
  };
}

function unsentFilesOf(userId: string): BlobCache {
  return new BlobCache(`tovane-unsent-files:${userId}`, "/unsent-files/");
}

function keyOf(spaceId: string, path: string): string {
  return `${spaceId}:${path}`;
}

function filesPath(spaceId: string): string {
  return `/spaces/${pathSegment(spaceId)}/thread-files`;
}

function contentPath(spaceId: string, path: string): string {
  return `${filesPath(spaceId)}/content?path=${encodeURIComponent(path)}`;
}
