/*
 * Lets signed-in users post messages, follow the replies, resume them and stop them. Each handler
 * checks its input and passes it with the caller's identity to `conversations`, which does the
 * actual work. What comes back is sent on as a stream of events, except for a stop and for posts
 * that ask for JSON, which get a short answer.
 */
import { type Context, Hono } from "hono";
import { requireIdentity } from "../../auth/require-identity.ts";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { readBody } from "../../refusal.ts";
import type { Chat } from "../chat.ts";
import type { Cursor } from "../stream/event-log.ts";
import { eventResponse } from "../stream/event-response.ts";
import { resumeRequest, stopRequest, streamRequest } from "./requests.ts";

/** The routes that start, follow and end turns. */
export function chatRoutes({ models, spaces, tokens }: ServiceParts, chat: Chat): Hono<ServiceEnv> {
  const { conversations, timers } = chat;
  const signedIn = requireIdentity(tokens);
  return new Hono<ServiceEnv>()
    .use(async (_, next) => {
      // Holds back each request until this promise is settled. Without models there is nothing to
      // wait for.
      await models?.areAsked;
      await next();
    })
    .post("/stream", signedIn, async (c) => {
      const post = await readBody(c, streamRequest);
      const isPatient = c.req.header("Accept")?.includes("application/json");
      // The message is posted either way. With 202 the client learns only that it was taken, and
      // has to follow the reply by other means.
      const answer = conversations.post(c.get("identity"), post, { isPatient });
      return isPatient ? c.json({ ok: true }, 202) : eventResponse(c, answer, timers, spaces);
    })
    .get("/watch/:threadId", signedIn, (c) => {
      const reading = conversations.watch(c.get("identity"), c.req.param("threadId"), cursorOf(c));
      return eventResponse(c, reading, timers, spaces);
    })
    .post("/resume", signedIn, async (c) => {
      const body = await readBody(c, resumeRequest);
      return eventResponse(c, conversations.resume(c.get("identity"), body), timers, spaces);
    })
    .post("/stop", signedIn, async (c) => {
      conversations.stop(c.get("identity"), (await readBody(c, stopRequest)).threadId);
      return c.json({ ok: true });
    });
}

/** Epoch and sequence say it all; the message, order and piece that clients send too are not needed. */
function cursorOf(c: Context): Cursor | null {
  const { afterEpoch, afterSequence = "" } = c.req.query();
  // Anything but digits counts as -1, which is below each sequence that can be given. So "12"
  // becomes 12, while "1x" or a missing value means the epoch from its beginning.
  const sequence = /^\d+$/.test(afterSequence) ? Number(afterSequence) : -1;
  return afterEpoch ? { epochId: afterEpoch, sequence } : null;
}
