import { reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { FileContent } from "../file-content.ts";
import { unsavedEditsOf } from "../unsaved-edits.ts";
import { type LoadOptions, loadFileContent } from "./load-file.ts";
import { followUnheardMove } from "./unheard-move.ts";
import { UnsavedText } from "./unsaved-text.ts";

/**
 * A file that has been opened: it is read again when it may have changed, but never while that could cost what
 * the user types, and what is typed is kept.
 */
export class OpenedFile {
  private readonly unsaved: UnsavedText | null;
  private readonly disposers = new Disposers();

  constructor(
    private readonly content: FileContent,
    private readonly runtime: AppRuntime,
  ) {
    const { broadcast } = runtime;
    const edits = content.isGivenReadOnly ? null : unsavedEditsOf(runtime);
    this.unsaved = edits && new UnsavedText(content, runtime, edits);
    const refetch = () => content.refetch();
    const catchUp = () => {
      // A film would begin anew at another address, and nothing tells that it has changed.
      if (!this.isPlayable) refetch();
      void this.catchUp();
    };
    this.disposers.add(
      this.unsaved?.follow(),
      broadcast.onFileContentChanged(({ containerId, path }) => {
        if (containerId !== content.containerId) return;
        if (path === content.filePath) refetch();
        else content.noteChangeOf(path);
      }),
      broadcast.onFsChanges(({ containerId, path, added = [], deleted = [] }) => {
        if (containerId !== content.containerId) return;
        const names = [...deleted, ...added.map(({ name }) => name)];
        const folder = path && `${path}/`;
        // The file itself, or a folder that it lies in.
        if (names.some((name) => `${content.filePath}/`.startsWith(`${folder}${name}/`))) refetch();
      }),
      // This also tells that the computer of a folder is back.
      broadcast.onFsInvalidated((containerId) => {
        if (containerId === content.containerId) catchUp();
      }),
      broadcast.onConnected(catchUp),
      reaction(
        () =>
          content.isOutdated && !content.isReading && !content.isSaving && !content.hasUnsavedText,
        (isDue) => isDue && void content.load(runtime),
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  load(options: LoadOptions): Promise<void> {
    return loadFileContent(this.content, this.runtime, this.unsaved, options);
  }

  /** What the user has changed is not read again. */
  private async catchUp() {
    const { content, runtime } = this;
    if (content.hasUnsavedText) await followUnheardMove(content, runtime);
    // Also when that was taken back, or it would save what is written later.
    if (content.isSaveDue) await content.save(runtime);
    else if (this.unsaved?.owesSave) await content.load(runtime);
  }

  private get isPlayable(): boolean {
    const { loadState, mediaDecodeError, mediaKind } = this.content;
    return loadState === "loaded" && !mediaDecodeError && /video|audio/.test(mediaKind ?? "");
  }
}
