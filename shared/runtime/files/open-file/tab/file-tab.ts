import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction, when } from "mobx";
import { recordedFiles } from "../../../../types/changed-files.ts";
import type { FileTabConfig } from "../../../../types/tab-config.ts";
import { deepLinkPath } from "../../../../url/build-deep-link.ts";
import { fileLineReference } from "../../../../url/deep-link.ts";
import { parseUrl } from "../../../../url/own-addresses.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { fileTypeIconName } from "../../../ground/icons/file-type-icon.ts";
import type { TabIcon } from "../../../ground/icons/tab-icon.ts";
import { catchWordsApart, type TakeWords } from "../../../ground/page/first-words.ts";
import { SearchableTab } from "../../../workspace/find/searchable-tab.ts";
import type { PaletteAction } from "../../../workspace/palette/palette-records.ts";
import type {
  AsksBeforeClosing,
  TabCloseConfirm,
  TabMarks,
} from "../../../workspace/tabs/open-tab.ts";
import {
  type EditorMode,
  FileContent,
  type FileMenuAction,
  loadContentCode,
} from "../file-content.ts";
import type { LostFolder } from "./lost-folder.ts";
import { skillTitle } from "./skill-title.ts";

/** Lines that the editor shows and selects. Another id asks for the same ones again. */
export interface LineTarget {
  startLine: number;
  endLine: number;
  requestId: number;
}

/** Where the user is in a text, in letters from its start. */
export interface TextPlace {
  anchor: number;
  head: number;
  /** The first that is in view. */
  top: number;
}

/** What the next tab of the file needs to show the same. */
export interface FileView {
  mode: EditorMode;
  place: TextPlace | null;
}

/** A file as the panes hold it. It is read once the tab is first shown. */
export class FileTab extends SearchableTab implements AsksBeforeClosing {
  readonly type = "file";
  readonly content: FileContent;
  /** Null until the user or a link chooses one. */
  @observable private accessor chosenMode: EditorMode | null = null;
  @observableRef accessor lineTarget: LineTarget | null = null;
  /** What a link calls the heading of a document that is to be shown next. */
  @observable accessor headingTarget: string | null = null;
  /** Null while no editor shows the file. */
  readPlace: (() => TextPlace) | null = null;
  /** Where the next editor begins, as the last one ended in another window, before a reload or in another view. */
  placeToShow: TextPlace | null = null;
  /** The user goes on writing here, and may have begun before there is an editor. */
  takeEarlyWords: TakeWords | null = null;
  @observable accessor pendingClose = false;
  /** Its folder has left the drive, so the text can't be saved there. */
  @observable private accessor hasLostFolder = false;
  @observableRef private accessor lostFolder: LostFolder | null = null;
  private lineTargets = 0;
  private readonly stopWatchingConflicts: () => void;

  constructor(id: string, config: FileTabConfig, runtime: AppRuntime) {
    super(id, runtime);
    this.content = new FileContent(config, runtime);
    // It stays so once they are solved: whoever does that is still typing.
    this.stopWatchingConflicts = reaction(
      () => this.hasConflicts && !this.isWritingBesideMerge,
      (showsConflicts) => showsConflicts && this.setEditorMode("source"),
      { fireImmediately: true },
    );
  }

  dispose() {
    this.stopWatchingConflicts();
    this.closeFind();
    this.dropEarlyWords();
    this.content.dispose();
  }

  @computed get title(): string {
    const { content } = this;
    if (!content.isSkillMd) return content.fileName;
    return skillTitle(content.text, content.filePath);
  }

  get editorMode(): EditorMode {
    return this.chosenMode ?? this.content.defaultEditorMode;
  }

  /** Whether it shows in an editor once it is read. */
  get showsInEditor(): boolean {
    const { fileTier, isPreviewable, mediaKind } = this.content;
    if (fileTier !== "text") return false;
    return isPreviewable ? this.editorMode === "source" : !mediaKind;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    const { containerName, filePath } = this.content;
    return containerName ? `${containerName} / ${filePath}` : filePath;
  }

  get tabIcon(): TabIcon {
    const { fileName, isSkillMd } = this.content;
    return {
      kind: "file",
      isSkill: isSkillMd,
      color: "blue",
      iconName: fileTypeIconName(fileName),
    };
  }

  get tabStatus(): TabMarks["tabStatus"] {
    if (this.content.isDirty) return { kind: "dirty" };
    return this.content.loadState === "error" ? { kind: "error" } : null;
  }

  get shareableDeepLink(): string | null {
    const { containerId, filePath } = this.content;
    return containerId && filePath ? deepLinkPath.file(containerId, filePath) : null;
  }

  /** What reopens the tab. The text is not part of it: the file has it. */
  get config(): FileTabConfig {
    const { content } = this;
    const { contentType, fileTier, isGivenReadOnly, location, sandboxPath } = content;
    return {
      type: "file",
      ...content.target,
      location: location ?? undefined,
      contentType,
      readOnly: isGivenReadOnly || undefined,
      fileTier: fileTier === "text" ? undefined : fileTier,
      wasThere: content.wasThere || undefined,
      sandboxPath,
    };
  }

  get view(): FileView {
    return { mode: this.editorMode, place: this.readPlace?.() ?? this.placeToShow };
  }

  get menuActions(): FileMenuAction[] {
    return this.content.menuActions;
  }

  get actions(): PaletteAction[] {
    return this.findCommands("file", t`Find in file`);
  }

  @action setEditorMode(mode: EditorMode) {
    // A preview has no place of its own, and leads back to the earlier one.
    if (mode !== this.editorMode && this.readPlace) this.placeToShow = this.readPlace();
    this.chosenMode = mode;
  }

