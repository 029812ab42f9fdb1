/*
 * Shows the chip of a thread's plan, with an icon for its state, a button to start or continue it
 * and a button to unlink it. The plan object in the thread's display decides which of these
 * appear, and receives what is pressed. Only the question before unlinking keeps local state here.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { ListDashesIcon } from "@phosphor-icons/react/ListDashes";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { PlanChip } from "#shared/runtime/conversation/thread/display/plan/plan-chip.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { BlueButton, OutlineButton } from "../../components/button/button.tsx";
import { ButtonPopover, PopoverButton } from "../../components/popover/button-popover.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { ChipButton, ChipFrame } from "./chip.tsx";
import { ConfirmBubble } from "./confirm-bubble.tsx";

/** The plan that the thread works through, and the way to start it or go on with it. */
export const PlanBadge = observer(function PlanBadge({ store }: { store: Thread }) {
  const { plan } = store.display;
  if (!plan.chipVisible) return null;
  const { controlMode } = plan;
  return (
    <ChipFrame role="group" aria-label={plan.chipHint}>
      <Tooltip content={plan.chipHint} delayDuration={300}>
        <ChipButton
          icon={<PlanIcon plan={plan} />}
          label={plan.chipTitle}
          aria-label={plan.chipHint}
          onClick={() => plan.liveView.missing || plan.openPlan()}
        />
      </Tooltip>
      {(controlMode === "start" || controlMode === "continue") && (
        <BlueButton $size="sm" onClick={() => plan.runPlan()}>
          {controlMode === "start" ? t`Start` : t`Continue`}
        </BlueButton>
      )}
      {plan.chipShowDismiss && <DismissButton onConfirm={() => plan.unsetPlan()} />}
    </ChipFrame>
  );
});

const PlanIcon = observer(function PlanIcon({ plan }: { plan: PlanChip }) {
  switch (plan.chipIcon) {
    case "missing":
      return <WarningIcon size={14} weight="bold" />;
    case "empty":
      return <ListDashesIcon size={14} weight="bold" />;
    case "done":
      return <CheckIcon size={12} weight="bold" color="var(--success)" />;
    default:
      // A state without an icon of its own shows the ring; a plan with no progress yet counts as 0
      // of 1, an empty ring.
      return <PlanProgressRing {...(plan.todoProgress ?? { checked: 0, total: 1 })} />;
  }
});

/**
 * Draws a faint full circle and over it an arc for the checked share. The share is held between 0
 * and 1, and a total of 0 gives 0 instead of a division by zero.
 */
export function PlanProgressRing({ checked, total }: { checked: number; total: number }) {
  // With 3 of 4 checked the share is 0.75. As the path length is set to 1, the dash offset becomes
  // 0.25 and three quarters of the circle are drawn, from the top because of the rotation. At 0
  // the arc is made transparent, because its round cap could still leave a dot.
  const done = total > 0 ? Math.min(1, Math.max(0, checked / total)) : 0;
  const circle = { cx: 9, cy: 9, r: 6, fill: "none", stroke: "currentColor", strokeWidth: 1.5 };
  return (
    <svg width={18} height={18} role="progressbar" aria-valuenow={checked} aria-valuemax={total}>
      <title>{t`${checked} of ${total}`}</title>
      <circle {...circle} opacity={0.35} />
      <circle
        {...circle}
        opacity={done > 0 ? 0.85 : 0}
        pathLength={1}
        strokeDasharray={1}
        strokeLinecap="round"
        transform="rotate(-90 9 9)"
        style={{ strokeDashoffset: 1 - done, transition: "stroke-dashoffset 0.35s" }}
      />
    </svg>
  );
}

/**
 * Asks before it calls onConfirm; the popover reports opening and closing through setAsking, and
 * Cancel closes it directly.
 */
function DismissButton({ onConfirm }: { onConfirm(): void }) {
  const [isAsking, setAsking] = useState(false);
  return (
    <ButtonPopover open={isAsking} onOpenChange={setAsking}>
      <PopoverButton>
        <OutlineButton $size="sm">{t`Dismiss`}</OutlineButton>
      </PopoverButton>
      <ConfirmBubble
        side="bottom"
        text={t`Unlink this plan from the thread?`}
        onConfirm={onConfirm}
        onCancel={() => setAsking(false)}
      />
    </ButtonPopover>
  );
}
