import { t } from "@lingui/core/macro";
import { action, compareStructural, computed, observableRef, reaction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectListedSecrets } from "../../../sync/queries/vault.ts";
import type { SecretScope } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { ExpectedRows, withoutRows } from "../../ground/sync/expected-rows.ts";
import { OpenSecret } from "./open-secret.ts";
import { type Outcome, outcomeOf } from "./outcome.ts";
import { SecretCollectionsStore } from "./secret-collections-store.ts";
import { bodyModeOfNew } from "./secret-kinds.ts";
import { SecretRecord } from "./secret-record.ts";
import { type NewSecret, type SecretChanges, SecretsApi } from "./secrets-api.ts";

/**
 * The secrets of the open space. Their values stay at the service, but for those of the one secret that is
 * open: they lie in memory here, and nowhere else.
 */
export class VaultStore {
  readonly api: SecretsApi;
  readonly collections: SecretCollectionsStore;
  @observableRef accessor opened: OpenSecret | null = null;
  private readonly rows: ExpectedRows;
  /** Unchanged rows come as the same objects, and so do their records. */
  private readonly records = new WeakMap<SqlRow, SecretRecord>();
  private readonly stopFollowing: () => void;

  constructor(readonly runtime: AppRuntime) {
    this.api = new SecretsApi(runtime);
    this.rows = new ExpectedRows(runtime, selectListedSecrets);
    this.collections = new SecretCollectionsStore(this);
    this.stopFollowing = reaction(
      () => [runtime.space.currentSpaceId, runtime.session.user?.id],
      () => this.closeSecret(),
      { equals: compareStructural },
    );
  }

  close() {
    this.stopFollowing();
    this.closeSecret();
    this.rows.close();
    this.collections.close();
  }

  /** The secret changed last comes first. */
  @computed get secrets(): readonly SecretRecord[] {
    return this.rows.rows.map((row) => this.recordOf(row));
  }

  @computed get secretsById(): ReadonlyMap<string, SecretRecord> {
    return new Map(this.secrets.map((secret) => [secret.id, secret]));
  }

  /** Before that a secret may be missing only because this device has not got it yet. */
  get secretsReady(): boolean {
    return this.rows.isRead && this.runtime.syncStatus.hasSynced;
  }

  /** Takes the place of the secret that was open, whose values are forgotten. */
  @action openSecret(secretId: string): OpenSecret {
    if (this.opened?.id === secretId) return this.opened;
    this.closeSecret();
    this.opened = new OpenSecret(this, secretId);
    return this.opened;
  }

  @action closeSecret() {
    this.opened?.close();
    this.opened = null;
  }

  /** Answers the id. The secret is listed once the service has stored it. */
  createSecret(secret: NewSecret): Promise<Outcome<string>> {
    return outcomeOf(async () => {
      const name = secret.name.trim();
      if (!name) throw new Error(t`This needs a name.`);
      const bodyMode = secret.bodyMode ?? bodyModeOfNew(secret.type, secret.fields);
      const given = { ...secret, name, bodyMode };
      const { currentSpaceId } = this.runtime.space;
      const { id } = await this.api.create(given);
      const now = Date.now();
      const row = {
        id,
        type: given.type,
        body_mode: bodyMode,
        collection_id: given.collectionId ?? null,
        environment_id: given.environmentId ?? null,
        created_at: now,
        ...columnsOf(given),
        updated_at: now,
      };
      this.rows.show(new Map([[id, row]]), currentSpaceId);
      return id;
    });
  }

  updateSecret(secretId: string, changes: SecretChanges): Promise<Outcome> {
    return outcomeOf(async () => {
      const send = () => this.api.update(secretId, changes);
      await this.rows.during(new Map([[secretId, columnsOf(changes)]]), send);
    });
  }

  /** With nulls it lies outside every collection. */
  moveSecret(secretId: string, { collectionId, environmentId }: SecretScope): Promise<Outcome> {
    const columns = { collection_id: collectionId, environment_id: environmentId };
    const send = () => this.api.move(secretId, { collectionId, environmentId });
    return outcomeOf(() => this.rows.during(new Map([[secretId, columns]]), send));
  }

  deleteSecret(secretId: string): Promise<Outcome> {
    return outcomeOf(async () => {
      const { currentSpaceId } = this.runtime.space;
      await this.api.delete(secretId);
      this.rows.show(withoutRows([{ id: secretId }]), currentSpaceId);
    });
  }

  /** Hides the secrets of a collection or an environment while `send` deletes them. */
  withoutSecretsOf<Result>(group: { id: string }, send: () => Promise<Result>): Promise<Result> {
    const members = this.secrets.filter(
      ({ collectionId, environmentId }) => collectionId === group.id || environmentId === group.id,
    );
    return this.rows.during(withoutRows(members), send);
  }

  private recordOf(row: SqlRow): SecretRecord {
    const record = this.records.get(row) ?? new SecretRecord(row);
    this.records.set(row, record);
    return record;
  }
}

/** What every member sees of it; nothing of the payload. */
function columnsOf({
  name,
  fields,
  metadata,
}: Pick<NewSecret | SecretChanges, "name" | "fields" | "metadata">): SqlRow {
  return {
    ...(name !== undefined && { name }),
    ...(fields && { fields: JSON.stringify(fields) }),
    ...(metadata && { metadata: JSON.stringify(metadata) }),
  };
}

/** Makes the vault with the first view that shows it. */
export function vaultOf(runtime: AppRuntime): VaultStore {
  runtime.vault.store ??= new VaultStore(runtime);
  return runtime.vault.store;
}
