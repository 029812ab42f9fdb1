import { t } from "@lingui/core/macro";
import { action, observable } from "mobx";
import {
  type AutofillFieldType,
  type SecretField,
  type SecretFieldSource,
  type SecretKind,
  type SecretValues,
  secretKinds,
} from "../../../types/secret.ts";
import {
  newSecretField,
  type SecretFieldInput,
  type TemplateField,
  uniqueFieldKey,
} from "./field-types.ts";
import type { EditedSecret } from "./open-secret.ts";
import type { Outcome } from "./outcome.ts";
import { presetFieldsOf } from "./secret-kinds.ts";
import { valueText } from "./secret-record.ts";

/** What a secret holds before it is edited. */
export interface StoredFields {
  payload?: SecretValues | null;
  metadata?: SecretValues | null;
  fields?: readonly SecretField[];
}

/** One field of the form, with what was typed into it. */
export class FieldDraft implements SecretField {
  readonly type: AutofillFieldType;
  @observable accessor key: string;
  @observable accessor source: SecretFieldSource;
  /** Null for a field of the kind that nobody has filled yet: the secret goes without it. */
  @observable accessor value: string | null;

  constructor(
    { type, key, source, value }: SecretField & { value: string | null },
    readonly id = 0,
  ) {
    this.type = type;
    this.key = key;
    this.source = source;
    this.value = value;
  }

  @action setKey(key: string) {
    this.key = key;
  }

  @action setSource(source: SecretFieldSource) {
    this.source = source;
  }

  @action setValue(value: string) {
    this.value = value;
  }
}

/** The fields of one secret while the user writes them. Whoever shows the form keeps it, and reads the result. */
export class SecretFieldsDraft {
  /** Another kind shows other fields; what was typed into those before stays. */
  @observable accessor kind: SecretKind;
  /** The fields with which any kind begins, by their keys. */
  private readonly presets: ReadonlyMap<string, FieldDraft>;
  /** The fields of a custom secret, which has no others. */
  private readonly customFields = observable.array<FieldDraft>([], { deep: false });
  /** What the user has added to the fields of another kind. */
  private readonly extraFields = observable.array<FieldDraft>([], { deep: false });
  private lastId = 0;

  constructor(kind: SecretKind, stored: StoredFields = {}) {
    const { payload = null, metadata = null, fields = [] } = stored;
    const valuesOf = ({ source }: SecretField) => (source === "metadata" ? metadata : payload);

    const presetOf = ({ type, key, source }: TemplateField) => {
      const field = { type, key, source, ...fields.find((other) => other.key === key) };
      const values = valuesOf(field);
      const value = values && Object.hasOwn(values, key) ? valueText(values, key) : null;
      return [key, new FieldDraft({ ...field, value })] as const;
    };
    this.presets = new Map(secretKinds.flatMap(presetFieldsOf).map(presetOf));

    this.kind = kind;
    const presetKeys = new Set(presetFieldsOf(kind).map(({ key }) => key));
    for (const field of fields) {
      if (!field.key.trim() || presetKeys.has(field.key)) continue;
      this.append({ ...field, value: valueText(valuesOf(field), field.key) });
    }
    const isStored = payload !== null || metadata !== null;
    if (isStored && kind === "custom" && fields.length === 0) this.addField("text");
  }

  /** The fields with which the kind begins. */
  get presetFields(): { template: TemplateField; field: FieldDraft }[] {
    return presetFieldsOf(this.kind).flatMap((template) => {
      const field = this.presets.get(template.key);
      return field ? [{ template, field }] : [];
    });
  }

  get addedFields() {
    return this.kind === "custom" ? this.customFields : this.extraFields;
  }

  /** Also in fields that the kind does not show now. */
  get hasText(): boolean {
    const fields = [...this.presets.values(), ...this.customFields, ...this.extraFields];
    return fields.some(({ value }) => value?.trim());
  }

  @action setKind(kind: SecretKind) {
    this.kind = kind;
  }

  @action addField(type: AutofillFieldType): FieldDraft {
    return this.append(newSecretField(type, this.keys));
  }

  @action removeField(field: FieldDraft) {
    this.addedFields.remove(field);
  }

  /** What to store; an error when two fields would be stored under one key. */
  read(): Outcome<EditedSecret> {
    const fields: SecretFieldInput[] = [];
    const { keys } = this;
    for (const { type, key, source, value } of this.fields) {
      if (value === null || !(key.trim() || value.trim())) continue;
      // What was typed beside an empty name is kept under the name that such a field gets first.
      const name = key.trim() || uniqueFieldKey(type, keys);
      keys.push(name);
      if (fields.some((other) => other.key === name)) {
        return { ok: false, error: t`Two fields have the name "${name}". Rename one of them.` };
      }
      fields.push({ type, key: name, source, value });
    }
    const valuesIn = (source: SecretFieldSource) =>
      Object.fromEntries(
        fields.filter((field) => field.source === source).map(({ key, value }) => [key, value]),
      );
    const metadata = valuesIn("metadata");
    return {
      ok: true,
      value: {
        payload: valuesIn("payload"),
        metadata: Object.keys(metadata).length > 0 ? metadata : null,
        fields: fields.map(({ key, source, type }) => ({ key, source, type })),
      },
    };
  }

  private get fields(): FieldDraft[] {
    return [...this.presetFields.map(({ field }) => field), ...this.addedFields];
  }

  private get keys(): string[] {
    return this.fields.map(({ key }) => key);
  }

  private append(field: SecretFieldInput): FieldDraft {
    const draft = new FieldDraft(field, ++this.lastId);
    this.addedFields.push(draft);
    return draft;
  }
}
