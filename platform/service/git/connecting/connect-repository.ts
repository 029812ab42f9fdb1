import { randomUUID } from "node:crypto";
import { z } from "zod";
import { driveSortKey } from "#shared/sync/drive-item-paths.ts";
import { refuseOutOfReach } from "../../computers/refusals.ts";
import { namesInPath } from "../../files/disk-paths.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { type Clones, freePlace } from "./clones.ts";
import { credentialFor, saveCredential } from "./git-credentials.ts";
import { type Login, parseRemoteAddress } from "./remote-address.ts";

export const connectionRequest = z.object({
  repoUrl: z.string(),
  /** The name that the item shall have. */
  path: z.string(),
  authMode: z.enum(["credential", "public"]),
  credentialId: z.string().nullish(),
  checkoutComputerId: z.string(),
});

type ConnectionRequest = z.infer<typeof connectionRequest>;

/** Adds a repository to the drive. The answer is the id of its item, whose clone goes on from then on. */
export async function connectRepository(
  parts: ServiceParts,
  clones: Clones,
  { spaceId, userId }: { spaceId: string; userId: string },
  { repoUrl, path, authMode, credentialId, checkoutComputerId }: ConnectionRequest,
): Promise<string> {
  const { clock, containers, database, driveItems, rows } = parts;
  if (namesInPath(path)?.length !== 1) throw new Refusal(400, `"${path}" is no name for a folder.`);
  const { url, login } = parseRemoteAddress(repoUrl);
  refuseOutOfReach(parts, spaceId, checkoutComputerId);
  const chosenId = authMode === "credential" && credentialId ? credentialId : null;
  const chosen = chosenId ? credentialFor(parts, spaceId, chosenId, url) : undefined;
  if (chosenId && !chosen) throw new Refusal(404, "This credential is no longer there.");
  await clones.askRemote(url, chosen ?? (login ? { ...login, address: url } : undefined));

  const itemId = randomUUID();
  const now = clock.now();
  database.transaction(() => {
    const ownId = login && !chosenId ? saveLogin(parts, spaceId, url, login) : null;
    driveItems.write(null, {
      id: itemId,
      space_id: spaceId,
      name: path,
      type: "mount",
      path,
      parent_path: "",
      sort_key: driveSortKey("mount", path),
      created_by: userId,
      repo_url: url,
      credential_id: chosenId ?? ownId,
      computer_id: checkoutComputerId,
      checkout_computer_id: checkoutComputerId,
      created_at: now,
      updated_at: now,
    });
    // It may have got another name.
    const name = String(rows.read("drive_items", itemId)?.name);
    const disk = containers.computerFolder(checkoutComputerId, spaceId);
    rows.write("drive_items", itemId, { checkout_path: freePlace(disk, name) });
  });
  void clones.begin(itemId);
  return itemId;
}

/** A password that came in an address stays with the space, as one that was typed into the form. */
function saveLogin(parts: ServiceParts, spaceId: string, url: string, login: Login): string {
  const { host } = new URL(url);
  const name = login.token && login.username ? `${login.username} at ${host}` : host;
  return saveCredential(parts, spaceId, { service: "git-pat", name, payload: { ...login } });
}
