import type { SecretValues } from "../../../types/secret.ts";
import type { EditedSecret } from "./open-secret.ts";
import type { SecretChanges } from "./secrets-api.ts";

interface Versions {
  /** As the form showed the secret when the edit began. */
  before: EditedSecret;
  edited: EditedSecret;
  /** As a form would show it now. */
  now: EditedSecret;
  /** All that it holds now, also what no form shows. */
  stored: { payload: SecretValues | null; metadata: SecretValues | null };
}

/**
 * Lays what the user has changed over the newest values, since the service replaces each part of a secret as a
 * whole. `overwritten` are the keys whose values others have changed as well.
 */
export function mergeEdit({ before, edited, now, stored }: Versions) {
  const changes: SecretChanges = {};
  const touched = new Set<string>();
  const overwritten = new Set<string>();
  for (const part of ["payload", "metadata"] as const) {
    const keys = new Set([...Object.keys(before[part] ?? {}), ...Object.keys(edited[part] ?? {})]);
    const values = new Map(Object.entries(stored[part] ?? {}));
    for (const key of keys) {
      const [old, own, newest] = [before, edited, now].map((one) => valueIn(one[part], key));
      if (isSame(own, old)) continue;
      touched.add(key);
      if (!isSame(newest, old) && !isSame(newest, own)) overwritten.add(key);
      if (own === undefined) values.delete(key);
      else values.set(key, own);
      changes[part] = Object.fromEntries(values);
    }
  }
  const fields = mergeFields({ before, edited, now }, touched);
  if (!isSame(fields, now.fields)) changes.fields = fields;
  return { changes, overwritten: [...overwritten] };
}

function mergeFields(
  { before, edited, now }: Omit<Versions, "stored">,
  touched: ReadonlySet<string>,
): EditedSecret["fields"] {
  const find = ({ fields }: EditedSecret, key: string) => fields.find((one) => one.key === key);
  const kept = edited.fields.flatMap((field) => {
    const isOwn = touched.has(field.key) || !isSame(field, find(before, field.key));
    return isOwn ? field : (find(now, field.key) ?? []);
  });
  const isNew = ({ key }: { key: string }) => !find(before, key) && !find(edited, key);
  return [...kept, ...now.fields.filter(isNew)];
}

function valueIn(values: SecretValues | null, key: string): unknown {
  return values && Object.hasOwn(values, key) ? values[key] : undefined;
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
