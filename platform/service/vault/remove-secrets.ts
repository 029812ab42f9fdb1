import type { Row } from "#shared/sync/schema.ts";
import { ConnectedAccounts } from "../connections/connected-accounts.ts";
import { isAccount } from "../connections/is-account.ts";
import type { ServiceParts } from "../parts.ts";

export type SecretParts = Pick<ServiceParts, "clock" | "database" | "rows" | "vault">;

/** Nobody but its connector changes a connection or learns its credentials. */
export function isConnection({ type }: Row<"secrets">): boolean {
  return type === "app_credential";
}

/** Each with its value, and a connection with its account, which could do nothing without. */
export function removeSecrets(parts: SecretParts, secrets: readonly Row<"secrets">[]): void {
  const { database, rows, vault } = parts;
  database.transaction(() => {
    for (const secret of secrets) {
      if (isConnection(secret)) disconnect(parts, secret);
      vault.remove(secret.id);
      rows.write("secrets", secret.id, null);
    }
  });
}

function disconnect(parts: SecretParts, { id, space_id }: Row<"secrets">) {
  const sql = "SELECT * FROM drive_items WHERE space_id = ? AND credential_id = ?";
  const items = parts.database.all(sql, [space_id, id]) as Row<"drive_items">[];
  const accounts = new ConnectedAccounts(parts);
  for (const item of items.filter(isAccount)) {
    accounts.disconnect(String(space_id), item.id);
  }
}
