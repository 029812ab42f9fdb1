/*
 * Serves an account's picture and its deletion. Every route runs `signedIn` first, which notes in
 * the request whose token it carries. The handlers that touch data pass this on to askingUser,
 * which answers 401 once the account is gone.
 */
import { Hono } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readFilePart } from "../refusal.ts";
import { serveStoredFile, toStoredFile } from "../stored-file.ts";
import { askingUser, requireIdentity } from "./require-identity.ts";

/** What users do with their own account. */
export function accountRoutes({ database, spaces, tokens, users }: ServiceParts): Hono<ServiceEnv> {
  const signedIn = requireIdentity(tokens);
  return (
    new Hono<ServiceEnv>()
      .get("/avatar", signedIn, (c) => {
        const avatar = users.avatarOf(askingUser(c, users).id);
        if (!avatar) throw new Refusal(404, "This account has no picture.");
        // The address is the same for all users and pictures, so a stored copy could show an old
        // picture, or that of another account.
        c.header("Cache-Control", "no-store");
        return serveStoredFile(c, avatar);
      })
      .post("/avatar", signedIn, async (c) => {
        const file = await readFilePart(c);
        if (!file.type.startsWith("image/")) throw new Refusal(400, "This file is no picture.");
        const avatar = await toStoredFile(file);
        return c.json({ key: users.setAvatar(askingUser(c, users).id, avatar) });
      })
      // Nobody here wants to know.
      .post("/signup-source", signedIn, (c) => c.json({}))
      .delete("/", signedIn, (c) => {
        const { id } = askingUser(c, users);
        // One transaction for both, so that no failure in between leaves an account that is only
        // half removed.
        database.transaction(() => {
          spaces.leaveAll(id);
          users.delete(id);
        });
        return c.json({});
      })
  );
}
