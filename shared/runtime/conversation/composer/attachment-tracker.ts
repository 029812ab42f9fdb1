/*
 * Watches the pending files of a composer input and uploads each one that is ready and has a uri,
 * once a space is open. Progress and failure are written back into the input, while the result
 * stays with the files of the runtime. A file can therefore be sent only when both sides call it
 * ready.
 */
import { t } from "@lingui/core/macro";
import { reaction } from "mobx";
import type { ChatFileRef } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { chatFileRef } from "../../files/file-client.ts";
import { uploadedFile } from "../../files/thread-files.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { ComposerAttachment, ComposerInput } from "./composer-input.ts";

/** Uploads the attachments of an input as soon as they are prepared, while the user still writes. */
export class AttachmentTracker {
  /**
   * An id stays here after a failed upload too, so the reaction does not start that file again
   * until stop clears the set.
   */
  private readonly startedIds = new Set<string>();
  private stopReaction: Disposer | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly input: ComposerInput,
    private readonly threadId: () => string,
  ) {}

  start() {
    // Tracks the space as well as the files, so files prepared before a space is open are uploaded
    // when one opens. A second start keeps the running reaction.
    this.stopReaction ??= reaction(
      () => ({ files: this.input.pendingFiles, spaceId: this.runtime.space.currentSpaceId }),
      ({ files, spaceId }) => {
        if (spaceId) for (const file of files) void this.uploadIfDue(file, spaceId);
      },
      { fireImmediately: true },
    );
  }

  stop() {
    this.stopReaction?.();
    this.stopReaction = null;
    this.startedIds.clear();
  }

  get hasUnready(): boolean {
    // A prepared file is ready even before its upload begins, so the status alone would let it
    // through too early.
    return this.input.pendingFiles.some((file) => file.status !== "ready" || !this.refOf(file));
  }

  /** The files that are uploaded, as a stored message names them. */
  get refs(): ChatFileRef[] {
    return this.input.pendingFiles.flatMap((file) => this.refOf(file) ?? []);
  }

  /** The files of a stored message as attachments, which need no upload. */
  rehydrate(refs: readonly ChatFileRef[]): ComposerAttachment[] {
    return refs.map((ref) => {
      const { uploadResult, ...file } = uploadedFile(ref);
      // Registered under the id of the file, the result lets refs include it and uploadIfDue pass
      // it over.
      this.runtime.files.registerResult(file.id, uploadResult);
      return { ...file, previewUrl: ref.path, progress: 100, status: "ready" };
    });
  }

  private refOf(file: ComposerAttachment): ChatFileRef | null {
    const upload = this.runtime.files.getUpload(file.id);
    return upload?.status === "ready" ? chatFileRef(file, upload.result) : null;
  }

  private async uploadIfDue(attachment: ComposerAttachment, spaceId: string): Promise<void> {
    const { input, runtime } = this;
    const { id, uri, file, name, mimeType, status } = attachment;
    if (status !== "ready" || !uri || runtime.files.getUpload(id) || this.startedIds.has(id))
      return;
    // Marked before the update below, since that update changes the watched files and can run the
    // reaction again.
    this.startedIds.add(id);
    input.updateFile(id, { status: "uploading", progress: 50 });
    try {
      await runtime.files.startUpload(id, file ?? uri, name, mimeType, spaceId, this.threadId());
      input.updateFile(id, { status: "ready", progress: 100 });
    } catch (error) {
      const errorMessage = failureText(error) || t`Upload failed`;
      input.updateFile(id, { status: "error", errorMessage });
    }
  }
}
