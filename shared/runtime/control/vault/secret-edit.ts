import { action, observable } from "mobx";
import { parseRecord } from "../../../json.ts";
import type { SecretValues } from "../../../types/secret.ts";
import type { EditedSecret } from "./open-secret.ts";
import type { Outcome } from "./outcome.ts";
import { SecretFieldsDraft } from "./secret-fields-draft.ts";
import { bodyText, type SecretRecord } from "./secret-record.ts";

/** What the user makes of a secret, until it is saved. */
export class SecretEdit {
  @observable accessor name: string;
  readonly fields: SecretFieldsDraft;
  /** Of a secret that is one text, or one record. */
  @observable accessor body: string;
  /** What the form shows before anything is typed. */
  readonly before: EditedSecret;

  constructor(
    /** As it was. Another member may delete it meanwhile, and what was typed stays. */
    readonly record: SecretRecord,
    payload: SecretValues,
  ) {
    const { kind, metadata, name } = record;
    const fields = record.shownFields(payload);
    this.name = name;
    this.fields = new SecretFieldsDraft(kind, { payload, metadata, fields });
    this.body = bodyText(record.bodyMode, payload);
    const shown = this.read();
    this.before = shown.ok ? shown.value : { payload: {}, metadata: null, fields: [] };
  }

  @action setName(name: string) {
    this.name = name;
  }

  @action setBody(text: string) {
    this.body = text;
  }

  read(): Outcome<EditedSecret> {
    const { body } = this;
    const { bodyMode } = this.record;
    if (bodyMode === "fields") return this.fields.read();
    // What is no record is kept as the text that it is.
    const payload = (bodyMode === "json" && parseRecord(body)) || { value: body };
    return { ok: true, value: { payload, metadata: null, fields: [] } };
  }
}
