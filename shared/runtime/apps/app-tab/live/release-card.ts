/*
 * Sums up a released app as a title, a detail and a tone. The checks go from the strongest state
 * to the weakest and the first that holds wins: publishing, a failed first release, nothing live,
 * paused, a fault, and last all well. It only reads observable state, so an observer that calls it
 * follows each change.
 */
import { t } from "@lingui/core/macro";
import { formatExactMoment } from "../../../../locale/date-texts.ts";
import type { OpenApp } from "../open-app.ts";
import { joinDetails } from "../releases/deploy-job.ts";
import type { StatusTone } from "../releases/status-tone.ts";
import { crashCardsOf } from "./crash-cards.ts";

interface ReleaseCard {
  title: string;
  detail: string;
  tone: StatusTone;
}

/** What the users of an app get right now, in a line or two. */
export function releaseCardOf(app: OpenApp): ReleaseCard {
  const { draft, live } = app;
  const { state } = draft;
  const published = publishedDetail(app);
  const hasFailed = state.kind === "release-failed";
  if (state.kind === "waiting-to-release" || state.kind === "releasing") {
    return { title: t`Publishing…`, detail: published, tone: "blue" };
  }
  // A failure with an earlier release goes on to the checks below, because users still have that
  // release; only the detail mentions the failure then.
  if (hasFailed && !state.hasPreviousRelease) {
    return { title: t`Publish failed`, detail: published, tone: "red" };
  }
  if (!live.canOpen) {
    const detail = live.isPublished
      ? t`Your published changes are waiting to go live.`
      : t`Publish this app to make it live.`;
    return { title: t`Not live yet`, detail, tone: "neutral" };
  }
  const detail = hasFailed ? t`Latest publish failed` : joinDetails(published, liveDetail(app));
  if (live.isPaused) return { title: t`Paused`, detail, tone: "orange" };
  // A page that doesn't answer hides the message about crashed parts. A part that crashed but runs
  // again is no fault here.
  const fault = live.isUnreachable
    ? t`Not responding`
    : crashCardsOf(app).some(({ isRunning }) => !isRunning) && t`Not all of it runs`;
  return fault
    ? { title: t`Live`, detail: joinDetails(fault, detail), tone: "orange" }
    : { title: t`Live`, detail, tone: "green" };
}

function publishedDetail({ data }: OpenApp): string {
  const time = data.publishedAt && formatExactMoment(data.publishedAt);
  return time ? t`Published ${time}` : t`Not published yet`;
}

function liveDetail({ data, releases }: OpenApp): string | null {
  const { deployedCommitHash } = data;
  // A job counts only if it succeeded with the very commit that is deployed. With `abc` deployed,
  // a later job that failed or built another commit is passed over.
  const isLive = ({ source, status }: { source: string | null; status: string }) =>
    status === "succeeded" && source === deployedCommitHash;
  const finishedAt = releases.jobs.find(isLive)?.finishedAt;
  const time = finishedAt && formatExactMoment(finishedAt);
  return time ? t`Went live ${time}` : null;
}
