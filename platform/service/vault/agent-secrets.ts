import type { SqlRow } from "#shared/sync/engine.ts";
import { type AutofillFieldType, parseSecretFields } from "#shared/types/secret.ts";
import { Refusal } from "../refusal.ts";
import type { SecretParts } from "./remove-secrets.ts";
import { patternOfSecret } from "./secret-forms.ts";
import { Secrets } from "./secrets.ts";

/** What a model reads in place of a value. */
export const secretMark = "[secret]";

/** What people tell each other anyway, and agents write into files. */
const openTypes: readonly AutofillFieldType[] = ["username", "email", "url"];

/** Programs of this machine take any word as their key, such as their own name. */
const minKeyLength = 16;

/** Names a value: a secret often has only one. */
export interface NamedValue {
  name: string;
  field?: string;
}

/** For whom an agent works, and where. */
interface SecretUser {
  spaceId: string;
  userId: string;
}

/** The secrets that agents use by their names. No model learns a value, wherever that turns up later. */
export class AgentSecrets {
  /** By space. Also those that the vault has no more, or another value for. */
  private readonly patterns = new Map<string, Map<string, RegExp | null>>();

  /** Commands run as the user of the service, so they can find its key for the model. */
  private readonly modelKey: RegExp | null;

  constructor(
    private readonly parts: SecretParts,
    modelKey: string | null = null,
  ) {
    const isSecret = modelKey && modelKey.length >= minKeyLength;
    this.modelKey = isSecret ? patternOfSecret(modelKey) : null;
  }

  /** Only for where the user has allowed it. */
  use({ spaceId, userId }: SecretUser, { name, field }: NamedValue): string {
    const row = this.find(spaceId, name);
    const payload = new Secrets(this.parts, spaceId, userId).reveal(String(row.id));
    const texts = Object.entries(payload).filter(([, value]) => typeof value === "string");
    const fields = texts.map(([key]) => key);
    const [usedField = "", value] = (field ? texts.find(([key]) => key === field) : texts[0]) ?? [];
    if (typeof value !== "string" || !value || (!field && texts.length > 1)) {
      throw new Refusal(422, `Name a field of "${name}": ${fields.join(", ") || "it has none"}.`);
    }
    this.parts.database.run("INSERT OR IGNORE INTO agent_secrets VALUES (?, ?, ?)", [
      String(row.id),
      usedField,
      spaceId,
    ]);
    if (!this.isOpen(row.id, usedField)) this.note(spaceId, value);
    return value;
  }

  /** Takes the used values, and the key for the model, out of all texts in there. */
  blot<Value>(spaceId: string, value: Value): Value {
    const patterns = this.patternsIn(spaceId);
    return patterns.length > 0 ? (blotted(value, patterns) as Value) : value;
  }

  private find(spaceId: string, name: string): SqlRow {
    const found = this.parts.database.all(
      "SELECT id FROM secrets WHERE space_id = ? AND lower(name) = lower(?)",
      [spaceId, name],
    ) as SqlRow[];
    if (found.length === 1) return found[0] as SqlRow;
    const reason = found.length === 0 ? "There is no secret" : "Several secrets are called";
    throw new Refusal(422, `${reason} "${name}".`);
  }

  private isOpen(secretId: unknown, field: unknown): boolean {
    const row = this.parts.rows.read("secrets", String(secretId));
    const fields = parseSecretFields(row?.fields) ?? [];
    return fields.some(({ key, type }) => key === field && openTypes.includes(type));
  }

  private patternsIn(spaceId: string): RegExp[] {
    if (!this.patterns.has(spaceId)) {
      this.patterns.set(spaceId, new Map());
      const sql = "SELECT secret_id, field FROM agent_secrets WHERE space_id = ?";
      for (const { secret_id, field } of this.parts.database.all(sql, [spaceId])) {
        if (this.isOpen(secret_id, field)) continue;
        this.note(spaceId, this.parts.vault.read(String(secret_id))?.[String(field)]);
      }
    }
    const used = this.patterns.get(spaceId)?.values() ?? [];
    return [this.modelKey, ...used].flatMap((pattern) => pattern ?? []);
  }

  private note(spaceId: string, value: unknown) {
    this.patternsIn(spaceId);
    const known = this.patterns.get(spaceId);
    if (typeof value !== "string" || !value || known?.has(value)) return;
    known?.set(value, patternOfSecret(value));
  }
}

function blotted(value: unknown, patterns: RegExp[]): unknown {
  if (typeof value === "string") {
    return patterns.reduce((text, pattern) => text.replace(pattern, secretMark), value);
  }
  if (Array.isArray(value)) return value.map((item) => blotted(item, patterns));
  if (value === null || typeof value !== "object") return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, blotted(item, patterns)]),
  );
}
