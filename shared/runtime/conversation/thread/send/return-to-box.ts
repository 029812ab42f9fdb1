import { t } from "@lingui/core/macro";
import { runInAction, when } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ComposerAttachment } from "../../composer/composer-input.ts";
import type { PendingSend, PendingSendFile } from "./pending-send.ts";

/** The user may be looking elsewhere when it comes. */
const reasonShownMs = 10_000;

/**
 * For a message whose thread was deleted before it got there: its words wait in the message box that the
 * user sees next in its space. Until then the outbox keeps them.
 */
export async function returnToBox(runtime: AppRuntime, pending: PendingSend): Promise<void> {
  const { panes, send, space, toast } = runtime;
  const isLeft = () => !send.pendingSends.has(pending.messageId);
  const findBox = () => {
    const thread = panes.chat.tab?.content;
    const isInSpace = space.currentSpaceId === pending.spaceId;
    return isInSpace && thread?.threadId !== pending.threadId ? thread?.composer.input : undefined;
  };
  await when(() => isLeft() || findBox() !== undefined);
  const box = findBox();
  if (isLeft() || !box) return;
  runInAction(() => {
    box.restore(
      pending.text,
      pending.files.map((file) => attachmentOf(runtime, file)),
      null,
    );
    // The kept files return to the box with the text.
    send.dropPending({ ...pending, files: [] });
  });
  toast.info(t`The chat was deleted. Your message is back in the message box.`, reasonShownMs);
}

/** It needs no URL: an upload looks for the kept bytes first. */
function attachmentOf({ files }: AppRuntime, file: PendingSendFile): ComposerAttachment {
  const { id, name, mimeType, fileType, width, height, uploadResult } = file;
  if (uploadResult) files.registerResult(id, uploadResult);
  return { id, name, mimeType, fileType, width, height, status: "ready", progress: 100 };
}
