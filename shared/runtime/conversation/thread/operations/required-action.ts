/*
 * Answers what a client needs to know to show a question of the agent: which buttons it has, which
 * of them is the primary one, and whether this user may answer on this device. The functions keep
 * no state and work on the question they are given. The way out is built here and is not among the
 * buttons read from the question.
 */
import { t } from "@lingui/core/macro";
import { listOf, recordOf } from "../../../../json.ts";
import { labelText, type NameLookup } from "../../../../tools/label-text.ts";
import type {
  RequiredAction,
  RequiredActionAssignee,
  RequiredActionButton,
} from "../../../../types/chat.ts";

export const DEFAULT_NEGATIVE_ELEMENT_ID = "__cancel__";
export const DEFAULT_NEGATIVE_DECISION = "cancel";

export interface RequiredActionAssigneeView {
  isInteractive: boolean;
  /** Who is to answer, when that is somebody else. */
  passiveStatus?: string;
}

/**
 * A timeout of 0 or less counts as no timer, so the way out then reads "Cancel" and not "Skip".
 */
export function hasActionTimer({ timeoutMs }: Pick<RequiredAction, "timeoutMs">): boolean {
  return typeof timeoutMs === "number" && timeoutMs > 0;
}

/** The way out of any question, which the client adds to its buttons. */
export function defaultNegativeButtonFor(
  action: Pick<RequiredAction, "timeoutMs">,
): RequiredActionButton {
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
  return listOf(action?.elements).filter(
    (element): element is RequiredActionButton => recordOf(element).type === "button",
  );
}

/** Also pressed by its keys, by which nobody shall delete something. */
export function primaryButtonOf(action: RequiredAction): RequiredActionButton | undefined {
  const buttons = buttonsOf(action);
  // The last match wins. Of a destructive "Delete" and a secondary "Keep" this gives "Keep"; a
  // button without a variant qualifies too. If all are destructive there is no primary button.
  return (
    buttons.findLast(({ variant }) => variant === "primary") ??
    buttons.findLast(({ variant }) => variant !== "destructive")
  );
}

/** Whether this user may answer on this device. */
export function assigneeMatches(
  assignee: RequiredActionAssignee | null | undefined,
  deviceComputerId: string | null,
  userId: string | null,
): boolean {
  // Both conditions must hold where both are set, and a missing one lets anybody pass. A device
  // whose id is null does not match a named computer.
  if (assignee?.computerId && assignee.computerId !== deviceComputerId) return false;
  return !assignee?.userId || assignee.userId === userId;
}

export function assigneeViewFor(
  assignee: RequiredActionAssignee | null | undefined,
  deviceComputerId: string | null,
  userId: string | null,
  computerLabels?: NameLookup,
): RequiredActionAssigneeView {
  if (assigneeMatches(assignee, deviceComputerId, userId)) return { isInteractive: true };
  if (assignee?.computerId && assignee.computerId !== deviceComputerId) {
    const name = computerLabels?.get(assignee.computerId) ?? t`another device`;
    return { isInteractive: false, passiveStatus: t`Continue on ${name}` };
  }
  // Reached only when the computer fits and the user does not, so there is a userId here, of which
  // eight characters are shown.
  const name = labelText(assignee?.userId).slice(0, 8);
  return { isInteractive: false, passiveStatus: t`Waiting on ${name}` };
}
