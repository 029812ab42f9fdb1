import { isRecord, parseRecord, textOf } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  parseSecretFields,
  type SecretBodyMode,
  type SecretField,
  type SecretKind,
  type SecretValues,
} from "../../../types/secret.ts";
import { normalizeSecretBodyMode, normalizeSecretKind, presetFieldsOf } from "./secret-kinds.ts";

/** Stands in the place of a hidden value, however long that is. */
export const MASKED_SECRET_VALUE = "•".repeat(20);

/** What every member sees of a secret. */
export class SecretRecord {
  readonly id: string;
  readonly name: string;
  /** As the service says it; `kind` is one that we know. */
  readonly type: string;
  readonly kind: SecretKind;
  readonly bodyMode: SecretBodyMode;
  /** Where it comes from. "database" marks the credential of a database. */
  readonly service: string | null;
  readonly collectionId: string | null;
  readonly environmentId: string | null;
  readonly createdAt: number;
  readonly updatedAt: number;
  private readonly row: SqlRow;
  private parsedFields: readonly SecretField[] | null | undefined;
  private parsedMetadata: SecretValues | null | undefined;

  constructor(row: SqlRow) {
    this.row = row;
    this.id = String(row.id);
    this.name = String(row.name ?? "");
    this.type = String(row.type ?? "");
    this.kind = normalizeSecretKind(row.type);
    this.bodyMode = normalizeSecretBodyMode(row.body_mode);
    this.service = textOf(row.service) || null;
    this.collectionId = textOf(row.collection_id) || null;
    this.environmentId = textOf(row.environment_id) || null;
    this.createdAt = Number(row.created_at);
    this.updatedAt = Number(row.updated_at);
  }

  /** Null when the row has none, or broken ones. Read on demand, since a vault may have thousands of secrets. */
  get fields(): readonly SecretField[] | null {
    if (this.parsedFields === undefined) {
      this.parsedFields = parseSecretFields(this.row.fields) ?? null;
    }
    return this.parsedFields;
  }

  /** The values of plain fields. */
  get metadata(): SecretValues | null {
    if (this.parsedMetadata === undefined) this.parsedMetadata = parseRecord(this.row.metadata);
    return this.parsedMetadata;
  }

  /** Only its connector changes it. */
  get isConnection(): boolean {
    return this.kind === "app_credential";
  }

  /** The fields to show. Some secrets have none of their own, and show those of their kind or of their payload. */
  shownFields(payload: SecretValues | null): readonly SecretField[] {
    if (this.fields?.length) return this.fields;
    if (this.kind === "custom") return fieldsIn(payload);
    return presetFieldsOf(this.kind).map(({ key, source, type }) => ({ key, source, type }));
  }
}

function fieldsIn(payload: SecretValues | null): SecretField[] {
  return Object.keys(payload ?? {}).map((key) => ({ key, source: "payload", type: "text" }));
}

/** The value of a field as text; empty when there is none. */
export function valueText(values: SecretValues | null, key: string): string {
  const value = values && Object.hasOwn(values, key) ? values[key] : null;
  if (value === null || value === undefined) return "";
  return isRecord(value) || Array.isArray(value) ? JSON.stringify(value) : String(value);
}

/** The body of a secret that is one text, or one record. */
export function bodyText(bodyMode: SecretBodyMode, payload: SecretValues | null): string {
  if (!payload) return "";
  return bodyMode === "json" ? JSON.stringify(payload, null, 2) : valueText(payload, "value");
}
