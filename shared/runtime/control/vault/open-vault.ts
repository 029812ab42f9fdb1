import { t } from "@lingui/core/macro";
import { action, compareStructural, computed, observable, observableRef, reaction } from "mobx";
import type { GroupNames } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { tellOfUnstoredWork } from "../../ground/page/unstored-work.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { TabCloseConfirm } from "../../workspace/tabs/open-tab.ts";
import type { OpenSecret } from "./open-secret.ts";
import { SecretFilter } from "./secret-filter.ts";
import type { SecretRecord } from "./secret-record.ts";
import { type NewSecretForm, type SecretGroup, VaultDialogs } from "./vault-dialogs.ts";
import { type VaultStore, vaultOf } from "./vault-store.ts";

/** What a link may point to. */
export type VaultTarget = { secretId: string } | { collectionId: string };

/** What the page of the vault shows: a list, one secret of it, and a dialog. */
export class OpenVault {
  readonly vault: VaultStore;
  readonly filter: SecretFilter;
  readonly dialogs: VaultDialogs;
  @observable accessor selectedId: string | null = null;
  /** In a narrow page, the list stands in the place of the secret. */
  @observable accessor isListOpen = false;
  /** Waits until the user has said whether the open edit may go. */
  @observableRef accessor afterDiscard: (() => void) | null = null;
  private readonly disposers = new Disposers();
  private isClosed = false;

  constructor(private readonly runtime: AppRuntime) {
    this.vault = vaultOf(runtime);
    this.filter = new SecretFilter(this.vault);
    this.dialogs = new VaultDialogs(this.vault);
    this.disposers.add(
      reaction(
        () => ({ shownId: this.shownId, openId: this.vault.opened?.id ?? null }),
        ({ shownId, openId }) => shownId !== openId && this.open(shownId),
        { fireImmediately: true, equals: compareStructural },
      ),
      reaction(
        () => this.dialogs.isOutdated,
        (isOutdated) => isOutdated && this.dialogs.close(),
      ),
      tellOfUnstoredWork(
        runtime,
        () => this.hasUnstoredWork,
        () => t`Vault`,
      ),
    );
  }

  close() {
    this.isClosed = true;
    this.disposers.dispose();
    this.vault.closeSecret();
  }

  get opened(): OpenSecret | null {
    return this.vault.opened;
  }

  /** What the opened secret looks like; during an edit also when it was deleted. */
  get shownSecret(): SecretRecord | undefined {
    return this.opened?.record ?? this.opened?.edit?.record;
  }

  get isEditing(): boolean {
    return Boolean(this.opened?.edit);
  }

  /** Secrets are stored only when they are saved. */
  get hasUnstoredWork(): boolean {
    return this.isEditing || this.dialogs.open?.kind === "new-secret";
  }

  show(target: VaultTarget) {
    if ("collectionId" in target) return this.filter.setCollection(target.collectionId);
    this.filter.setCollection(null);
    this.setListOpen(false);
    this.select(target.secretId);
  }

  @action setListOpen(isOpen: boolean) {
    this.isListOpen = isOpen;
  }

  select(secretId: string) {
    if (secretId !== this.selectedId) this.leaveEdit(() => this.open(secretId));
  }

  addSecret() {
    if (!this.dialogs.open) this.leaveEdit(() => this.dialogs.show({ kind: "new-secret" }));
  }

  async createSecret(form: NewSecretForm) {
    const secretId = await this.dialogs.createSecret(form);
    if (!secretId) return;
    this.setListOpen(false);
    this.select(secretId);
  }

  /** A new collection or environment is shown at once. */
  async createGroup(names: GroupNames, collectionId?: string) {
    const id = await this.dialogs.createGroup(names, collectionId);
    if (id && collectionId) this.filter.setEnvironment(id);
    else if (id) this.filter.setCollection(id);
  }

  editSecret(secretId = this.selectedId) {
    if (!secretId || (this.isEditing && secretId === this.selectedId)) return;
    this.leaveEdit(() => {
      this.setListOpen(false);
      this.open(secretId);
      void this.startEditing();
    });
  }

  /** Another secret than the open one is shown before it goes, and asked about once more. */
  requestDeletion(secret: SecretRecord) {
    const isShown = secret.id === this.selectedId;
    this.dialogs.show({ kind: isShown ? "delete-secret" : "delete-listed", secret });
  }

  showForDeletion(secret: SecretRecord) {
    this.dialogs.close();
    this.leaveEdit(() => {
      this.open(secret.id);
      this.dialogs.show({ kind: "delete-secret", secret });
    });
  }

  async deleteSecret({ id }: SecretRecord) {
    this.dialogs.close();
    const outcome = await this.vault.openSecret(id).delete();
    if (!outcome.ok) this.runtime.toast.error(outcome.error);
  }

  async deleteGroup(group: SecretGroup) {
    this.dialogs.close();
    const outcome = await this.vault.collections.delete(group);
    if (!outcome.ok) this.runtime.toast.error(outcome.error);
  }

  async save() {
    const outcome = await this.opened?.save();
    if (outcome && !outcome.ok) this.runtime.toast.error(outcome.error);
  }

  /** Goes on at once without an edit, and else when its changes may be discarded. */
  @action leaveEdit(next: () => void = () => {}) {
    if (this.isEditing) this.afterDiscard = next;
    else next();
  }

  @action answerDiscard(mayDiscard: boolean) {
    const next = this.afterDiscard;
    this.afterDiscard = null;
    if (!mayDiscard) return;
    this.opened?.cancelEditing();
    next?.();
  }

  /** What the tab asks when it is to close during an edit. */
  closeConfirm(stay: () => void, close: () => void): TabCloseConfirm {
    return {
      ...discardQuestion(),
      options: [
        { id: "cancel", label: t`Cancel`, kind: "cancel", run: stay },
        { id: "discard", label: t`Discard`, kind: "destructive", run: close },
      ],
    };
  }

  /** The first one listed stands in for a selection that is gone. Before all are read, it may only be on its way. */
  @computed private get shownId(): string | null {
    const { opened, secrets, secretsById, secretsReady } = this.vault;
    const { selectedId } = this;
    if (selectedId && (secretsById.has(selectedId) || opened?.edit)) return selectedId;
    if (selectedId && !secretsReady) return null;
    return (this.filter.filtered[0] ?? secrets[0])?.id ?? null;
  }

  @action private open(secretId: string | null) {
    // An answer may come when the next page shows a secret, maybe with an edit.
    if (this.isClosed) return;
    if (secretId) this.selectedId = secretId;
    if (secretId && secretId === this.shownId) this.vault.openSecret(secretId);
    else this.vault.closeSecret();
  }

  private async startEditing() {
    const outcome = await this.opened?.startEditing();
    if (outcome && !outcome.ok) this.runtime.toast.error(outcome.error);
  }
}

export function discardQuestion() {
  return {
    title: t`Discard changes?`,
    subtitle: t`You have unsaved changes. Are you sure you want to discard them?`,
  };
}
