import { t } from "@lingui/core/macro";
import {
  action,
  compareStructural,
  computed,
  createAtom,
  observable,
  observableRef,
  when,
} from "mobx";
import { lastPathSegment } from "../../../last-path-segment.ts";
import { editorText } from "../../../sync/editor-text.ts";
import { toError } from "../../../to-error.ts";
import { extensionOf, type MediaKind, mediaKindFromPath } from "../../../types/file-types.ts";
import type { FileLocation, FileTabConfig } from "../../../types/tab-config.ts";
import { isNamedIn } from "../../../url/path-beside.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import {
  type FilePlace,
  fileLocationFromTarget,
  filePlace,
  fileTabStateFromLocation,
} from "../places/file-location.ts";
import {
  type FileBreadcrumb,
  fileBreadcrumbs,
  type HtmlPreviewMode,
  htmlPreviewModeFor,
  isPreviewableExtension,
} from "../places/file-paths.ts";
import type { LoadOptions } from "./content/load-file.ts";
import type { OpenedFile } from "./content/opened-file.ts";
import { PreviewAddress } from "./preview-address.ts";
import { keptEditAt, removeKeptEdit } from "./unsaved-edits.ts";

export type FileLoadState = "loading" | "loaded" | "error";

/** "binary" has the address of its bytes in place of a text, or nothing. Of a "huge" one nothing is held. */
export type FileTier = NonNullable<FileTabConfig["fileTier"]>;

export type EditorMode = "preview" | "source";

/** A text as an editor holds it; the documents of CodeMirror are such. It is put together only when it is read. */
export interface TextSource {
  readonly length: number;
  toString(): string;
}

export interface FileMenuAction {
  id: string;
  label: string;
}

/** A document is drawn whole, and a code editor only what is in view. */
const longestDocument = 1_000_000;

export const loadContentCode = () => fetchCode(() => import("./content/content-code.ts"));

/**
 * One file that is shown or edited: where it lies, its text, and what the user has made of that. What reads,
 * saves and follows it comes with the first load, since every tab of a file has one of these.
 */
export class FileContent {
  /** Where the file lies. */
  @observableRef accessor target: FilePlace;
  /** The literal "binary" for a file of which nothing is read. */
  @observable accessor contentType: string | undefined;
  readonly sandboxPath: string | undefined;
  /** Of an HTML file or an SVG. */
  readonly preview = new PreviewAddress((isClosed) => this.findPreview(isClosed));
  /** Why the file can't take a text back as it was read. */
  @observable accessor readOnlyCause: "encoding" | null = null;
  @observable accessor fileTier: FileTier;
  @observable accessor isSaving = false;
  /** What the text is compared with, in the form of the editor: without a BOM, lines end with "\n". */
  @observable accessor savedText = "";
  /** Holds the text; another record after each change of it. */
  @observableRef accessor source: TextSource = "";
  @observable accessor loadState: FileLoadState = "loading";
  @observable accessor loadError: string | undefined;
  @observable accessor mediaDecodeError = false;
  /** What a load is waiting for. */
  @observable accessor statusDetail: string | undefined;
  @observable accessor lastErrorAt: number | null = null;
  /** The file may have changed since it was read. */
  @observable accessor isOutdated = false;
  /** The text of the file, exactly as it was last read or written; null while there is no such file. */
  fileText: string | null = null;
  private readonly wasThereBefore: boolean;
  /** The user has saved the text while nobody could be reached. It is saved once the line is back. */
  @observable accessor isSaveDue = false;
  /** Changes with any file that a document names, such as its pictures. */
  readonly shownFiles = createAtom("shownFiles");

  /** The user has changed the text earlier, and it has not been loaded since. */
  @observable accessor hasKeptEdit: boolean;
  /** Somebody has written here since it was opened, saved or not. */
  isWorkedOn = false;
  /** Somebody has listened to it or watched it since it was opened. */
  hasPlayed = false;
  /** While it is written, the text counts as saved. */
  @observable private accessor textBeingSaved: string | null = null;
  private written: { source: TextSource; text: string } = { source: "", text: "" };
  @observableRef private accessor loading: Promise<void> | null = null;
  private aborter: AbortController | null = null;
  private objectUrl: string | null = null;
  private opened: OpenedFile | null = null;
  private isDisposed = false;
  /** A frame showed the document before the last load, and the user may be at work in it. */
  private wasPreviewed = false;
  readonly isGivenReadOnly: boolean;

