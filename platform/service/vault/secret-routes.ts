/*
 * Serves the HTTP endpoints for the secrets of a space and for the collections and environments
 * that sort them. Requests first pass one shared middleware, which checks the member, the size and
 * the vault's key. A handler then has its body read against one of the schemas here and calls a
 * `Secrets` made for that request from the space in the path and the identity in the context.
 * Deleting goes through a differently built `Secrets`, since admins may delete more than they may
 * read or change.
 */
import { type Context, Hono } from "hono";
import { z } from "zod";
import {
  autofillFieldTypes,
  type SecretValues,
  secretBodyModes,
  secretFieldSources,
  secretKinds,
} from "#shared/types/secret.ts";
import { answerOnce } from "../answer-once.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember, requirePerson } from "../spaces/require-member.ts";
import { fillableSecrets } from "./fillable-secrets.ts";
import { deletableSecrets, Secrets } from "./secrets.ts";

/**
 * In bytes, 1,048,576, for the whole body: names, metadata and fields count as well as the
 * payload.
 */
const largestSecret = 2 ** 20;

/**
 * Trimmed before it is measured, so a name of blanks alone is refused.
 */
const name = z.string().trim().min(1);
/** Not a record of the library's, which leaves out what is called "__proto__". */
const values = z.custom<SecretValues>(
  (given) => typeof given === "object" && given !== null && !Array.isArray(given),
);
/**
 * Left out and null come to the same: `{ collectionId: "c1" }` is parsed with an `environmentId`
 * of null, so a move always states both.
 */
const groupId = z.string().nullable().default(null);

/**
 * Shared by creating and changing. A `metadata` of null counts as left out and keeps what is
 * stored; `{}` is what empties it.
 */
const content = z.object({
  payload: values.optional(),
  metadata: values.nullish().transform((metadata) => metadata ?? undefined),
  fields: z
    .array(
      z.object({
        key: z.string(),
        source: z.enum(secretFieldSources),
        type: z.enum(autofillFieldTypes),
      }),
    )
    .optional(),
  expiresAt: z.number().optional(),
});

const scope = z.object({ collectionId: groupId, environmentId: groupId });

/**
 * The default payload matters: `{}` is still encrypted and stored, so `reveal` finds a value.
 * Without one the vault would answer null, and `reveal` would blame the key.
 */
const newSecret = content.extend({
  ...scope.shape,
  name,
  type: z.enum(secretKinds).exclude(["app_credential"]),
  bodyMode: z.enum(secretBodyModes).default("fields"),
  payload: values.default({}),
});

const groupNames = z.object({ name, slug: z.string().optional() });

/** Says nothing of what the request holds. */
const badSecret = "A secret needs a name, and each of its fields a key, a source and a known type.";

/** How members store, read and sort the secrets of a space. */
export function secretRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  // This context type doesn't know the path's parameters, hence the fallback. The mount at the end
  // supplies `spaceId`.
  const secretsOf = (c: Context<ServiceEnv>) =>
    new Secrets(parts, c.req.param("spaceId") ?? "", c.get("identity"));
  const deletableOf = (c: Context<ServiceEnv>) =>
    deletableSecrets(parts, c.req.param("spaceId") ?? "", c.get("identity"));
  // Both creating routes share it. `create` draws a new id on each run, so running it twice would
  // store two secrets.
  const once = answerOnce(parts.clock);
  const routes = new Hono<ServiceEnv>();

  routes.use(requireMember(parts), requirePerson(parts), (c, next) => {
    if (Number(c.req.header("Content-Length") ?? 0) > largestSecret) {
      throw new Refusal(413, "A secret can't be larger than 1 MB.");
    }
    // Called for its refusal alone. It throws when values exist without a key file, and lets the
    // very first secret through, for which the key is still to be made.
    parts.vault.requireKey();
    return next();
  });

  routes.get("/fill", (c) => {
    c.header("Cache-Control", "no-store");
    return c.json({ secrets: fillableSecrets(parts, c.req.param("spaceId") ?? "") });
  });

  routes.get("/:secretId/reveal", (c) => {
    // The answer holds decrypted values, which no cache on the way may keep.
    c.header("Cache-Control", "no-store");
    return c.json({ payload: secretsOf(c).reveal(c.req.param("secretId")) });
  });

  routes.post("/", once, async (c) => {
    const id = secretsOf(c).create(await readBody(c, newSecret, badSecret));
    return c.json({ id });
  });

  routes.put("/:secretId", async (c) => {
    // Type and body mode are not in this schema, so they stay as they were at creation.
    const changes = await readBody(c, content.extend({ name: name.optional() }), badSecret);
    secretsOf(c).update(c.req.param("secretId"), changes);
    return c.json({});
  });

  routes.patch("/:secretId/scope", async (c) => {
    secretsOf(c).move(c.req.param("secretId"), await readBody(c, scope));
    return c.json({});
  });

  routes.delete("/:secretId", (c) => {
    deletableOf(c).delete(c.req.param("secretId"));
    return c.json({});
  });

  const collections = "/collections";
  const environments = "/collections/:collectionId/environments";

  // One handler for both paths: `collectionId` is undefined on the first and set on the second.
  routes.on("POST", [collections, environments], once, async (c) => {
    const names = await readBody(c, groupNames, "This needs a name.");
    const collectionId = c.req.param("collectionId");
    return c.json(secretsOf(c).groups.create(names, { collectionId }));
  });

  const groups = [`${collections}/:id`, `${environments}/:id`];
  // `/collections/c1` gives the id "c1" and no collection; `/collections/c1/environments/e1` gives
  // the id "e1" in the collection "c1".
  const placeOf = (c: Context<ServiceEnv>) => ({
    id: c.req.param("id") ?? "",
    collectionId: c.req.param("collectionId"),
  });

  routes.on("PATCH", groups, async (c) => {
    const names = await readBody(c, groupNames, "This needs a name.");
    secretsOf(c).groups.rename(placeOf(c), names);
    return c.json({});
  });

  routes.on("DELETE", groups, (c) => {
    deletableOf(c).groups.delete(placeOf(c));
    return c.json({});
  });

  return new Hono<ServiceEnv>().route("/:spaceId/secrets", routes);
}
