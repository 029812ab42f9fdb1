import { t } from "@lingui/core/macro";
import type {
  RequiredAction,
  RequiredActionAssignee,
  RequiredActionButton,
} from "../../../types/chat.ts";

export const DEFAULT_NEGATIVE_ELEMENT_ID = "__cancel__";
export const DEFAULT_NEGATIVE_DECISION = "cancel";

export function hasActionTimer({ timeoutMs }: RequiredAction): boolean {
  return typeof timeoutMs === "number" && timeoutMs > 0;
}

/** The way out of any question, which the client adds to its buttons. */
export function defaultNegativeButtonFor(action: RequiredAction): RequiredActionButton {
  return {
    type: "button",
    id: DEFAULT_NEGATIVE_ELEMENT_ID,
    label: hasActionTimer(action) ? t`Skip` : t`Cancel`,
    input: { decision: DEFAULT_NEGATIVE_DECISION },
    variant: "secondary",
  };
}

/** The service may send other controls too. */
export function buttonsOf(action: RequiredAction | null): RequiredActionButton[] {
  return action?.elements.filter(({ type }) => type === "button") ?? [];
}

export function primaryButtonOf(action: RequiredAction): RequiredActionButton | undefined {
  const buttons = buttonsOf(action);
  return buttons.findLast(({ variant }) => variant === "primary") ?? buttons.at(-1);
}

/** Whether this user may answer on this device. */
export function assigneeMatches(
  assignee: RequiredActionAssignee | null | undefined,
  deviceComputerId: string | null,
  userId: string | null,
): boolean {
  if (assignee?.computerId && assignee.computerId !== deviceComputerId) return false;
  return !assignee?.userId || assignee.userId === userId;
}
