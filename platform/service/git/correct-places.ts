import { existsSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "#shared/device/flushed-files.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";

type Parts = Pick<ServiceParts, "codeHost" | "containers" | "database" | "rows" | "settings">;

/**
 * Rows say where each checkout lies, and at which address its repository; git notes the latter in the checkout too. Since
 * then the data folder may have moved, and the service have got another port.
 */
export function correctPlaces({ codeHost, containers, database, rows, settings }: Parts): void {
  const withNewAddresses = (text: string) => codeHost.readdress(text, settings.codeHostUrl);
  const correctCheckouts = (
    sql: string,
    write: (id: string, path: string, address: string | null) => void,
  ) => {
    for (const row of database.all(sql) as SqlRow[]) {
      const checkout_path = containers.checkoutPathOf(row);
      const folder = containers.checkoutOf({ ...row, checkout_path });
      if (folder) changeFile(join(folder, ".git/config"), withNewAddresses);
      const address = row.repo_url ? withNewAddresses(String(row.repo_url)) : null;
      const isRight = checkout_path === row.checkout_path && address === (row.repo_url || null);
      if (!isRight) write(String(row.id), checkout_path, address);
    }
  };

  database.transaction(() => {
    correctCheckouts(
      `SELECT id, space_id, checkout_computer_id, checkout_path, repo_url FROM drive_items
       WHERE checkout_path <> ''`,
      (id, checkout_path, repo_url) => rows.write("drive_items", id, { checkout_path, repo_url }),
    );
    correctCheckouts(
      `SELECT item_id AS id, space_id, computer_id AS checkout_computer_id, path AS checkout_path, repo_url
       FROM left_checkouts`,
      (id, path, address) => {
        const sql = "UPDATE left_checkouts SET path = ?, repo_url = ? WHERE item_id = ?";
        database.run(sql, [path, address, id]);
      },
    );
    // A password goes to the servers of these alone.
    const uses = database.all(
      "SELECT DISTINCT address FROM git_credential_uses WHERE address <> ''",
    );
    for (const before of uses.map(({ address }) => String(address))) {
      const address = withNewAddresses(before);
      const sql = "UPDATE git_credential_uses SET address = ? WHERE address = ?";
      if (address !== before) database.run(sql, [address, before]);
    }
  });
}

function changeFile(file: string, change: (text: string) => string) {
  if (!existsSync(file)) return;
  try {
    // It leaves all bytes as they are.
    const encoding = "latin1";
    const text = readFileSync(file, encoding);
    const changed = change(text);
    if (changed !== text) replaceFile(file, changed, { encoding, mode: statSync(file).mode });
  } catch (error) {
    console.error(`${file} could not be changed: ${(error as Error).message}`);
  }
}
