import type { ImportedLogin } from "#shared/types/browser-import.ts";
import type { SecretField, SecretValues } from "#shared/types/secret.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { linkHostname, webAddress } from "#shared/url/web-address.ts";
import { Secrets } from "../vault/secrets.ts";
import type { ImportParts, ImportPlace, ImportPlan } from "./import-plan.ts";

const fields: SecretField[] = [
  { key: "url", source: "payload", type: "url" },
  { key: "username", source: "payload", type: "username" },
  { key: "password", source: "payload", type: "password" },
];

/** Only the same password makes it the same login: neither browser knows which one holds. */
export function planLogins(
  parts: ImportParts,
  { spaceId }: ImportPlace,
  logins: ImportedLogin[],
): ImportPlan {
  const { database, vault } = parts;
  const stored = database.all("SELECT id FROM secrets WHERE space_id = ? AND type = 'login'", [
    spaceId,
  ]);
  const known = new Set(stored.map(({ id }) => keyOf(vault.read(String(id)) ?? {})));
  const added = logins.filter((login) => {
    const key = keyOf({ ...login });
    const isNew = !known.has(key);
    known.add(key);
    return isNew;
  });
  const secrets = new Secrets(parts, spaceId);
  return {
    counts: { passwords: { imported: added.length, skipped: logins.length - added.length } },
    store() {
      for (const { url, username, password } of added) {
        const { origin } = new URL(url);
        secrets.create({
          type: "login",
          bodyMode: "fields",
          name: linkHostname(url).slice(0, maxNameLength),
          payload: { url: origin, username, password },
          fields,
          collectionId: null,
          environmentId: null,
        });
      }
    },
  };
}

function keyOf({ url, username, password }: SecretValues): string {
  const address = webAddress(String(url));
  return JSON.stringify([address && new URL(address).origin, username, password]);
}
