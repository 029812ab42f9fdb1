import { t } from "@lingui/core/macro";

/** What is asked before something is done. */
export interface Confirmation {
  title: string;
  message: string;
  confirmLabel: string;
}

export interface AddComputerChoice {
  id: "create-tovane" | "connect-existing";
  label: string;
  confirm: Confirmation;
}

export function addComputerChoices(hideCreate = false): AddComputerChoice[] {
  const create: AddComputerChoice = {
    id: "create-tovane",
    label: t`Create cloud computer`,
    confirm: createComputerConfirm(),
  };
  const connect: AddComputerChoice = {
    id: "connect-existing",
    label: t`Connect existing computer`,
    confirm: connectComputerConfirm(),
  };
  return hideCreate ? [connect] : [create, connect];
}

export function addComputerPrompt(): Confirmation {
  return { title: t`Add computer`, message: t`Choose an option`, confirmLabel: t`Add` };
}

export function createComputerConfirm(): Confirmation {
  return {
    title: t`Create cloud computer`,
    message: t`This will spin up a new cloud computer for this space. It may take a moment to become available.`,
    confirmLabel: t`Create`,
  };
}

export function connectComputerConfirm(): Confirmation {
  return {
    title: t`Connect a computer`,
    message: t`Install Tovane on the device you want to connect, sign in, and open this space. It will show up here automatically.`,
    confirmLabel: t`Get it for another device`,
  };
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

export function repairComputerConfirm(label: string): Confirmation {
  const computer = named(label);
  return {
    title: t`Repair ${computer}`,
    message: t`Re-resolves the underlying compute, frees disk space if needed, reconnects the daemon if it dropped, and reaps any orphan terminal processes. Running sessions will reconnect; no data is deleted.`,
    confirmLabel: t`Repair`,
  };
}

function named(label: string): string {
  return label || t`Unnamed`;
}
