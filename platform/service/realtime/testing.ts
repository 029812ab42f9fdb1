import { on, once } from "node:events";
import WebSocket from "ws";
import type { MuxHandshake } from "#shared/types/realtime.ts";

/** A page on the socket with named channels, which answers tool calls as its test says. */
export async function openTestPage(
  url: string,
  { token, spaceId, computerId, ch = "_auth" }: MuxHandshake & { ch?: string },
  options?: WebSocket.ClientOptions,
) {
  const socket = new WebSocket(`${url.replace("http", "ws")}/ws/mux`, options);
  const frames = on(socket, "message");
  const next = async () => JSON.parse((await frames.next()).value[0]);
  const send = (frame: object) => socket.send(JSON.stringify(frame));
  await once(socket, "open");
  send({ ch, token, spaceId, computerId });
  const { ok } = await next();
  const answer = (toolCallId: string, content: string, isError = false) =>
    send({ ch: "tool", type: "response", toolCallId, response: { content, isError } });
  /** The service has read all that was sent before a ping when it answers that. */
  const wasHeard = () => {
    socket.ping();
    return once(socket, "pong");
  };
  return { socket, ok, next, answer, send, wasHeard };
}
