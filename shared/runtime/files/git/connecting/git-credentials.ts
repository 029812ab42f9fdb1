import { action, computed, observable, observableRef } from "mobx";
import { isRecord, parseRecord, textOf } from "../../../../json.ts";
import type { GitCredential, RepoAuthMode } from "../../../../types/connect-repo.ts";

/** What a row or an answer of the service says of one. Its secret part never leaves the service. */
export interface CredentialRecord {
  id?: unknown;
  name?: unknown;
  fields?: unknown;
  metadata?: unknown;
}

const services: Record<RepoAuthMode, string | null> = {
  github: "github-app",
  public: null,
  pat: "git-pat",
  "ssh-key": "ssh-key",
  "local-path": null,
};

/** The credentials of a space for repositories, also those whose rows have yet to come. */
export class GitCredentials {
  @observableRef private accessor stored: readonly GitCredential[] = [];
  private readonly awaited = observable.map<string, GitCredential>(undefined, { deep: false });

  @computed private get all(): readonly GitCredential[] {
    return [...this.stored, ...this.awaited.values()];
  }

  /** None in a mode that needs no credential. */
  of(mode: RepoAuthMode): readonly GitCredential[] {
    return this.all.filter(({ service }) => service === services[mode]);
  }

  has(id: string): boolean {
    return this.all.some((one) => one.id === id);
  }

  @action readRows(rows: readonly (CredentialRecord & { service?: unknown })[]) {
    this.stored = rows.map((row) => credentialOf(row, String(row.service)));
    for (const { id } of this.stored) this.awaited.delete(id);
  }

  @action add(mode: RepoAuthMode, record: CredentialRecord) {
    const credential = credentialOf(record, services[mode] ?? "");
    if (!this.has(credential.id)) this.awaited.set(credential.id, credential);
  }
}

function credentialOf(record: CredentialRecord, service: string): GitCredential {
  const name = textOf(record.name) ?? "";
  const details = recordIn(record.metadata) ?? recordIn(record.fields);
  const login = textOf(details?.accountLogin) || name.replace(/^GitHub:\s*/, "") || name;
  return { id: String(record.id), name, service, login };
}

function recordIn(value: unknown): Record<string, unknown> | null {
  return isRecord(value) ? value : parseRecord(value);
}
