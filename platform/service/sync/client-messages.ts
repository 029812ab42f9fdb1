/*
 * Turns the text of a socket message into a typed message: JSON comes first, then the shape that
 * its `type` selects, and null stands for a failure of either step.
 */
import { z } from "zod";
import type { ClientMessage } from "#shared/sync/protocol.ts";

const streamRequest = z.object({
  key: z.int(),
  name: z.string(),
  params: z.record(z.string(), z.union([z.string(), z.number(), z.null()])),
  priority: z.number(),
  position: z.string().nullable(),
});

const clientMessage = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("hello"),
    token: z.string(),
    databaseId: z.string(),
    completed: z.int(),
    streams: z.array(streamRequest),
  }),
  z.object({ type: z.literal("token"), token: z.string() }),
  z.object({ type: z.literal("subscribe"), stream: streamRequest }),
  z.object({ type: z.literal("unsubscribe"), key: z.int() }),
  z.object({ type: z.literal("completed"), clientId: z.int() }),
]) satisfies z.ZodType<ClientMessage>;

/** Null for what no engine says. */
export function parseClientMessage(text: string): ClientMessage | null {
  try {
    return clientMessage.parse(JSON.parse(text));
  } catch {
    // A null makes SyncConnection close the socket with a protocol error, while a thrown error
    // would be logged as a failed connection.
    return null;
  }
}
