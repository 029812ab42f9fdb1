/*
 * Turns a web socket into a page that can be reached for tools, terminals and requests. `add` puts
 * the socket under the heartbeat and gives its first frame to `accept`, which checks the token and
 * the membership. Every frame waits for that one verdict, then goes to the receiver its `ch`
 * names, or nowhere if the page was refused. When the socket closes, the page is taken out of all
 * three.
 */
import type { IncomingMessage } from "node:http";
import type { WebSocket } from "ws";
import { z } from "zod";
import { authChannel, muxPath, requestChannel, toolChannel } from "#shared/types/realtime.ts";
import { terminalChannel } from "#shared/types/terminal.ts";
import { obstacleToComputers } from "../computers/reach.ts";
import { FaultyLine } from "../dev/faulty-line.ts";
import { parseJson } from "../parse-json.ts";
import type { ServiceParts } from "../parts.ts";
import type { SocketRoute } from "../web-sockets.ts";
import { Heartbeat } from "./heartbeat.ts";
import type { RequestChannel } from "./request-channel.ts";
import type { MuxPage } from "./tool-channel.ts";

const silentForMs = 60_000;

const handshake = z.object({
  ch: z.literal(authChannel),
  token: z.string(),
  spaceId: z.string(),
  computerId: z.string().optional(),
});

/** The sockets on which pages talk in named channels. The first frame of each says whose it is. */
export class MuxSockets implements SocketRoute {
  readonly path = muxPath;
  /** The answer of a tool may hold screenshots. */
  readonly maxMessageBytes = 32_000_000;
  private readonly heartbeat: Heartbeat;

  constructor(
    private readonly parts: ServiceParts,
    private readonly requests: RequestChannel,
  ) {
    this.heartbeat = new Heartbeat(silentForMs);
    parts.faults.onSet(({ breaks }) => {
      if (breaks(muxPath)) this.heartbeat.endAll();
    });
  }

  /**
   * Stops the beat only; sockets that are open stay open.
   */
  close() {
    this.heartbeat.close();
  }

  add(socket: WebSocket, request: IncomingMessage) {
    const { terminals, tools } = this.parts;
    let accepted: Promise<MuxPage | null> | undefined;
    this.heartbeat.watch(socket);
    socket.on("message", async (data, isBinary) => {
      // No channel of this service takes bytes.
      const frame = isBinary ? null : (parseJson(String(data)) as { ch?: unknown } | null);
      // Set before anything is awaited, so frames that arrive while the token is being verified
      // share this promise instead of starting a second handshake. A binary first frame counts as
      // null and is refused.
      accepted ??= this.accept(socket, request, frame);
      const page = await accepted;
      if (page && frame?.ch === toolChannel) tools.receive(page, frame);
      if (page && frame?.ch === terminalChannel) void terminals.receive(page, frame);
      if (page && frame?.ch === requestChannel) this.requests.receive(page, frame);
    });
  }

  private async accept(
    socket: WebSocket,
    request: IncomingMessage,
    frame: unknown,
  ): Promise<MuxPage | null> {
    const { faults, settings, spaces, terminals, tokens, tools } = this.parts;
    const line = new FaultyLine(socket, muxPath, faults);
    const send = (ch: string, message: object) => line.send(JSON.stringify({ ch, ...message }));
    const { data: hello } = handshake.safeParse(frame);
    const claims = hello && (await tokens.verify(hello.token));
    // The socket may have closed during verification. Its "close" event would then be past, and a
    // page added below would never be removed.
    if (socket.readyState !== socket.OPEN) return null;
    if (!hello || !claims || !spaces.hasMember(hello.spaceId, claims.identity)) {
      // Awaited so that the refusal leaves before the socket closes.
      await send(authChannel, { ok: false });
      socket.close();
      return null;
    }
    const { spaceId, computerId } = hello;
    const page: MuxPage = {
      identity: claims.identity,
      spaceId,
      computerId,
      obstacleToComputers: () => obstacleToComputers(settings.computers, request),
      send,
    };
    // Comes before the `ok` frame, so a page that has read it can be called at once.
    tools.add(page);
    const stopWatching = spaces.onLoss(spaceId, claims.identity, () => socket.close());
    // Also runs after a lost membership, which closes the socket. Tool calls still waiting are not
    // ended here, since the same user's next page may answer them.
    socket.once("close", () => {
      stopWatching();
      tools.remove(page);
      terminals.remove(page);
      this.requests.remove(page);
    });
    void send(authChannel, { ok: true });
    return page;
  }
}
