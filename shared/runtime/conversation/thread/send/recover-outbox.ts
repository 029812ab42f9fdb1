import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Outbox } from "./outbox.ts";
import { isTaken, type PendingSend, type PendingSendFile } from "./pending-send.ts";
import { SentRows } from "./sent-rows.ts";

/** A row that is missing may only have left the device, so its files are kept this long. */
const keepWithoutRowMs = 30 * 24 * 3_600_000;

/**
 * Takes up what earlier pages have left unsent. A message that never reached the database is written
 * now. One that was refused waits for "Retry", and all others that the service does not have yet are sent
 * in their order.
 */
export async function recoverOutbox(runtime: AppRuntime, userId: string): Promise<void> {
  const { send, session } = runtime;
  const outbox = new Outbox(runtime, userId);
  const rows = new SentRows(runtime);
  const unposted: PendingSend[] = [];
  for (const left of outbox.all()) {
    const { messageId } = left;
    if (send.pendingSends.has(messageId)) continue;
    if (!left.isStored) await rows.insert(left);
    const row = await rows.read(messageId);
    const files = await Promise.all(left.files.map((file) => restoreFile(runtime, file)));
    if (session.user?.id !== userId) return;
    // This page or another may have gone on with it meanwhile.
    const current = outbox.get(messageId);
    if (!current || send.pendingSends.has(messageId)) continue;

    const hasArrived = isTaken(row, current) && !current.needsPost;
    // Earlier versions noted nothing of the thread, and left the upload of files to a retry.
    const isLeft = current.status === "uploading" && !current.config.seenMessages;
    if (current.status !== "failed" && !isLeft && !hasArrived) {
      // Without a row it can't wait for "Retry" where its user would see it.
      const isAskedAgain = current.isAskedAgain || !row;
      unposted.push({ ...current, isStored: true, isRestored: undefined, isAskedAgain });
      continue;
    }
    // The page may have ended between a refusal and its mark.
    const lacksMark = row && !row.seen_at && !row.send_status && current.status === "failed";
    if (lacksMark) await rows.updateStatus(current);
    const status = row && !lacksMark ? row.send_status : current.status;
    const isOld = Date.now() - left.createdAt > keepWithoutRowMs;
    if (!waitsForRetry(status) || (!row && isOld)) {
      send.dropPending(left);
      continue;
    }
    if (!current.isStored) outbox.put({ ...current, isStored: true });
    const restored: PendingSend = { ...left, files, isStored: true, isRestored: true };
    runInAction(() => send.pendingSends.set(messageId, restored));
  }
  // All of them first, since each waits for those before it.
  for (const pending of unposted) send.setPending(pending);
  for (const { messageId } of unposted) send.resume(messageId);
}

function waitsForRetry(status: unknown): boolean {
  return status === "uploading" || status === "failed";
}

async function restoreFile(runtime: AppRuntime, file: PendingSendFile): Promise<PendingSendFile> {
  if (file.status === "ready") return file;
  const localUrl = (await runtime.files.loadLocalFile(file.id)) ?? "";
  return {
    ...file,
    localUrl,
    status: "error",
    errorMessage: file.errorMessage ?? t`Upload failed`,
  };
}
