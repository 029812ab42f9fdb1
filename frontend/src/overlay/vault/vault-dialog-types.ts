import type { NewSecretForm } from "#shared/runtime/control/vault/vault-dialogs.ts";
import type { GroupNames, SecretKind, SecretScope } from "#shared/types/secret.ts";

/** What every dialog of the vault is told while its opener carries out what it has reported. */
export interface VaultDialogState {
  submitting?: boolean;
  /** Why that has failed. */
  error?: string | null;
}

export interface VaultCollectionOption {
  id: string;
  name: string;
  slug: string;
}

export interface VaultEnvironmentOption extends VaultCollectionOption {
  collectionId: string;
}

/** Where a secret may lie. */
export interface VaultPlaces {
  collections: readonly VaultCollectionOption[];
  environments: readonly VaultEnvironmentOption[];
}

export interface VaultAddSecretFields extends VaultDialogState, VaultPlaces {
  templates: readonly { key: SecretKind; label: string }[];
}

export type VaultAddSecretAction =
  | { type: "close" }
  /** Something was typed: the opener asks before it closes the dialog. */
  | { type: "discard-close" }
  | ({ type: "create" } & NewSecretForm);

export interface VaultMoveSecretFields extends VaultDialogState, VaultPlaces {
  secretName: string;
  currentCollectionId: string | null;
  currentEnvironmentId: string | null;
}

export type VaultMoveSecretAction = { type: "close" } | ({ type: "move" } & SecretScope);

/** For a collection and an environment alike. */
export interface VaultGroupFields extends VaultDialogState {
  mode: "create" | "edit";
  /** What is edited. */
  initial?: VaultCollectionOption;
}

export type VaultGroupAction = { type: "close" } | ({ type: "save" } & Required<GroupNames>);
