/*
 * Writes the store's undamaged extensions into one user's space as installed, each with its
 * preferences, or takes the space's extensions out again. Both ways look up the rows that the
 * space already has and write through `rows` in one transaction. The packages are read and hashed
 * before that, since the transaction's callback is synchronous and can't wait for a file.
 */
import { createHash } from "node:crypto";
import type { ServiceParts } from "../parts.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "webStore">;

interface Owner {
  userId: string;
  spaceId: string;
}

/** As if the user had installed all that the store has on another device, and let it into all sites. */
export async function addSampleExtensions(parts: Parts, owner: Owner): Promise<void> {
  const { clock, database, rows, webStore } = parts;
  const offered = (await webStore.list()).filter(({ isDamaged }) => !isDamaged);
  const digests = new Map<string, string>();
  for (const { id, file } of offered) {
    digests.set(
      id,
      createHash("sha256")
        .update(await file())
        .digest("hex"),
    );
  }
  const now = clock.now();
  const scope = { user_id: owner.userId, space_id: owner.spaceId };
  // From here on nothing is awaited, so no other code of this thread can add a row between this
  // look and the writes.
  const installed = new Map(
    installedBy(database, owner).map(({ id, extension_id }) => [extension_id, String(id)]),
  );
  database.transaction(() => {
    for (const { id: extension_id, ...extension } of offered) {
      const known = installed.get(extension_id);
      // A known extension keeps its row's id, so a second run updates it and leaves `created_at`
      // out.
      const id = known ?? crypto.randomUUID();
      rows.write("browser_extensions", id, {
        ...scope,
        extension_id,
        version: extension.version,
        name: extension.name,
        icon_data_url: extension.iconDataUrl,
        permissions: JSON.stringify(extension.permissions),
        host_permissions: JSON.stringify(extension.hostPermissions),
        enabled: 1,
        bundle_hash: digests.get(extension_id) ?? null,
        ...(!known && { created_at: now }),
        updated_at: now,
      });
      // Preferences are written only along with a new extension; those of a known one stay as the
      // user has set them.
      if (known) continue;
      rows.write("browser_extension_preferences", crypto.randomUUID(), {
        ...scope,
        browser_extension_id: id,
        pinned: 0,
        site_access_mode: "all-sites",
        created_at: now,
        updated_at: now,
      });
    }
  });
}

export function removeExtensions({ database, rows }: Parts, owner: Owner) {
  database.transaction(() => {
    for (const { id } of installedBy(database, owner))
      rows.write("browser_extensions", String(id), null);
    // Looked up by user and space and not by extension, so preferences whose extension is already
    // gone are removed too.
    const own = [owner.userId, owner.spaceId];
    const sql = "SELECT id FROM browser_extension_preferences WHERE user_id = ? AND space_id = ?";
    for (const { id } of database.all(sql, own)) {
      rows.write("browser_extension_preferences", String(id), null);
    }
  });
}

function installedBy(database: Parts["database"], { userId, spaceId }: Owner) {
  const sql = "SELECT id, extension_id FROM browser_extensions WHERE user_id = ? AND space_id = ?";
  return database.all(sql, [userId, spaceId]);
}