  takeOverView({ mode, place }: Partial<FileView>) {
    if (mode) this.setEditorMode(mode);
    this.placeToShow = place ?? null;
  }

  /** What is typed from here on waits for the editor, if one is on the way. */
  catchEarlyWords() {
    if (!this.showsInEditor || this.content.loadState === "error" || this.readPlace) return;
    this.takeEarlyWords = catchWordsApart(this.takeEarlyWords);
  }

  /** The file can't be read. Its words wait for the next attempt, and the keyboard doesn't. */
  leaveEarlyWords() {
    const { field } = this.takeEarlyWords ?? {};
    if (field) field.hidden = true;
  }

  /** Nothing shows that they could be written into. */
  dropEarlyWords() {
    this.takeEarlyWords?.(() => {});
    this.takeEarlyWords = null;
  }

  /** Of a range that ends before it begins, the first line counts. */
  @action revealLines(startLine?: number, endLine?: number) {
    if (!isLine(startLine)) return;
    const end = isLine(endLine) && endLine >= startLine ? endLine : startLine;
    this.chosenMode = "source";
    this.placeToShow = null;
    this.lineTarget = { startLine, endLine: end, requestId: ++this.lineTargets };
    void this.revealAgainWhenRead(this.lineTarget);
  }

  /** Shows what the address of the file points at: some lines, or a heading of a document. */
  @action revealPart(url: string) {
    const { line, endLine } = fileLineReference(url);
    const heading = parseUrl(url)?.hash.slice(1);
    if (line || !heading || !this.content.isMarkdown) return this.revealLines(line, endLine);
    this.chosenMode = null;
    this.headingTarget = heading;
  }

  @action markHeadingShown() {
    this.headingTarget = null;
  }

  /** What was typed while another save runs is saved after it. */
  async save(): Promise<boolean> {
    const { content, runtime } = this;
    await when(() => !content.isSaving);
    return content.save(runtime);
  }

  @action setPendingClose(isPending: boolean) {
    this.pendingClose = isPending;
  }

  /** Whether the drive has the folder in which the file lies. It may come back while the tab still asks. */
  @action noteFolder(isThere: boolean) {
    if (isThere !== this.hasLostFolder) return;
    this.hasLostFolder = !isThere;
    this.lostFolder = null;
    if (isThere) return this.setPendingClose(false);
    // Without changes the tab closes, and asks nothing.
    if (!this.content.isDirty) return;
    void this.findLostFolder().then(
      action((folder) => {
        this.lostFolder = folder;
      }),
    );
  }

  /** Null unless a member has disconnected it. */
  async findLostFolder(): Promise<LostFolder | null> {
    const code = await loadContentCode().catch(() => null);
    return code?.findLostFolder(this.runtime, this.config) ?? null;
  }

  /** After a failure to save, the tab stays. */
  getCloseConfirm(): TabCloseConfirm | null {
    const { content, lostFolder, runtime, title } = this;
    const stay = () => this.setPendingClose(false);
    const close = () => runtime.panes.closeTabById(this.id, { force: true });
    const save = async () => {
      stay();
      if ((await this.save()) && !content.isDirty) close();
    };
    const discard = () => {
      content.discardChanges();
      close();
    };
    if (this.hasLostFolder) {
      const { by = "", name = "" } = lostFolder ?? {};
      const copy = async () => {
        stay();
        const code = await loadContentCode();
        if (await code.saveCopy(runtime, content)) discard();
      };
      return {
        title: lostFolder ? t`${by} has disconnected "${name}"` : t`The folder of ${title} is gone`,
        subtitle: t`Your changes to ${title} can't be saved there any more.`,
        options: [
          { id: "cancel", label: t`Cancel`, kind: "cancel", run: stay },
          { id: "copy", label: t`Save a copy`, kind: "default", run: () => void copy() },
          { id: "discard", label: t`Don't save`, kind: "destructive", run: discard },
        ],
      };
    }
    return {
      title: t`Save your changes to ${title}?`,
      options: [
        { id: "cancel", label: t`Cancel`, kind: "cancel", run: stay },
        { id: "save", label: t`Save`, kind: "default", run: () => void save() },
        { id: "discard", label: t`Don't save`, kind: "destructive", run: discard },
      ],
    };
  }

  /** In a document, the markers of a merge would read as headings and quotes. */
  @computed private get hasConflicts(): boolean {
    const { containerId, filePath, isMarkdown } = this.content;
    if (!isMarkdown || !containerId) return false;
    const { activeRawRows } = this.runtime.drive.data;
    const row = activeRawRows.find(({ id }) => id === containerId);
    return recordedFiles(row?.uncommitted_files).some(
      ({ conflictMarkerCount, path }) => path === filePath && Boolean(conflictMarkerCount),
    );
  }

  /** What the user writes in has no markers yet, and must not go from under the keyboard. */
  private get isWritingBesideMerge(): boolean {
    const { hasUnsavedText, savedText } = this.content;
    return hasUnsavedText && !/^<{7} /m.test(savedText);
  }

  /** The lines of the file are meant, and what shows before it is read may be an older text. */
  private async revealAgainWhenRead(target: LineTarget) {
    const { content } = this;
    const { source } = content;
    await when(() => !content.isReading);
    if (this.lineTarget !== target || content.source === source || content.isDirty) return;
    runInAction(() => {
      this.lineTarget = { ...target };
    });
  }
}

function isLine(line: number | undefined): line is number {
  return Number.isSafeInteger(line) && Number(line) >= 1;
}
