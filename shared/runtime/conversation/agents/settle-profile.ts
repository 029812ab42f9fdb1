import { t } from "@lingui/core/macro";
import { compareStructural } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { mergeApart, mergeTexts } from "../../files/open-file/content/merge-texts.ts";
import { replaceQuestion } from "../../ground/unsent/replace-question.ts";
import type { AgentForm } from "./agent-form.ts";

/** Changes of a profile, and what was stored when each of them began. */
export interface ProfileEdits {
  edits: Partial<AgentForm>;
  before: Partial<AgentForm>;
}

interface SettledEdits extends ProfileEdits {
  /** The user wants them saved. */
  isAgreed: boolean;
}

const texts = ["description", "instructions"] as const;

/** Joins the changes with what others have saved meanwhile, and asks before that is replaced. */
export async function settleProfile(
  runtime: AppRuntime,
  own: ProfileEdits,
  stored: AgentForm,
): Promise<SettledEdits> {
  const joined = joinTexts(own, stored, mergeApart);
  const fields = changedByBoth(joined, stored);
  const labels = fieldLabels();
  const names = new Set(fields.map((field) => labels[field] ?? t`Avatar`));
  if (names.size === 0) return { ...joined, isAgreed: true };
  const answer = await runtime.choose({
    ...replaceQuestion([...names]),
    secondaryLabel: texts.some((field) => fields.includes(field))
      ? t`Show both versions`
      : undefined,
  });
  if (answer === "confirm") return { edits: joined.edits, before: stored, isAgreed: true };
  const shown = answer === "secondary" ? joinTexts(joined, stored, mergeTexts) : own;
  return { ...shown, isAgreed: false };
}

function changedByBoth({ before, edits }: ProfileEdits, stored: AgentForm): (keyof AgentForm)[] {
  return (Object.keys(edits) as (keyof AgentForm)[]).filter(
    (field) =>
      field in before &&
      !compareStructural(before[field], stored[field]) &&
      !compareStructural(edits[field], stored[field]),
  );
}

function joinTexts(own: ProfileEdits, stored: AgentForm, join: typeof mergeApart): ProfileEdits {
  const edits = { ...own.edits };
  const before = { ...own.before };
  const fields = changedByBoth(own, stored);
  for (const field of texts) {
    if (!fields.includes(field)) continue;
    const joined = join(before[field] ?? "", edits[field] ?? "", stored[field]);
    if (joined === null) continue;
    edits[field] = joined;
    before[field] = stored[field];
  }
  return { edits, before };
}

function fieldLabels(): Partial<Record<keyof AgentForm, string>> {
  return { name: t`Name`, description: t`Description`, instructions: t`Instructions` };
}
