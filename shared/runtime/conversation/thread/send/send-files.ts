import { t } from "@lingui/core/macro";
import { when } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { UploadResult } from "../../../files/thread-files.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import type { PendingSend, PendingSendFile } from "./pending-send.ts";

/** Uploads what a message lacks, one file after the other, for as long as the message is pending. */
export async function uploadMissingFiles(runtime: AppRuntime, pending: PendingSend): Promise<void> {
  const { send } = runtime;
  const patch = (id: string, change: Partial<PendingSendFile>) => {
    const current = send.stillPending(pending.messageId);
    if (!current) return;
    const files = current.files.map((file) => (file.id === id ? { ...file, ...change } : file));
    send.setPending({ ...current, files });
  };

  for (const file of pending.files) {
    if (file.status === "ready" || !send.pendingSends.has(pending.messageId)) continue;
    patch(file.id, { status: "uploading" });
    try {
      patch(file.id, { status: "ready", uploadResult: await upload(runtime, file, pending) });
    } catch (error) {
      patch(file.id, { status: "error", errorMessage: failureText(error) });
    }
  }
}

/** An upload that the composer has begun is waited for, not made a second time. */
async function upload(
  { files }: AppRuntime,
  { id, name, mimeType, localUrl }: PendingSendFile,
  { spaceId, threadId }: PendingSend,
): Promise<UploadResult> {
  const isRunning = () => files.getUpload(id)?.status === "uploading";
  const wasRunning = isRunning();
  await when(() => !isRunning());
  const state = files.getUpload(id);
  if (state?.status === "ready") return state.result;
  if (state?.status === "error" && wasRunning) throw new Error(state.errorMessage);

  // The kept copy comes first: the composer may have given up its URL.
  const keptUrl = await files.loadLocalFile(id);
  if (!keptUrl && !localUrl) throw new Error(t`This file is no longer on this device.`);
  try {
    return await files.startUpload(id, keptUrl ?? localUrl, name, mimeType, spaceId, threadId);
  } finally {
    if (keptUrl) URL.revokeObjectURL(keptUrl);
  }
}
