import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import { foldLetters, keepFolded } from "../../../fold-letters.ts";
import type { SecretKind } from "../../../types/secret.ts";
import type { SecretEnvironment } from "./secret-collections-store.ts";
import { secretKindLabel } from "./secret-kinds.ts";
import type { SecretRecord } from "./secret-record.ts";
import type { VaultStore } from "./vault-store.ts";

/** In place of a collection's id: the secrets that lie in none. */
export const ungrouped = "__ungrouped__";

/** A line for each part that the search goes through. */
const searchTextOf = keepFolded(({ name, service, fields }: SecretRecord) =>
  [name, service, ...(fields?.map(({ key }) => key) ?? [])].join("\n"),
);

/** Which of the space's secrets are listed: a place, a kind, and what the user searches for. */
export class SecretFilter {
  @observable accessor kind: SecretKind | null = null;
  @observable accessor search = "";
  @observable private accessor chosenCollectionId: string | null = null;
  @observable private accessor chosenEnvironmentId: string | null = null;

  constructor(private readonly vault: VaultStore) {}

  /** Null for all. A collection that is gone filters nothing, and does again when it comes back. */
  @computed get collectionId(): string | null {
    const id = this.chosenCollectionId;
    const isGone = id !== ungrouped && this.vault.secretsReady && !this.collectionOf(id);
    return isGone ? null : id;
  }

  @computed get environmentId(): string | null {
    const id = this.chosenEnvironmentId;
    return this.environments.some((environment) => environment.id === id) ? id : null;
  }

  /** Null for all secrets, and for those without a collection. */
  get collection() {
    return this.collectionOf(this.collectionId);
  }

  @computed get environments(): readonly SecretEnvironment[] {
    return this.vault.collections.environmentsOf(this.collectionId);
  }

  get title(): string {
    if (this.collectionId === ungrouped) return t`General`;
    return this.collection?.name ?? t`All`;
  }

  @computed get filtered(): readonly SecretRecord[] {
    const { collectionId, environmentId, kind } = this;
    const { secrets } = this.vault;
    if (!collectionId && !environmentId && !kind) return secrets;
    const place = collectionId === ungrouped ? null : collectionId;
    return secrets.filter(
      (secret) =>
        (!kind || secret.type === kind) &&
        (!collectionId || secret.collectionId === place) &&
        (!environmentId || secret.environmentId === environmentId),
    );
  }

  @computed get found(): readonly SecretRecord[] {
    const wanted = foldLetters(this.search.trim());
    if (!wanted) return this.filtered;
    return this.filtered.filter((secret) => searchTextOf(secret).includes(wanted));
  }

  @action setCollection(id: string | null) {
    this.chosenCollectionId = id;
    this.chosenEnvironmentId = null;
  }

  @action setEnvironment(id: string | null) {
    this.chosenEnvironmentId = id;
  }

  @action setKind(kind: SecretKind | null) {
    this.kind = kind;
  }

  @action setSearch(text: string) {
    this.search = text;
  }

  /** Where the secret lies, as far as the filter leaves that open. */
  subtitleOf({ collectionId, environmentId }: SecretRecord): string {
    const namesEnvironment = this.environments.length > 0 && !this.environmentId;
    const parts = [
      !this.collectionId && this.names.get(collectionId ?? ""),
      (!this.collectionId || namesEnvironment) && this.names.get(environmentId ?? ""),
    ];
    return parts.filter(Boolean).join(" · ");
  }

  tooltipOf({ type, service }: SecretRecord): string {
    const label = secretKindLabel(type || "custom", service);
    return service && service !== "database" ? `${label} · ${service}` : label;
  }

  private collectionOf(id: string | null) {
    return this.vault.collections.all.find((collection) => collection.id === id) ?? null;
  }

  @computed private get names(): ReadonlyMap<string, string> {
    const { all, allEnvironments } = this.vault.collections;
    return new Map([...all, ...allEnvironments].map(({ id, name }) => [id, name]));
  }
}
