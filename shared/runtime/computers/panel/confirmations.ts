/*
 * Words the questions asked before a computer is stopped, removed, deleted or repaired. The card's
 * menu may append a warning to `message`, so each message has to end as a complete sentence.
 */
import { t } from "@lingui/core/macro";

/** What is asked before something is done. */
export interface Confirmation {
  title: string;
  message: string;
  confirmLabel: string;
}

export function stopComputerConfirm(label: string): Confirmation {
  const computer = named(label);
  return { title: t`Stop computer`, message: t`Stop "${computer}"?`, confirmLabel: t`Stop` };
}

/** A device belongs to its user, and may serve other spaces too. */
export function removeDeviceConfirm(): Confirmation {
  return {
    title: t`Remove from space`,
    message: t`This computer will be removed from this space. Other spaces stay linked.`,
    confirmLabel: t`Remove`,
  };
}

export function deleteComputerConfirm(): Confirmation {
  return {
    title: t`Delete computer`,
    message: t`This will permanently destroy the computer and its resources.`,
    confirmLabel: t`Delete`,
  };
}

/**
 * The name stands in the title here, not in the message as it does when stopping.
 */
export function repairComputerConfirm(label: string): Confirmation {
  const computer = named(label);
  return {
    title: t`Repair ${computer}`,
    message: t`Re-resolves the underlying compute, frees disk space if needed, reconnects the daemon if it dropped, and reaps any orphan terminal processes. Running sessions will reconnect; no data is deleted.`,
    confirmLabel: t`Repair`,
  };
}

/**
 * An empty label counts as missing too, so the question becomes: Stop "Unnamed"?
 */
function named(label: string): string {
  return label || t`Unnamed`;
}
