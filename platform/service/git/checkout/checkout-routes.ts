/*
 * Translates HTTP requests about one repository into calls on `checkouts`, and its results into
 * JSON or raw bytes. A request passes the `member` check, is reduced to an address of space, item
 * and caller, and has its body or query checked by a schema where it carries input. Status and
 * pull answers go through `fileAnswer`, which keeps internal fields of the files from clients.
 */
import { type Context, Hono } from "hono";
import { z } from "zod";
import { workFor } from "../../computers/current-caller.ts";
import { obstacleToAsker } from "../../computers/reach.ts";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { parseBody, readBody } from "../../refusal.ts";
import { requireMember } from "../../spaces/require-member.ts";
import type { ChangedFile, CheckoutStatus } from "./checkout-status.ts";

/**
 * Trimming comes before the length check, so a message of blanks is refused. Leaving out `files`
 * means all changes except submodules, while an empty list chooses none.
 */
const commitRequest = z.object({
  message: z.string().trim().min(1),
  files: z.array(z.string().min(1)).optional(),
  push: z.boolean().optional(),
});

/**
 * `newBranch` names a branch made from what is checked out now, before the switch to `branch`.
 */
const switchRequest = z.object({
  branch: z.string().min(1),
  newBranch: z.string().min(1).optional(),
});

const solveRequest = z.object({
  path: z.string().min(1),
  solution: z.enum(["ours", "theirs", "file"]),
  replacesEdits: z.boolean().optional(),
});

const versionQuery = z.object({ path: z.string().min(1), side: z.enum(["ours", "theirs"]) });

/** What members do with the repositories of their space. */
export function checkoutRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { checkouts, rows, settings } = parts;
  const member = requireMember(parts);
  const addressOf = (c: Context<ServiceEnv>) => {
    const { spaceId = "", itemId = "" } = c.req.param();
    return { spaceId, itemId, userId: c.get("identity") };
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/git/:itemId")
    .get("/status", member, async (c) => {
      const address = addressOf(c);
      if (c.req.query("fetch") !== "1") return c.json(answerOf(await checkouts.status(address)));
      // Wrapped in a function so that nothing is fetched before the checks below have run.
      const fetch = () => checkouts.fetch(address);
      // Clients ask by themselves, and the server of any other repository could lead git on to this one.
      const isApp = rows.read("drive_items", address.itemId)?.type === "app";
      if (!isApp) return c.json(answerOf(await fetch()));
      // That of an app answers git only for somebody who is known, and who only reads is not otherwise.
      const obstacle = await obstacleToAsker(settings.computers, c);
      return c.json(answerOf(await workFor(obstacle, fetch)));
    })
    .post("/pull", member, async (c) => {
      // Conflicts are an ordinary answer here, not an error; without them the key drops out of the
      // JSON.
      const { conflicts, ...result } = await checkouts.pull(addressOf(c));
      return c.json({ ...result, conflicts: conflicts?.map(fileAnswer) });
    })
    .post("/push", member, async (c) => {
      await checkouts.push(addressOf(c));
      return c.json({});
    })
    .post("/commit", member, async (c) => {
      await checkouts.commit(addressOf(c), await readBody(c, commitRequest));
      return c.json({});
    })
    .post("/commit-merge", member, async (c) => {
      await checkouts.commitMerge(addressOf(c));
      return c.json({});
    })
    .post("/abort-merge", member, async (c) => {
      return c.json({ stash: await checkouts.abortMerge(addressOf(c)) });
    })
    .post("/solve", member, async (c) => {
      // Without `replacesEdits`, the answer "edited" means that the file was left alone, and the
      // client may ask again with it set.
      const { path, solution, ...options } = await readBody(c, solveRequest);
      return c.json({ kind: await checkouts.solve(addressOf(c), path, solution, options) });
    })
    .get("/version", member, async (c) => {
      const { path, side } = parseBody(versionQuery, c.req.query());
      const content = await checkouts.version(addressOf(c), path, side);
      // Null means that this side deleted the file. An empty file is still a buffer, so it gets
      // 200 with no bytes.
      if (!content) return c.body(null, 204);
      return c.body(new Uint8Array(content), 200, { "Content-Type": "application/octet-stream" });
    })
    .post("/switch", member, async (c) => {
      const { branch, newBranch } = await readBody(c, switchRequest);
      await checkouts.switchTo(addressOf(c), branch, newBranch);
      return c.json({});
    });
}

/**
 * An unknown distance becomes 0 and 0, so clients can't tell it from a branch that is level with
 * its upstream.
 */
function answerOf({ distance, files, operation }: CheckoutStatus) {
  return {
    ahead: distance?.ahead ?? 0,
    behind: distance?.behind ?? 0,
    operation,
    files: files.map(fileAnswer),
  };
}

/**
 * Naming the fields takes them out of `file`; a new field of `ChangedFile` reaches clients unless
 * it is added here.
 */
function fileAnswer({ oldPath, isStaged, indexedId, versions, ...file }: ChangedFile) {
  return file;
}
