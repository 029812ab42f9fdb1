import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { GroupNames, SecretKind, SecretScope } from "../../../types/secret.ts";
import type { EditedSecret } from "./open-secret.ts";
import type { Outcome } from "./outcome.ts";
import type { SecretCollection, SecretEnvironment } from "./secret-collections-store.ts";
import type { SecretRecord } from "./secret-record.ts";
import type { VaultStore } from "./vault-store.ts";

export type SecretGroup = SecretCollection | SecretEnvironment;

/** What the page asks the user. Without a `group`, a new one is made. */
export type VaultDialog =
  | { kind: "new-secret" }
  | { kind: "move-secret"; secret: SecretRecord }
  | { kind: "collection"; group?: SecretCollection }
  | { kind: "environment"; group?: SecretEnvironment; collectionId: string }
  | { kind: "delete-group"; group: SecretGroup }
  /** Asked in the list, before the secret shows. */
  | { kind: "delete-listed"; secret: SecretRecord }
  | { kind: "delete-secret"; secret: SecretRecord };

export type NewSecretForm = { name: string; template: SecretKind } & SecretScope & EditedSecret;

/** The one dialog that the page shows. It stays, with what was typed, until the service has done what it asks. */
export class VaultDialogs {
  @observableRef accessor open: VaultDialog | null = null;
  @observable accessor isSubmitting = false;
  @observable accessor error: string | null = null;
  /** The form for a new secret is to close, and something was typed there. */
  @observable accessor asksToDiscard = false;

  constructor(private readonly vault: VaultStore) {}

  /** Whether the secret or the group that the dialog speaks of has been deleted elsewhere. */
  @computed get isOutdated(): boolean {
    const { open } = this;
    const { collections, secretsById } = this.vault;
    if (open && "secret" in open) return !secretsById.has(open.secret.id);
    const group = open && "group" in open ? open.group : undefined;
    if (!group) return false;
    const groups = group.collectionId ? collections.allEnvironments : collections.all;
    return groups.every(({ id }) => id !== group.id);
  }

  @action show(dialog: VaultDialog) {
    if (this.isSubmitting) return;
    this.open = dialog;
    this.error = null;
  }

  @action close() {
    this.open = null;
    this.asksToDiscard = false;
  }

  @action setAsksToDiscard(asks: boolean) {
    this.asksToDiscard = asks;
  }

  /** These answer what was made; null when that has failed. */
  createSecret({ template, ...secret }: NewSecretForm): Promise<string | null> {
    return this.submit(() => this.vault.createSecret({ ...secret, type: template }));
  }

  createGroup(names: GroupNames, collectionId?: string): Promise<string | null> {
    return this.submit(() => this.vault.collections.create(names, collectionId));
  }

  async renameGroup(group: SecretGroup, names: GroupNames) {
    await this.submit(() => this.vault.collections.rename(group, names));
  }

  async moveSecret({ id }: SecretRecord, { collectionId, environmentId }: SecretScope) {
    await this.submit(() => this.vault.moveSecret(id, { collectionId, environmentId }));
  }

  private async submit<Value>(send: () => Promise<Outcome<Value>>): Promise<Value | null> {
    if (this.isSubmitting) return null;
    runInAction(() => {
      this.isSubmitting = true;
      this.error = null;
    });
    const outcome = await send();
    runInAction(() => {
      this.isSubmitting = false;
      if (outcome.ok) this.close();
      else this.error = outcome.error;
    });
    return outcome.ok ? outcome.value : null;
  }
}
