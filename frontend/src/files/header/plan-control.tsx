/*
 * Gives a plan file its runner and the split button that works it. A header calls the hook for the
 * plan and hands a non-null result to the button.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { FilePlan } from "#shared/runtime/files/open-file/plans/file-plan.ts";
import { isPlanFile } from "#shared/runtime/files/open-file/plans/plan-rules.ts";
import { SplitButton } from "../../components/button/split-button.tsx";
import { runtime } from "../../runtime.ts";

/** Null for a file that is no plan. */
export function useFilePlan(content: FileContent): FilePlan | null {
  // Made once per mount, so the plan stays with the first content passed in. Another file needs a
  // new mount.
  const [plan] = useState(() =>
    isPlanFile(content.filePath) ? new FilePlan(content, runtime) : null,
  );
  // What startPlanWatch returns becomes the cleanup of the effect.
  useEffect(() => plan?.startPlanWatch(), [plan]);
  return plan;
}

export const PlanControl = observer(function PlanControl({ plan }: { plan: FilePlan }) {
  return (
    <SplitButton
      $variant="blue"
      $size="sm"
      menuLabel={t`Plan actions`}
      items={[{ id: "open-thread", label: t`Open thread` }]}
      onSelect={() => plan.openLinkedThread()}
      onClick={() => void plan.runPlan()}
    >
      {plan.planControlMode === "start" ? t`Start` : t`Continue`}
    </SplitButton>
  );
});
