/*
 * Builds the two update toasts as plain data; the caller shows them and supplies what their
 * buttons do. Both leave out the button for the notes when readNotes is null.
 */
import { t } from "@lingui/core/macro";
import type { CustomToast, ToastAction } from "../../ground/toasts/toast-store.ts";
import { releaseNotesHeadline } from "./release-notes.ts";

const installedMs = 15_000;

interface Answers {
  /** Without notes there is nothing to read. */
  readNotes: (() => void) | null;
}

export function updateReadyToast(answers: Answers & { relaunch(): void }): CustomToast {
  const title = t`New update available`;
  return {
    title,
    message: title,
    description: t`Relaunch to apply the latest version.`,
    duration: 0,
    actions: [
      ...whatsNew(answers),
      { id: "relaunch", label: t`Relaunch`, primary: true, onClick: () => answers.relaunch() },
    ],
  };
}

export function updateInstalledToast(notes: string, answers: Answers): CustomToast {
  // Notes of "# Faster sync", a blank line and "Files load sooner. More." give that heading and
  // "Files load sooner." Empty notes, or ones with no heading that a paragraph follows, give null
  // and the general texts.
  const headline = releaseNotesHeadline(notes);
  const title = headline?.title || t`Tovane has been updated`;
  return {
    title,
    message: title,
    description: headline
      ? headline.subtitle || t`See what changed in this update.`
      : t`You're now running the latest version.`,
    duration: installedMs,
    actions: whatsNew(answers),
  };
}

function whatsNew({ readNotes }: Answers): ToastAction[] {
  return readNotes ? [{ id: "whats-new", label: t`What's new`, onClick: readNotes }] : [];
}
