/*
 * Turns the state of an open app into what the user sees of its preview: the place of the page,
 * the toolbar status, the start or stop button and the texts for an app without a page.
 * previewPhase checks its conditions from top to bottom and the first that holds wins, so their
 * order is the priority. The toolbar status and missingPageReason build on the phase that the app
 * carries, while the button is worked out from the preview itself.
 */
import { t } from "@lingui/core/macro";
import { startObstacle } from "./app-issue.ts";
import type { OpenApp } from "./open-app.ts";
import type { PreviewIssue } from "./preview-issue.ts";

/** What stands where the page of an app belongs. */
export type PreviewPhase =
  | { kind: "idle" | "running" }
  | { kind: "loading"; statusText: string }
  | { kind: "blocked"; issue: PreviewIssue };

export interface PreviewToolbarStatus {
  tone: "online" | "loading" | "unavailable" | "offline";
  label: string;
}

/** The button that starts or stops the preview. */
export interface PreviewIntentControl {
  action: "start" | "stop";
  label: string;
  title: string;
  disabled: boolean;
}

export function previewPhase(app: OpenApp): PreviewPhase {
  const { canPreview, computer, data, issue, preview } = app;
  const loading = (statusText: string): PreviewPhase => ({ kind: "loading", statusText });
  if (data.driveLoading) return loading(t`Opening app...`);
  if (data.runtimeLoading && canPreview) return loading(t`Opening preview…`);
  // Comes after the loading checks, so no issue shows while the data is still on its way, and
  // before isLoaded, so an issue also hides a page that has loaded.
  if (issue) return { kind: "blocked", issue };
  if (data.configState === "repairing") return loading(t`Loading app configuration...`);
  if (computer.isCloning) return loading(t`Loading app code onto this computer…`);
  if (!canPreview || !app.hasContent) return { kind: "idle" };
  // Has to precede isLoaded: a page can still be loaded while its preview stops, and would
  // otherwise count as running.
  if (preview.isStopping) return loading(t`Stopping app preview…`);
  if (preview.isLoaded) return { kind: "running" };
  return preview.wantsRunning ? loading(startText(preview.observedState)) : { kind: "idle" };
}

export function previewToolbarStatus({ phase, preview }: OpenApp): PreviewToolbarStatus {
  switch (phase.kind) {
    case "blocked":
      return { tone: "unavailable", label: t`Draft preview unavailable` };
    case "running":
      return { tone: "online", label: t`Draft preview online` };
    case "idle":
      return { tone: "offline", label: t`Draft preview offline` };
  }
  // The other three kinds have returned above, so this is the loading phase, whatever it waits
  // for.
  if (preview.isStopping) return { tone: "loading", label: t`Draft preview stopping…` };
  return preview.hasPage
    ? { tone: "loading", label: t`Draft preview loading…` }
    : { tone: "loading", label: t`Draft preview starting…` };
}

/** What an app says that does not run. */
export function idleText(app: OpenApp): string {
  if (!app.canPreview || !app.hasContent) {
    return t`This app has no preview. Switch to Manage to see what it contains.`;
  }
  return app.preview.isAutoPaused
    ? t`Draft preview paused after inactivity`
    : t`Draft preview is not running for this app`;
}

/** Why no page will come until somebody does something. Null while it may still come, or is there. */
export function missingPageReason(app: OpenApp): string | null {
  const { catalogEntry, isFromCatalog, phase, preview } = app;
  // The phase plays no part for a catalog app. Without a catalog entry the comparison with false
  // fails, and the answer is null.
  if (isFromCatalog) return catalogEntry?.canOpen === false ? pagelessText() : null;
  if (phase.kind === "blocked") return `${phase.issue.title}. ${phase.issue.description}`;
  return phase.kind === "idle" && !preview.startsByItself ? idleText(app) : null;
}

/** What an app says that others have built, when it has nothing to show. */
export function pagelessText(): string {
  return t`This app has no page. Your AI uses its tools.`;
}

/** Null for an app that can't be tried. */
export function previewIntentControl(app: OpenApp): PreviewIntentControl | null {
  const { computer, preview } = app;
  if (!app.canPreview || !app.hasContent) return null;
  const start = { action: "start", label: t`Start` } as const;
  const stop = { action: "stop", label: t`Stop` } as const;
  if (preview.isStopping) return { ...stop, title: t`Stopping draft preview…`, disabled: true };
  if (computer.isCloning) {
    return { ...start, title: t`Loading app code onto this computer…`, disabled: true };
  }
  // A preview that already runs is not held up by an obstacle, so its Stop button stays usable.
  const obstacle = preview.observedState === "running" ? null : startObstacle(app);
  if (obstacle || !preview.wantsRunning) {
    // An obstacle that another computer would solve leaves Start enabled once cloneComputerId
    // names one. Otherwise the button is disabled and bears the title of the obstacle.
    const canStart = !obstacle || (obstacle.showComputerPicker && computer.cloneComputerId !== "");
    const title = canStart ? t`Start draft preview` : obstacle.title;
    return { ...start, title, disabled: !canStart };
  }
  return isStartPending(app)
    ? { ...start, title: t`Starting draft preview…`, disabled: true }
    : { ...stop, title: t`Stop draft preview`, disabled: false };
}

function isStartPending({ preview }: OpenApp): boolean {
  // A failed start is no longer pending. With "error" observed and the preview still wanted, the
  // button is thus an enabled Stop and not a Start that stays disabled.
  const hasFailed = preview.observedState === "error" || preview.hasFailedToStart;
  return preview.observedState !== "running" && !preview.isLoaded && !hasFailed;
}

function startText(observedState: string | null): string {
  switch (observedState) {
    // Asked for only while the preview is wanted, so "stopped" and "error" are worded as a request
    // that has not taken effect yet.
    case null:
    case "stopped":
    case "error":
      return t`Start requested…`;
    case "waking":
      return t`Waking computer…`;
    case "cloning":
      return t`Loading app code onto this computer…`;
    case "installing":
      return t`Installing dependencies…`;
    case "running":
      return t`Opening preview…`;
    default:
      return t`Starting app preview…`;
  }
}