  constructor(
    config: Partial<FileTabConfig>,
    public runtime: AppRuntime | null = null,
  ) {
    const state = fileTabStateFromLocation(config);
    this.target = filePlace(state);
    this.contentType = state.contentType;
    this.sandboxPath = state.sandboxPath;
    this.isGivenReadOnly = state.readOnly ?? false;
    this.fileTier = state.fileTier ?? "text";
    this.wasThereBefore = state.wasThere ?? false;
    this.hasKeptEdit = !this.readOnly && keptEditAt(runtime, this.location) !== undefined;
    if (state.text && !this.hasKeptEdit && this.fileTier === "text") this.setLoaded(state.text);
  }

  dispose() {
    this.isDisposed = true;
    this.preview.close();
    this.abortLoad();
    // What comes of a running save decides whether the text is still to be kept.
    when(
      () => !this.isSaving,
      () => {
        this.opened?.close();
        this.opened = null;
      },
    );
    this.holdObjectUrl(null);
  }

  /** Of a file of tier "binary" the address of its bytes; empty while nothing is loaded. */
  get text(): string {
    const { source } = this;
    if (typeof source === "string") return source;
    if (this.written.source !== source) this.written = { source, text: source.toString() };
    return this.written.text;
  }

  @computed get isDirty(): boolean {
    return this.differsFrom(this.textBeingSaved ?? this.savedText);
  }

  /** Whether the file lacks anything of the text, also while that is on its way. */
  @computed get hasUnsavedText(): boolean {
    return this.differsFrom(this.savedText);
  }

  get readOnly(): boolean {
    return this.isGivenReadOnly || this.readOnlyCause !== null || this.fileTier !== "text";
  }

  /** Also before this page, in the same tab. */
  get wasThere(): boolean {
    return this.wasThereBefore || this.fileText !== null;
  }

  get isReading(): boolean {
    return this.loading !== null;
  }

  get spaceId(): string {
    return this.target.spaceId;
  }

  /** Inside its container, or on its computer. */
  get filePath(): string {
    return this.target.filePath;
  }

  get containerId(): string | undefined {
    return this.target.containerId;
  }

  get driveItemId(): string | undefined {
    return this.target.driveItemId;
  }

  get computerId(): string | undefined {
    return this.target.computerId;
  }

  /** Null while only the item of the drive is known. */
  @computed get location(): FileLocation | null {
    return fileLocationFromTarget(this.target) ?? null;
  }

  get containerName(): string | null {
    const names = this.runtime?.drive.data.driveItemNameMap;
    return (this.containerId && names?.get(this.containerId)) || null;
  }

  get fileName(): string {
    const name = lastPathSegment(this.filePath) || t`File`;
    // The time before the name of an upload only keeps it apart from others.
    return this.filePath.startsWith(".tovane/uploads/") ? name.replace(/^\d+-/, "") : name;
  }

  get fileExtension(): string {
    return extensionOf(this.filePath);
  }

  get isSkillMd(): boolean {
    return /(^|\/)SKILL\.md$/.test(this.filePath);
  }

  get isMarkdown(): boolean {
    return this.filePath.endsWith(".md");
  }

  /**
   * Where a paragraph is one line, and each has the direction of its own text. Other texts may hold columns: they count
   * only if they are in Hebrew or Arabic, whose lines would begin out of sight.
   */
  get isProse(): boolean {
    const isText = /^(txt|srt|vtt)$/.test(this.fileExtension);
    return this.isMarkdown || (isText && /[\u05d0-\u06ff]/.test(this.savedText.slice(0, 2000)));
  }

  get isPreviewable(): boolean {
    return isPreviewableExtension(this.fileExtension);
  }

  get previewSrc(): string | null {
    return this.preview.src;
  }

