/*
 * Holds the rules for plan files, without any state of its own. Counts of checked and total items
 * decide on the progress and on the control, and a plan's path and container go into the prompts
 * as a link. FilePlan asks for the mode, and plan-actions turns that mode into one of the prompts.
 */
import { t } from "@lingui/core/macro";
import { WEB_ORIGIN } from "../../../../build-settings/public-addresses.ts";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import { deepLinkUrl } from "../../../../url/build-deep-link.ts";

export type PlanProgressState = "missing" | "loading" | "empty" | "done" | "progress";
export type PlanControlMode = "start" | "continue" | "done" | "none";

export interface PlanReference {
  containerDriveItemId: string;
  filePath: string;
}

/** Whether a file holds the steps that a thread works through. */
export function isPlanFile(path: string): boolean {
  return path.endsWith(".plan.md");
}

interface Counts {
  checked: number;
  total: number;
}

export function planProgressState(
  plan: Counts & { missing: boolean; contentPending: boolean },
): PlanProgressState {
  // The order matters: counts mean nothing before the content is there, and 0 of 0 would pass for
  // "done" if "empty" were not ruled out first.
  if (plan.missing) return "missing";
  if (plan.contentPending) return "loading";
  if (plan.total <= 0) return "empty";
  return plan.checked >= plan.total ? "done" : "progress";
}

export function planControlMode(
  plan: Counts & { hasLinkedThread: boolean; streaming: boolean },
): PlanControlMode {
  if (!plan.hasLinkedThread || plan.total <= 0) return "none";
  // Asked before streaming, so a finished plan stays "done" while its thread is at work. With 1 of
  // 3 checked the mode is "none" during the work and "continue" after it.
  if (plan.checked >= plan.total) return "done";
  if (plan.streaming) return "none";
  return plan.checked <= 0 ? "start" : "continue";
}

/** The plan's first heading, else its file's name. */
export function planTitle(markdown?: string | null, filePath?: string | null): string {
  // The heading may be on any line, but needs a space after its marks, so "#hashtag" is none. From
  // "## Ship the **API** ##" this takes "Ship the **API** ##", which the next step turns into
  // "Ship the API".
  const heading = /^#{1,6}[ \t]+(\S.*)$/m.exec(markdown ?? "")?.[1] ?? "";
  // A closing run of "#" stands apart from the title, unlike the one of "C#".
  const title = heading.trimEnd().replace(/\s#+$/, "").replaceAll("**", "").trim();
  const name = lastPathSegment(filePath ?? "").replace(/\.plan\.md$/i, "");
  return title || name.replaceAll("-", " ") || t`Plan`;
}

/**
 * Goes on in the middle of a sentence in both prompts, hence the small letter.
 */
const planRules =
  "check each off in that file when finished, and do not stop until the plan is complete. Do not rewrite or replace the plan file — update the existing one.";

export function planStartPrompt(plan: PlanReference): string {
  return `Implement the plan in ${linkTo(plan)}. Follow it as specified. Work through the open todos in order, ${planRules}`;
}

/**
 * runPlan searches the input for this exact text, so the same plan must give the same words each
 * time.
 */
export function planContinuePrompt(plan: PlanReference): string {
  return `Continue working on the plan in ${linkTo(plan)}. Work through the remaining open todos in order, ${planRules}`;
}

function linkTo({ containerDriveItemId, filePath }: PlanReference): string {
  const url = deepLinkUrl.file(WEB_ORIGIN, containerDriveItemId, filePath);
  // A path without a last segment is shown whole, so that the link has a label.
  return `[${lastPathSegment(filePath) || filePath}](${url})`;
}
