/*
 * Turns the state of an app into at most one problem with a title, a text and the buttons that may
 * mend it. Each check returns null when it finds nothing, and the chain of ?? stops at the first
 * that does, so the order of the checks is the order of priority. The checks change nothing
 * themselves; what they alter happens in the handlers, once a button is pressed.
 */
import { t } from "@lingui/core/macro";
import type { OpenApp } from "./open-app.ts";
import {
  type IssueAction,
  type PreviewIssue,
  previewFailure,
  type SimpleIssue,
} from "./preview-issue.ts";

const maxFailureTextLength = 180;

/** The one problem to show: whatever stands first here keeps what follows from being mended. */
export function appIssue(app: OpenApp): PreviewIssue | null {
  // An app that is not read yet has no computer either.
  if (app.data.driveLoading) return null;
  // A full set of slots also comes from a failed start, so it has to be asked about before the
  // general runtime error, whose text says less.
  return startObstacle(app) ?? slotsIssue(app) ?? pageIssue(app) ?? runtimeIssue(app);
}

/** Why the preview could not run, however often it is started. */
export function startObstacle(app: OpenApp): SimpleIssue | null {
  return (
    serviceIssue(app) ??
    app.computer.issue(() => void app.cloneAndStart()) ??
    repositoryIssue(app) ??
    configIssue(app)
  );
}

function serviceIssue({ preview, runtime }: OpenApp): SimpleIssue | null {
  const { session, syncStatus } = runtime;
  // Local data must be ready and the outage confirmed, so a connection that is still being made
  // raises no alarm.
  const isOut = syncStatus.localReady && syncStatus.connectionOutageConfirmed;
  // A preview that has loaded stays on view during an outage, and without a user there is no
  // session to speak of.
  if (!isOut || !session.user || preview.isLoaded) return null;
  return previewFailure(
    t`Can't reach Tovane`,
    t`The API server or sync connection is down. If you develop locally, start the server, then retry.`,
    [retry(() => syncStatus.retryConnection())],
  );
}

function repositoryIssue({ data, name }: OpenApp): SimpleIssue | null {
  if (!data.repoMissing) return null;
  return previewFailure(
    t`Source repo is gone`,
    t`${name} can't run because its source repo no longer exists.`,
  );
}

/** Why it is not known what the app is made of now. */
export function configIssue(app: OpenApp): SimpleIssue | null {
  const { configState } = app.data;
  // An error text from the data goes before the general sentence; this is false when neither
  // applies.
  const configError =
    app.data.configError ??
    (configState === "missing-or-invalid" &&
      t`tovane.config.ts is missing or invalid in the current checkout.`);
  if (configError) {
    const open = () => app.openFile("tovane.config.ts");
    return {
      ...previewFailure(t`tovane.config.ts has an error`, configError, [
        { label: t`Open file`, variant: "primary", handler: open },
      ]),
      isAboutConfig: true,
    };
  }
  // The other states, such as a config that was read or is still awaited, are no problem to show.
  if (configState !== "unreachable" && configState !== "error") return null;
  return previewFailure(
    t`App configuration is not known yet`,
    configState === "error"
      ? t`Could not read the app config. Try again.`
      : t`Computer is offline. Start it to read the app config.`,
    [retry(() => void app.data.askForConfig())],
  );
}

function slotsIssue({ data, name, preview }: OpenApp): PreviewIssue | null {
  if (!data.slotsFull) return null;
  const { maxSlots } = data.slotsFull;
  return {
    kind: "slots-full",
    title: t`Too many draft previews running`,
    description: t`You can run up to ${maxSlots} draft previews at once. Stop one below to start ${name}. Published apps are not affected.`,
    maxSlots,
    runningApps: preview.runningApps,
    onRetry: () => void preview.restart(),
  };
}

function pageIssue({ canPreview, preview }: OpenApp): PreviewIssue | null {
  // Access matters while the app can be previewed and is wanted running; otherwise this is falsy
  // and the checks go on.
  const accessIssue = canPreview && preview.wantsRunning && preview.access.issue;
  if (accessIssue) return accessIssue;
  const actions = [retry(() => void preview.retryLoad())];
  // A load error has its own text, so it goes before the general sentence about a failed start.
  // Both get the same retry.
  if (preview.loadError !== null) {
    return previewFailure(t`Couldn't load app preview`, preview.loadError, actions);
  }
  if (!preview.hasFailedToStart) return null;
  return previewFailure(
    t`Draft preview could not start`,
    t`Try starting the draft preview again.`,
    actions,
  );
}

function runtimeIssue(app: OpenApp): PreviewIssue | null {
  const { data, details, preview } = app;
  // This goes by the reason, before the error text is looked at, because a restart of the preview
  // would not mend the computer.
  if (data.previewErrorReason === "daemon_repair_required") {
    return previewFailure(
      t`This computer needs a repair`,
      t`Tovane on this computer stopped and could not restart on its own. Repair reinstalls it, then the draft preview starts again.`,
      [{ label: t`Repair`, variant: "primary", handler: () => void app.repairComputer() }],
    );
  }
  if (data.previewError === null) return null;
  const showLogs: IssueAction = {
    label: t`Show logs`,
    variant: "secondary",
    handler: () => app.openPreviewLog(),
  };
  // Without a runtime row there is nothing to restart and no log to open, so the issue has no
  // buttons.
  return previewFailure(
    t`Draft preview stopped unexpectedly`,
    failureText(data.previewError),
    details.uiRow ? [retry(() => void preview.restart()), showLogs] : [],
  );
}

function retry(handler: () => void): IssueAction {
  return { label: t`Retry`, variant: "primary", handler };
}

/** What is longer than a line is in the log. */
function failureText(text: string): string {
  // A single line of 180 characters is shown as it is; one of 181, or a short text with a line
  // break, gives way to the general sentence.
  const isShort = !text.includes("\n") && text.length <= maxFailureTextLength;
  return isShort ? text : t`The preview process failed.`;
}