  get previewSrcResolved(): boolean {
    return this.preview.isResolved;
  }

  get htmlPreviewMode(): HtmlPreviewMode | null {
    return htmlPreviewModeFor(this.fileExtension, this.previewSrc, this.previewSrcResolved);
  }

  @computed get isStandaloneSvg(): boolean {
    if (this.fileExtension !== "svg") return false;
    // Drawing programs begin with "<?xml", and some words about themselves.
    return this.mimeType === "image/svg+xml" || /^\s*<(?:[?!].*?<)?svg[\s>]/s.test(this.text);
  }

  /**
   * Only what is no text counts by its first characters: a note may begin with any. Browsers name the types of films and
   * sounds for texts such as "index.mts" and "go.mod".
   */
  @computed get mediaKind(): MediaKind | null {
    const kindIn = (start: string) => /^(?:data:)?(image|video|audio)\//.exec(start)?.[1];
    const told =
      this.fileTier === "text"
        ? /^image/.exec(this.mimeType)?.[0]
        : (kindIn(this.mimeType) ?? kindIn(this.text));
    return (told as MediaKind | undefined) || mediaKindFromPath(this.filePath);
  }

  @computed get mediaPreviewUri(): string | null {
    if (!this.mediaKind || this.source.length === 0) return null;
    if (this.isStandaloneSvg) {
      return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(this.text)}`;
    }
    return /^(file|blob|data|https?|tovane-[a-z]+):/i.test(this.text) ? this.text : null;
  }

  get canOpenInFileTab(): boolean {
    const { spaceId, filePath, containerId, driveItemId, computerId } = this.target;
    return Boolean(spaceId && filePath && (containerId || driveItemId || computerId));
  }

  @computed get canExportPdf(): boolean {
    return this.source.length > 0 && /^html?$/.test(this.fileExtension);
  }

  /** A file that is not shown as text can be downloaded all the same. */
  @computed get canDownload(): boolean {
    return this.source.length > 0 || (this.loadState === "loaded" && this.fileTier !== "text");
  }

  @computed get menuActions(): FileMenuAction[] {
    if (!this.canDownload) return [];
    if (!this.canExportPdf) return [{ id: "download", label: t`Download` }];
    return [
      { id: "download", label: t`Download as HTML` },
      { id: "export-pdf", label: t`Download as PDF` },
    ];
  }

  get defaultEditorMode(): EditorMode {
    if (this.isMarkdown) return this.savedText.length > longestDocument ? "source" : "preview";
    return this.isPreviewable ? "preview" : "source";
  }

  get breadcrumbSegments(): FileBreadcrumb[] {
    return fileBreadcrumbs(this);
  }

  /**
   * Reads the file. A text that shows already stays until there is a newer one, or for good when the user has
   * changed it. Never fails: a failure ends in `loadError`.
   */
  @action load(runtime: AppRuntime, { force = false, isAwaited = true } = {}): Promise<void> {
    if (this.loading) return this.loading;
    if (this.isDisposed || (!force && !this.isOutdated && this.isRead)) return Promise.resolve();
    this.runtime = runtime;
    this.wasPreviewed = this.previewSrc !== null;
    const loading = this.read(runtime, { signal: this.getAbortSignal(), force, isAwaited });
    this.loading = loading;
    return loading;
  }

  /** Has the file read again behind what shows, once nothing stands against it. */
  @action refetch() {
    this.isOutdated = true;
  }

  /** Ends the running load without a word, and begins anew with an empty view. */
  @action setLoading() {
    this.abortLoad();
    this.loadState = "loading";
    this.loadError = undefined;
    this.mediaDecodeError = false;
  }

  /** Another file of the container has changed. What the document shows of it is loaded anew. */
  noteChangeOf(path: string) {
    if (!this.isMarkdown && !this.isPreviewable) return;
    if (!isNamedIn(this.text, this.filePath, path)) return;
    this.shownFiles.reportChanged();
    if (this.previewSrc) this.preview.resolveSoon();
  }

  getAbortSignal(): AbortSignal {
    this.aborter ??= new AbortController();
    return this.aborter.signal;
  }

  /** Takes the text of the file as it is there; of a binary one, the address of its bytes. */
  @action setLoaded(text: string, contentType?: string, isBinary = false) {
    this.holdObjectUrl(isBinary && text.startsWith("blob:") ? text : null);
    this.fileTier = isBinary ? "binary" : "text";
    this.fileText = text;
    this.source = this.savedText = isBinary ? text : editorText(text);
    this.hasKeptEdit = false;
    if (contentType) this.contentType = contentType;
    this.loadState = "loaded";
    this.loadError = this.statusDetail = undefined;
    this.mediaDecodeError = false;
    if (!this.isPreviewable) this.preview.clear();
    else if (this.wasPreviewed) this.preview.resolveSoon();
    else void this.resolvePreviewSrc();
  }

  /** The file is begun here, and there once it is saved. */
  @action setNew() {
    this.setLoaded("");
    this.fileText = null;
  }

  /** The file is there, and nothing of it is held. */
  @action setUnread(fileTier: "binary" | "huge") {
    this.setLoaded("", fileTier === "binary" ? "binary" : undefined, true);
    this.fileTier = fileTier;
  }

  @action setLoadError(message: string) {
    this.loadState = "error";
    this.loadError = message;
    this.lastErrorAt = Date.now();
  }

  @action setStatusDetail(text?: string) {
    this.statusDetail = text;
  }

  @action setMediaDecodeError(isBroken: boolean) {
    this.mediaDecodeError = isBroken;
  }

  /** A player that fails doesn't say whether it can't play the file or can't get it. */
  async explainMediaFailure(): Promise<void> {
    const { runtime, text } = this;
    const reason =
      runtime &&
      (await loadContentCode()
        .then((code) => code.whyOutOfReach(this, runtime))
        .catch(() => null));
    if (text !== this.text) return;
    if (reason) this.setLoadError(reason);
    else this.setMediaDecodeError(true);
  }

  /** What the user types. */
  @action setText(text: TextSource) {
    this.isWorkedOn = true;
    this.source = text;
  }

  /** Shows an edit of this text of the file, or of one that is still to be made. */
  @action restoreEdit(fileText: string | null, text: string) {
    if (fileText === null) this.setNew();
    else if (fileText !== this.fileText || this.loadState !== "loaded") this.setLoaded(fileText);
    this.setText(text);
  }

  /** Goes back to what the file has. */
  @action discardChanges() {
    if (this.hasKeptEdit) removeKeptEdit(this.runtime, this.location);
    this.hasKeptEdit = this.isSaveDue = false;
    this.source = this.savedText;
  }

  /** Answers whether the file has the text now. A toast tells why not. */
  async save(runtime: AppRuntime): Promise<boolean> {
    if (!(this.containerId || this.computerId) || !this.filePath) return false;
    this.setSaveDue(false);
    // An edit of an earlier page comes back with the text of the file.
    if (this.hasKeptEdit) await this.load(runtime);
    const { hasKeptEdit, hasUnsavedText, isSaving, readOnly, text } = this;
    if (hasKeptEdit || isSaving || readOnly) return false;
    if (!hasUnsavedText) return true;
    this.markSaving();
    try {
      return await (await loadContentCode()).saveFileContent(this, runtime, text);
    } catch (error) {
      runtime.toast.error(failureText(error));
      return false;
    } finally {
      if (this.isSaving) this.markSaveFailed();
    }
  }

  @action setSaveDue(isSaveDue: boolean) {
    this.isSaveDue = isSaveDue;
  }

  @action markSaving() {
    // What is being read may be older than the text, and would come after it.
    if (this.loading) this.isOutdated = true;
    this.abortLoad();
    this.isSaving = true;
    this.textBeingSaved = this.text;
  }

  @action markSaved(fileText: string, text: string) {
    this.fileText = fileText;
    this.savedText = text;
    this.isSaving = false;
    this.textBeingSaved = null;
    // A frame shows what its address had when it was loaded.
    if (this.isPreviewable) void this.resolvePreviewSrc();
  }

  @action markSaveFailed() {
    this.isSaving = false;
    this.textBeingSaved = null;
  }

  applyLocation(location: FileLocation) {
    this.setPlace(filePlace({ ...location, filePath: location.path }));
  }

  /** The open file was renamed or moved. */
  setPath(filePath: string) {
    this.setPlace({ ...this.target, filePath });
  }

  /** The same for one that may also lie in another container now. */
  @action moveTo(containerId: string, filePath: string) {
    const driveItemId = containerId === this.containerId ? this.driveItemId : undefined;
    this.setPlace(filePlace({ spaceId: this.spaceId, filePath, containerId, driveItemId }));
    this.refetch();
  }

  ensureHtmlPreviewSrc() {
    const { previewSrc, previewSrcResolved } = this;
    if (this.isPreviewable && !previewSrc && !previewSrcResolved) void this.resolvePreviewSrc();
  }

  retryPreviewSrc() {
    this.preview.retry();
  }

  resolvePreviewSrc(): Promise<void> {
    return this.preview.resolve();
  }

  openInFileTab(runtime = this.runtime): boolean {
    if (!runtime || !this.canOpenInFileTab) return false;
    const location = this.location ?? undefined;
    const config = { type: "file", ...this.target, location, text: "" } as const;
    runtime.panes.navigation.openResource({ config });
    return true;
  }

  revealInDrive(path: string | null) {
    const { containerId, runtime, spaceId } = this;
    if (!runtime || !containerId || !spaceId || path === null) return;
    void runtime.drive.openFolderReference({ spaceId, containerId, path });
  }

  /** A toast tells of a failure. */
  async download(): Promise<void> {
    const { canDownload, runtime } = this;
    if (!runtime || !canDownload) return;
    await loadContentCode()
      .then((code) => code.downloadFileContent(this, runtime))
      .catch((error) => runtime.toast.error(failureText(error)));
  }

  /** With what its preview shows, and no more. */
  exportToPdf() {
    const site = { url: this.previewSrc, isClosed: this.preview.isClosed };
    if (this.canExportPdf) this.runtime?.exportHtmlToPdf(this.text, this.fileName, site);
  }

  private get mimeType(): string {
    return this.contentType?.split(";")[0]?.trim().toLowerCase() ?? "";
  }

  /** Whether this page has read the file, and follows it since. */
  private get isRead(): boolean {
    return this.loadState === "loaded" && this.opened !== null;
  }

  private differsFrom(savedText: string): boolean {
    // Another length tells it without the text of a large document.
    return this.hasKeptEdit || this.source.length !== savedText.length || this.text !== savedText;
  }

  private async read(runtime: AppRuntime, options: LoadOptions): Promise<void> {
    const { signal } = options;
    try {
      const code = await loadContentCode();
      if (signal.aborted) return;
      this.opened ??= new code.OpenedFile(this, runtime);
      await this.opened.load(options);
    } catch (error) {
      if (!signal.aborted && this.loadState !== "loaded") this.setLoadError(toError(error).message);
    } finally {
      if (!signal.aborted) this.endLoad();
    }
  }

  private abortLoad() {
    this.aborter?.abort(new DOMException("Superseded by a newer file load", "AbortError"));
    this.aborter = null;
    this.endLoad();
  }

  @action private endLoad() {
    this.loading = null;
    this.statusDetail = undefined;
  }

  @action private setPlace(place: FilePlace) {
    if (compareStructural(place, this.target)) return;
    this.target = place;
    // The address of a document has its place in it.
    if (this.isPreviewable && this.loadState === "loaded") void this.resolvePreviewSrc();
  }

  private async findPreview(isClosed: boolean): Promise<string | null> {
    const { location, runtime } = this;
    if (!location || !runtime) return null;
    const code = await loadContentCode();
    return code.resolveFilePreviewSrc(runtime, location, isClosed);
  }

  private holdObjectUrl(url: string | null) {
    if (this.objectUrl && this.objectUrl !== url) URL.revokeObjectURL(this.objectUrl);
    this.objectUrl = url;
  }
}
