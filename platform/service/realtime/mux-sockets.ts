import type { WebSocket } from "ws";
import { z } from "zod";
import { AUTH_CHANNEL, MUX_PATH, REQUEST_CHANNEL, TOOL_CHANNEL } from "#shared/types/realtime.ts";
import { FaultyLine } from "../dev/faulty-line.ts";
import type { ServiceParts } from "../parts.ts";
import type { SocketRoute } from "../web-sockets.ts";
import type { RequestChannel } from "./request-channel.ts";
import type { MuxPage } from "./tool-channel.ts";

const pingEveryMs = 15_000;
const silentForMs = 60_000;

const handshake = z.object({
  ch: z.literal(AUTH_CHANNEL),
  token: z.string(),
  spaceId: z.string(),
  computerId: z.string().optional(),
});

/** The sockets on which pages talk in named channels. The first frame of each says whose it is. */
export class MuxSockets implements SocketRoute {
  readonly path = MUX_PATH;
  /** The answer of a tool may hold screenshots. */
  readonly maxMessageBytes = 32_000_000;
  /** When each socket last answered a ping. */
  private readonly sockets = new Map<WebSocket, number>();
  private readonly heartbeat = setInterval(() => this.ping(), pingEveryMs);

  constructor(
    private readonly parts: ServiceParts,
    private readonly requests: RequestChannel,
  ) {
    parts.faults.onSet(({ breaks }) => {
      if (breaks(MUX_PATH)) for (const socket of this.sockets.keys()) socket.terminate();
    });
  }

  close() {
    clearInterval(this.heartbeat);
  }

  add(socket: WebSocket) {
    const { clock, tools } = this.parts;
    let accepted: Promise<MuxPage | null> | undefined;
    this.sockets.set(socket, clock.now());
    socket.on("pong", () => this.sockets.set(socket, clock.now()));
    socket.on("error", () => socket.terminate());
    socket.on("close", () => this.sockets.delete(socket));
    socket.on("message", async (data, isBinary) => {
      // No channel of this service takes bytes.
      const frame = isBinary ? null : parseFrame(String(data));
      accepted ??= this.accept(socket, frame);
      const page = await accepted;
      if (page && frame?.ch === TOOL_CHANNEL) tools.receive(page, frame);
      if (page && frame?.ch === REQUEST_CHANNEL) this.requests.receive(page, frame);
    });
  }

  private async accept(socket: WebSocket, frame: unknown): Promise<MuxPage | null> {
    const { faults, spaces, tokens, tools } = this.parts;
    const line = new FaultyLine(socket, MUX_PATH, faults);
    const send = (ch: string, message: object) => line.send(JSON.stringify({ ch, ...message }));
    const { data: hello } = handshake.safeParse(frame);
    const claims = hello && (await tokens.verify(hello.token));
    if (socket.readyState !== socket.OPEN) return null;
    if (!hello || !claims || !spaces.hasMember(hello.spaceId, claims.identity)) {
      await send(AUTH_CHANNEL, { ok: false });
      socket.close();
      return null;
    }
    const { spaceId, computerId } = hello;
    const page = { identity: claims.identity, spaceId, computerId, send };
    tools.add(page);
    socket.once("close", () => {
      tools.remove(page);
      this.requests.remove(page);
    });
    void send(AUTH_CHANNEL, { ok: true });
    return page;
  }

  private ping() {
    for (const [socket, answeredAt] of this.sockets) {
      if (this.parts.clock.now() - answeredAt >= silentForMs) socket.terminate();
      else socket.ping();
    }
  }
}

function parseFrame(text: string): { ch?: unknown } | null {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
