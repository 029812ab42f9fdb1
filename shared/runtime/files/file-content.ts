/*
 * Reads one file's content through the drive API and holds it as observable state for display. A
 * load passes through a private read, which ends in either the loaded text or an error message.
 * The first load that gets past the early returns also subscribes to change broadcasts, and each
 * matching one forces a new read that replaces the running one. Unsaved text blocks reading, so a
 * reload does not start over edits. Pictures are held as object URLs, which this object owns and
 * must release through disposal.
 */
import { t } from "@lingui/core/macro";
import { action, observable } from "mobx";
import { isNetworkError } from "../../http/network-error.ts";
import { lastPathSegment } from "../../last-path-segment.ts";
import { toError } from "../../to-error.ts";
import type { FileLocation, FileTabConfig } from "../../types/tab-config.ts";
import { expectOkResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { Disposer } from "../disposers.ts";

export type FileLoadState = "loading" | "loaded" | "error";

/** One file of a container, which follows the changes that the service reports. It cannot be edited yet. */
export class FileContent {
  readonly spaceId: string;
  filePath: string;
  containerId: string | undefined;
  computerId: string | undefined;
  driveItemId: string | undefined;
  readonly fileTier: FileTabConfig["fileTier"];
  readonly readOnly: boolean = true;
  readonly isSaving: boolean = false;
  /** Of a picture: the address of its bytes. */
  @observable accessor text: string;
  @observable accessor savedText: string;
  @observable accessor contentType: string | undefined;
  @observable accessor loadState: FileLoadState = "loading";
  @observable accessor loadError: string | undefined;

  /**
   * The read in progress, if there is one. Callers that do not force a load share its promise, and
   * its aborter marks the result as unwanted.
   */
  private reading: { done: Promise<void>; aborter: AbortController } | null = null;
  private objectUrl: string | null = null;
  private stopFollowing: Disposer | null = null;

  constructor(
    config: FileTabConfig,
    private readonly runtime?: AppRuntime,
  ) {
    this.spaceId = config.spaceId;
    this.filePath = config.filePath;
    this.containerId = config.containerId;
    this.contentType = config.contentType;
    this.computerId = config.computerId;
    this.driveItemId = config.driveItemId;
    this.fileTier = config.fileTier;
    this.text = config.text ?? "";
    // Without a saved text the content starts clean. With text "ab" and saved text "a" it starts
    // dirty, and loading then leaves the edit alone.
    this.savedText = config.savedText ?? this.text;
  }

  dispose() {
    this.reading?.aborter.abort();
    this.stopFollowing?.();
    this.holdObjectUrl(null);
  }

  get fileName(): string {
    return lastPathSegment(this.filePath) || t`File`;
  }

  get isDirty(): boolean {
    return this.text !== this.savedText;
  }

  get mediaKind(): "image" | null {
    return isPicture(this.contentType) ? "image" : null;
  }

  get canOpenInFileTab(): boolean {
    return Boolean(this.spaceId && this.filePath && this.containerId);
  }

  /** Never fails: a failure ends in `loadError`. */
  async load(runtime: AppRuntime, { force = false } = {}): Promise<void> {
    if (this.isDirty) return;
    if (!force && this.reading) return this.reading.done;
    // A file that loaded as empty text does not count as loaded here, so the next call reads it
    // again.
    if (!force && this.loadState === "loaded" && this.text) return;
    // Subscribes once and keeps that listener until disposal. It compares with the current
    // container and path, so it still matches after the location changes.
    this.stopFollowing ??= runtime.broadcast.onFileContentChanged(({ containerId, path }) => {
      if (containerId !== this.containerId || path !== this.filePath) return;
      void this.load(runtime, { force: true });
    });
    this.reading?.aborter.abort();
    const aborter = new AbortController();
    const done = this.read(runtime, aborter.signal)
      .catch((error) => {
        // A replaced or disposed read must stay silent, or its late failure would overwrite the
        // state of the newer one.
        if (aborter.signal.aborted) return;
        this.setLoadError(isNetworkError(error) ? t`Connection failed` : toError(error).message);
      })
      .finally(() => {
        // A forced load may have put its own read here by now, and clearing that would let a later
        // call start a duplicate.
        if (this.reading?.aborter === aborter) this.reading = null;
      });
    this.reading = { done, aborter };
    return done;
  }

  @action setLoaded(text: string, contentType = this.contentType) {
    // Both texts change together, which is what makes the content clean again.
    this.text = this.savedText = text;
    this.contentType = contentType;
    this.loadState = "loaded";
    this.loadError = undefined;
  }

  @action setLoadError(message: string) {
    this.loadState = "error";
    this.loadError = message;
  }

  applyLocation(location: FileLocation) {
    this.filePath = location.path;
    // Only one holder id is set at a time. A file on a computer has no container, so it cannot be
    // opened in a file tab, and reading it ends in an error.
    this.containerId = location.type === "container" ? location.containerId : undefined;
    this.computerId = location.type === "computer" ? location.computerId : undefined;
  }

  /** A placeholder, as the next: there are no previews and no editor yet. */
  ensureHtmlPreviewSrc() {}

  async save(_runtime: AppRuntime): Promise<void> {
    throw new Error(t`Saving files is not there yet.`);
  }

  openInFileTab(runtime = this.runtime): boolean {
    if (!runtime || !this.canOpenInFileTab) return false;
    const { spaceId, filePath, containerId } = this;
    runtime.panes.navigation.openResource({
      config: { type: "file", spaceId, filePath, containerId, text: "" },
    });
    return true;
  }

  private async read({ api }: AppRuntime, signal: AbortSignal): Promise<void> {
    if (!this.containerId) throw new Error(t`File not found. Missing file location.`);
    const response = await api.drive.driveReadFile(this.spaceId, this.containerId, this.filePath);
    if (response.status === 404) throw new Error(t`File not found`);
    await expectOkResponse(response, (status) => t`Server error (${status})`);
    const contentType = response.headers.get("Content-Type") ?? this.contentType;
    const body = await (isPicture(contentType) ? response.blob() : response.text());
    // Checked after the last await and before an object URL is made, since nobody would revoke the
    // URL of a dropped read.
    if (signal.aborted) return;
    const text = typeof body === "string" ? body : URL.createObjectURL(body);
    // Plain text passes null, which releases the address of a picture that was shown before.
    this.holdObjectUrl(text === body ? null : text);
    this.setLoaded(text, contentType);
  }

  private holdObjectUrl(url: string | null) {
    if (this.objectUrl) URL.revokeObjectURL(this.objectUrl);
    this.objectUrl = url;
  }
}

/** An SVG is read as its text: under an address of this page, its scripts would be the page's. */
function isPicture(contentType = ""): boolean {
  // "image/png" matches, "image/svg+xml" does not, and a missing type counts as no picture.
  return /^image\/(?!svg)/.test(contentType);
}
