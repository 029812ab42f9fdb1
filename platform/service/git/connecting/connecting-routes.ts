/*
 * Answers the requests by which members connect repositories, clone them again and manage the
 * credentials for them. Each route passes the member check first, and then looks up items and
 * credentials by the space in the path, so that an id from another space finds nothing. The work
 * itself is done by connectRepository, Clones, CodeHost and the functions for credentials; what
 * stands here is mostly checking input and shaping answers.
 */
import { Hono } from "hono";
import { z } from "zod";
import { obstacleToCaller } from "../../computers/current-caller.ts";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal, readBody } from "../../refusal.ts";
import { requireMember } from "../../spaces/require-member.ts";
import { deletableSecrets } from "../../vault/secrets.ts";
import { isUsableKey } from "../checkout/run-git.ts";
import { connectionRequest, connectRepository } from "./connect-repository.ts";
import { findCredential, saveCredential } from "./git-credentials.ts";

/**
 * Text of nothing but spaces is refused, since the trim comes before the length is checked.
 * Private keys are trimmed by this too.
 */
const text = z.string().trim().min(1);

const newToken = z.object({ name: text, token: text, username: z.string().trim().optional() });

const newKey = z.object({ name: text, privateKey: text });

const cloneRequest = z.object({ computerId: z.string() });

/** Any name will do beside a token, but there must be one. */
const tokenUsername = "git";

/** How repositories come into a space, and what opens them. */
export function connectingRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clones, codeHost, database, installations, rows, settings, users } = parts;
  const member = requireMember(parts);
  // An item of another space, a deleted one and one without a repository get the same answer, so
  // it does not tell whether the id exists elsewhere.
  const itemOf = (spaceId: string, itemId: string) => {
    const item = rows.read("drive_items", itemId);
    if (item?.space_id === spaceId && item.deleted_at === null && item.repo_url) return item;
    throw new Refusal(404, "There is no such repository in this space.");
  };
  /** What a clone brings of an app runs on the computer. */
  const itemToClone = (spaceId: string, itemId: string) => {
    const item = itemOf(spaceId, itemId);
    // Only items of apps ask about the caller; for other types, being a member is enough.
    const obstacle = item.type === "app" ? obstacleToCaller() : null;
    if (obstacle) throw new Refusal(403, obstacle);
    return item;
  };
  const routes = new Hono<ServiceEnv>().basePath("/:spaceId");

  routes.post("/git/connect", member, async (c) => {
    const caller = { spaceId: c.req.param("spaceId"), userId: c.get("identity") };
    const request = await readBody(c, connectionRequest);
    // The answer waits for the remote to be asked, but not for the clone, whose end is told by the
    // row of the item.
    return c.json({ id: await connectRepository(parts, caller, request) });
  });

  routes.get("/git/disconnected/:itemId", member, (c) => {
    const { spaceId, itemId } = c.req.param();
    const [left] = database.all(
      "SELECT name, left_by FROM left_checkouts WHERE space_id = ? AND item_id = ?",
      [spaceId, itemId],
    );
    const by = users.byId(String(left?.left_by))?.email;
    // A person who left and is no longer a user has no email to show, and counts like a missing
    // row.
    if (!left || !by) throw new Refusal(404, "Nobody has disconnected this.");
    return c.json({ name: left.name, by });
  });

  routes.post("/drive/retry-clone/:itemId", member, (c) => {
    const { spaceId, itemId } = c.req.param();
    // Called for its refusals alone, as retry itself checks neither the space nor the caller.
    itemToClone(spaceId, itemId);
    // Returns at once, and does nothing while a clone begun for this item is still running.
    clones.retry(itemId);
    return c.json({});
  });

  routes.post("/drive/:itemId/clone-to-computer", member, async (c) => {
    const { spaceId, itemId } = c.req.param();
    const { computerId } = await readBody(c, cloneRequest);
    // Unlike a retry, this waits for the whole clone and answers with its place. A failure refuses
    // this request and is not written to the item as sync_error. The row points to the new
    // computer only once the clone is in place.
    return c.json(await clones.clone(itemToClone(spaceId, itemId), computerId));
  });

  routes.post("/git/credentials/pat", member, async (c) => {
    const { name, token, username } = await readBody(c, newToken);
    // The operator is || because a username of spaces is trimmed to an empty one, which ?? would
    // keep.
    const payload = { username: username || tokenUsername, token };
    // No address is known yet. connectRepository hands one to settleCredential when the credential
    // is chosen for a repository.
    const use = { addedBy: c.get("identity") };
    const credential = { service: "git-pat", name, payload, use } as const;
    return c.json({ id: saveCredential(parts, c.req.param("spaceId"), credential) });
  });

  routes.post("/git/credentials/ssh-key", member, async (c) => {
    const { name, privateKey } = await readBody(c, newKey);
    // Tried before it is saved, so that a key with a passphrase fails here and not in a later
    // clone, where nobody could type it.
    if (!(await isUsableKey(privateKey))) {
      const advice = "Make one for Tovane: ssh-keygen -t ed25519 -N ''";
      throw new Refusal(400, `This is no private key without a passphrase. ${advice}`);
    }
    const payload = { private_key: privateKey };
    const use = { addedBy: c.get("identity") };
    const credential = { service: "ssh-key", name, payload, use } as const;
    return c.json({ id: saveCredential(parts, c.req.param("spaceId"), credential) });
  });

  routes.delete("/git/credentials/:credentialId", member, (c) => {
    const { spaceId, credentialId } = c.req.param();
    // An unknown id, or one from another space, deletes nothing and still gets the plain answer,
    // so a repeated request does no harm.
    if (findCredential(parts, spaceId, credentialId)) {
      deletableSecrets(parts, spaceId, c.get("identity")).delete(credentialId);
    }
    return c.json({});
  });

  routes.get("/git/github/install-url", member, (c) => {
    // The key is made for this user and this space, and becomes the last part of the address that
    // installPage serves.
    const key = installations.begin(c.get("identity"), c.req.param("spaceId"));
    return c.json({ url: `${settings.codeHostUrl}/install/${key}` });
  });

  routes.post("/git/github/sync-installations", member, (c) => {
    const ids = installations.found(c.get("identity"), c.req.param("spaceId"));
    const credentials = ids.flatMap((id) => {
      const row = rows.read("secrets", id);
      // An installation whose secret has been deleted since is left out.
      return row ? [{ id, name: row.name, metadata: JSON.parse(String(row.metadata)) }] : [];
    });
    return c.json({ credentials });
  });

  return routes.get("/git/github/repos", member, async (c) => {
    const row = findCredential(parts, c.req.param("spaceId"), c.req.query("credentialId") ?? "");
    // Only this kind of credential is read for an accountLogin; a token or a key is refused like a
    // missing one.
    if (row?.service !== "github-app") throw new Refusal(404, "This account is no longer there.");
    const { accountLogin } = JSON.parse(String(row.metadata));
    // An account that owns nothing here gives an empty list, not an error.
    const repositories = await codeHost.ofOwner(accountLogin);
    // The full name also serves as the id: "acme/website" gets a cloneUrl that ends in
    // "/acme/website.git".
    const repos = repositories.map(({ name, isPublic }) => ({
      id: name,
      fullName: name,
      private: !isPublic,
      cloneUrl: `${settings.codeHostUrl}/${name}.git`,
    }));
    return c.json({ repos });
  });
}
