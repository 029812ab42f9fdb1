import { Hono } from "hono";
import { z } from "zod";
import { proofFor } from "#shared/device/server-proof.ts";
import { emailAddress } from "../auth/users.ts";
import { notifyDevices } from "../computers/notify-devices.ts";
import { ownerOnly } from "../computers/reach.ts";
import type { ServiceEnv } from "../env.ts";
import { refuseForeigners } from "../origins.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { catalogRoute } from "./catalog-route.ts";
import { computerReportRoutes } from "./computer-routes.ts";
import { connectionStateRoute } from "./connection-routes.ts";
import { inboxPage } from "./inbox-page.ts";
import { realtimeRoutes } from "./realtime-routes.ts";

const newSpace = z.object({ email: emailAddress, name: z.string().trim().min(1) });

const membership = z.object({ email: emailAddress, spaceId: z.string() });

const supportAnswer = z.object({
  conversationId: z.coerce.number().int(),
  text: z.string().trim().min(1),
});

const notificationRequest = z.object({
  email: emailAddress,
  title: z.string(),
  body: z.string(),
  threadId: z.string(),
});

const faultRequest = z.object({
  method: z.string(),
  path: z.string(),
  status: z.int().min(200).max(599).optional(),
  delayMs: z.number().min(0).optional(),
  lose: z.boolean().optional(),
  times: z.int().min(0).optional(),
});

/** What only a service on one's own machine offers: its inbox, spaces, folders and failures on demand. */
export function devRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { codes, containers, dataFolder, faults, rows, spaces, transcripts, users } = parts;
  const { supportConversations } = parts;
  const routes = new Hono<ServiceEnv>();
  routes.use(refuseForeigners);

  // The rest of `proofPath`. Desktop programs of all users ask for it.
  routes.get("/proof/:challenge", (c) => {
    const socket = c.env?.incoming.socket;
    const proof = socket && proofFor(dataFolder, socket, c.req.param("challenge"));
    return c.text(proof || "");
  });

  routes.use(ownerOnly);
  routes.route("/", realtimeRoutes(parts));
  routes.route("/", computerReportRoutes(parts));
  routes.route("/", connectionStateRoute(parts));
  routes.route("/", catalogRoute(parts.appCatalog));

  routes.get("/inbox", (c) => {
    const wantsJson = c.req.header("Accept")?.includes("application/json");
    return wantsJson ? c.json(codes.inbox) : c.html(inboxPage(codes.inbox));
  });

  routes.post("/spaces", async (c) => {
    const body = await readBody(c, z.union([membership, newSpace]));
    const userId = users.ofAddress(body.email).id;
    if ("name" in body) return c.json({ ...spaces.create(userId, body.name), userId });
    if (!spaces.exists(body.spaceId)) throw new Refusal(404, "There is no such space.");
    spaces.join(body.spaceId, userId, "member");
    return c.json({ id: body.spaceId, userId });
  });

  routes.delete("/spaces", async (c) => {
    const { email, spaceId } = await readBody(c, membership);
    spaces.leave(spaceId, users.ofAddress(email).id);
    return c.json({ ok: true });
  });

  routes.get("/drive", (c) => {
    const listed = containers.all().map(({ id, spaceId, name, folder }) => {
      return { spaceId, space: rows.read("spaces", spaceId)?.name, containerId: id, name, folder };
    });
    return c.json(listed);
  });

  routes.post("/transcript", async (c) => {
    transcripts.setNext((await readBody(c, z.object({ text: z.string() }))).text);
    return c.json({ ok: true });
  });

  routes.post("/support", async (c) => {
    const { conversationId, text } = await readBody(c, supportAnswer);
    supportConversations.answer(conversationId, text);
    return c.json({ ok: true });
  });

  routes.post("/notify", async (c) => {
    const { email, ...notification } = await readBody(c, notificationRequest);
    notifyDevices(parts, { userId: users.ofAddress(email).id, ...notification });
    return c.json({ ok: true });
  });

  routes.post("/faults", async (c) => {
    faults.set(await readBody(c, faultRequest));
    return c.json({ ok: true });
  });

  return routes;
}
