/*
 * Connects a remote repository to a space as an item of its drive. The request is checked and the
 * remote asked first, so a refusal up to there leaves no item behind. Then one transaction writes
 * the credential and the item together. If the same computer still holds a checkout of that
 * address from before, the item takes it over; otherwise a clone begins in the background and
 * reports through the row of the item.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { driveSortKey } from "#shared/sync/drive-item-paths.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { wakeOrRefuse } from "../../computers/refusals.ts";
import { namesInPath } from "../../files/disk-paths.ts";
import { refuseLongName } from "../../long-names.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { freePlace } from "./clones.ts";
import { chosenCredential, saveCredential, settleCredential } from "./git-credentials.ts";
import { type Login, parseRemoteAddress } from "./remote-address.ts";

export const connectionRequest = z.object({
  repoUrl: z.string(),
  /** The name that the item shall have. */
  path: z.string(),
  authMode: z.enum(["credential", "public"]),
  credentialId: z.string().nullish(),
  checkoutComputerId: z.string(),
});

/**
 * The parts that adding an item needs, so that a caller can do it without holding all of
 * ServiceParts.
 */
type ItemParts = Pick<ServiceParts, "clock" | "containers" | "database" | "driveItems" | "rows">;

type ConnectionRequest = z.infer<typeof connectionRequest>;

/** Adds a repository to the drive. The answer is the id of its item, whose clone goes on from then on. */
export async function connectRepository(
  parts: ServiceParts,
  { spaceId, userId }: { spaceId: string; userId: string },
  { repoUrl, path, authMode, credentialId, checkoutComputerId }: ConnectionRequest,
): Promise<string> {
  const { checkouts, clones, database, rows, users } = parts;
  // The item goes to the top of the drive, so its path must be exactly one name.
  if (namesInPath(path)?.length !== 1) throw new Refusal(400, `"${path}" is no name for a folder.`);
  refuseLongName(path);
  const { url, login } = parseRemoteAddress(repoUrl);
  await wakeOrRefuse(parts, spaceId, checkoutComputerId);
  // With "public", a credentialId that is sent along is ignored.
  const chosenId = authMode === "credential" && credentialId ? credentialId : null;
  if (chosenId && !users.byId(userId)) {
    throw new Refusal(403, "Credentials are chosen by people, not by computers.");
  }
  const chosen = chosenId ? chosenCredential(parts, { spaceId, userId }, chosenId, url) : undefined;
  // A chosen credential wins over a login inside the address. That login is not saved yet, so it
  // is passed on directly. Asking now makes a wrong password fail this request instead of showing
  // up later as an error on the item.
  await clones.askRemote(url, chosen ?? (login ? { ...login, address: url } : undefined));

  // No await stands between here and the end of the transaction, so no other request to this
  // process can take the same checkout in the meantime.
  const left = leftCheckout(parts, { spaceId, computerId: checkoutComputerId, url });
  const itemId = left?.itemId ?? randomUUID();
  database.transaction(() => {
    if (chosenId) settleCredential(database, chosenId, url);
    const use = { address: url, addedBy: userId };
    // A login from the address is saved only when no credential was chosen; otherwise it is
    // dropped.
    const ownId = login && !chosenId ? saveLogin(parts, spaceId, login, use) : null;
    addRepositoryItem(parts, checkoutComputerId, {
      id: itemId,
      space_id: spaceId,
      name: path,
      type: "mount",
      created_by: userId,
      repo_url: url,
      credential_id: chosenId ?? ownId,
    });
    if (!left) return;
    // The item has just been given a new free place. Its files already have one, so the old path
    // replaces it.
    rows.write("drive_items", itemId, { checkout_path: left.path });
    database.run("DELETE FROM left_checkouts WHERE item_id = ?", [itemId]);
  });
  // Both need the row of the item, so they come after the transaction. Neither is awaited: begin
  // writes a failure into the row, and a failed status does not undo the connection.
  if (left) void checkouts.status({ spaceId, itemId, userId }).catch(() => {});
  else void clones.begin(itemId);
  return itemId;
}

/**
 * The folder in which members have worked before they disconnected the repository. It gets its old item, by whose id
 * devices also know the texts that were not saved.
 */
function leftCheckout(
  { containers, database, rows }: ServiceParts,
  { spaceId, computerId, url }: { spaceId: string; computerId: string; url: string },
): { itemId: string; path: string } | null {
  const found = database.all(
    `SELECT item_id, path FROM left_checkouts
     WHERE space_id = ? AND computer_id = ? AND repo_url = ? ORDER BY left_at DESC`,
    [spaceId, computerId, url],
  );
  // The newest comes first, and the first one that can still be used wins.
  for (const { item_id, path } of found) {
    // The item's own row may be gone, so checkoutOf gets its columns from what was noted on
    // leaving.
    const item = { checkout_computer_id: computerId, checkout_path: path, space_id: spaceId };
    const folder = containers.checkoutOf(item as SqlRow);
    // An id that still has a row cannot be given to a new item.
    const isFree = rows.read("drive_items", String(item_id)) === null;
    // The folder may have been deleted or emptied since; then the next older one is tried.
    if (folder && isFree && existsSync(join(folder, ".git"))) {
      return { itemId: String(item_id), path: String(path) };
    }
  }
  return null;
}

/** Puts an item into the drive whose repository is still to be cloned onto the computer. */
export function addRepositoryItem(
  { clock, containers, database, driveItems, rows }: ItemParts,
  computerId: string,
  item: SqlRow & { id: string; space_id: string; name: string; type: string },
): void {
  const { id, name, space_id, type } = item;
  const now = clock.now();
  // The item and its place are written together. connectRepository already calls this within a
  // transaction of its own.
  database.transaction(() => {
    driveItems.write(null, {
      ...item,
      path: name,
      parent_path: "",
      sort_key: driveSortKey(type, name),
      computer_id: computerId,
      checkout_computer_id: computerId,
      created_at: now,
      updated_at: now,
    });
    // It may have got another name.
    const given = rows.read("drive_items", id)?.name ?? name;
    const disk = containers.computerFolder(computerId, space_id);
    // The folder can differ from the name: freePlace turns ".config" into "config" and
    // "node_modules" into "repository". The path must be set before the clone ends, because
    // Clones.start goes on only with items that have one.
    const checkout_path = freePlace(database, { itemId: id, disk, name: given });
    rows.write("drive_items", id, { checkout_path });
  });
}

/** A password that came in an address stays with the space, as one that was typed into the form. */
function saveLogin(
  parts: ServiceParts,
  spaceId: string,
  login: Login,
  use: { address: string; addedBy: string },
): string {
  const { host } = new URL(use.address);
  // An address can carry a token in the place of the username. So the username is shown only when
  // there is a token beside it, and otherwise the host stands alone.
  const name = login.token && login.username ? `${login.username} at ${host}` : host;
  return saveCredential(parts, spaceId, { service: "git-pat", name, payload: { ...login }, use });
}
