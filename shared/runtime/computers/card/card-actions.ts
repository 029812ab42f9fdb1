/*
 * Decides which actions the card of a computer offers and how they are labelled. At most one wake
 * or stop action is chosen from the card's state, and the menu puts it before repair, copying,
 * renaming and removal. Nothing is carried out here.
 */
import { t } from "@lingui/core/macro";
import type { ComputerCard } from "./computer-card.ts";
import { needsRepair } from "./lifecycle-errors.ts";
import type { RowAction } from "./tree-row.ts";

/** What a card offers. `cardMenuAction` of the panel's actions says what a choice leads to. */
export interface CardAction extends RowAction {
  id: "wake" | "stop" | "repair" | "copy-id" | "rename" | "remove";
}

/** The button of a card; null where nothing is to be woken or stopped. */
export function lifecycleActionOf(card: ComputerCard): CardAction | null {
  const { displayState, hasAuthFailure, lifecycleError, canStop, canWake } = card;
  // A computer that needs a repair gets no Wake here; its menu still holds the repair entry.
  if (!card.showLifecycle || needsRepair(lifecycleError) || displayState === "updating") {
    return null;
  }
  const isWaking = displayState === "waking";
  // Asked before stopping, so an online computer whose credentials failed offers "Refresh
  // credentials" and not "Stop". It is the same wake action under another label.
  if (hasAuthFailure && canWake) {
    return { id: "wake", label: t`Refresh credentials`, disabled: isWaking };
  }
  const isStopping = displayState === "stopping";
  // While it stops, the computer may already be offline; the disabled "Stopping..." stays until
  // that state ends.
  if (canStop && (card.isOnline || isStopping)) {
    const label = isStopping ? t`Stopping...` : t`Stop`;
    return { id: "stop", label, destructive: true, disabled: isStopping };
  }
  if (!canWake) return null;
  return { id: "wake", label: isWaking ? t`Waking...` : t`Wake`, disabled: isWaking };
}

export function cardMenuActionsOf(card: ComputerCard): readonly CardAction[] {
  const remove = (label: string): CardAction => ({ id: "remove", label, destructive: true });
  if (card.isUnlinked) return [remove(t`Remove`)];
  const removal = remove(card.isDevice ? t`Remove from space` : t`Delete`);
  if (!card.isProvisioned) return [removal];
  const lifecycle = lifecycleActionOf(card);
  return [
    ...(lifecycle ? [lifecycle] : []),
    repairOf(card),
    { id: "copy-id", label: t`Copy ID` },
    { id: "rename", label: t`Rename` },
    removal,
  ];
}

function repairOf({ displayState, needsDiskCleanup }: ComputerCard): CardAction {
  if (displayState === "repairing") {
    return { id: "repair", label: t`Repairing...`, disabled: true };
  }
  return { id: "repair", label: needsDiskCleanup ? t`Clean up disk` : t`Repair computer` };
}
