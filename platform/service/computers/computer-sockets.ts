/*
 * Turns web sockets opened by computers' programs into lines that the rest of the service can
 * call. The first message must be a hello whose token fits the computer it names; then a
 * ComputerLine is made and handed to connectedComputers, otherwise the socket is closed with a
 * code that tells why. Later messages wait for that decision and are then sorted by type: some go
 * to the rows, updates or browsers, some are answered here, and the rest go to the line. Pieces of
 * large answers skip JSON parsing altogether.
 */
import type { IncomingMessage } from "node:http";
import type { WebSocket } from "ws";
import { z } from "zod";
import {
  type ComputerHello,
  computerPath,
  computerRefused,
  maxComputerMessageBytes,
  type ServiceMethods,
  type ServiceToComputer,
} from "#shared/types/computer-line.ts";
import type { AppUpdateReport } from "#shared/types/updates.ts";
import { appEvent } from "../apps/app-events.ts";
import { parseJson } from "../parse-json.ts";
import type { ServiceParts } from "../parts.ts";
import { Heartbeat } from "../realtime/heartbeat.ts";
import type { SocketRoute } from "../web-sockets.ts";
import { ComputerLine, type Piece } from "./computer-line.ts";
import { obstacleToComputers } from "./reach.ts";

/** A computer that is silent for so long is offline. */
const silentForMs = 40_000;

/**
 * These values are written into the computer's row under the same names, so a key added here must
 * also be a column there. Zod strips keys that the schema does not name, which keeps them out of
 * the row.
 */
const report = z.object({
  config: z.string(),
  platform: z.string(),
  os_username: z.string(),
  workspace_path: z.string(),
  current_daemon_version: z.string(),
  current_app_version: z.string().optional(),
  app_lifecycle_state: z.string().optional(),
});

const hello: z.ZodType<ComputerHello> = z.object({
  type: z.literal("hello"),
  token: z.string(),
  computerId: z.string(),
  report,
});

const id = z.string();

const fileChange = z.object({
  path: z.string(),
  parentDirPath: z.string(),
  type: z.enum(["create", "delete", "modify"]),
});

const shellEvent = z.discriminatedUnion("type", [
  z.object({ type: z.literal("terminal.output"), sessionId: id, data: z.string(), at: z.number() }),
  z.object({ type: z.literal("terminal.replay"), sessionId: id, data: z.string(), at: z.number() }),
  z.object({ type: z.literal("terminal.exit"), sessionId: id, exitCode: z.number() }),
]);

/**
 * The annotation makes the compiler complain when this schema and the shared type drift apart.
 * Nullable fields must still be present: a report that leaves one out does not fit.
 */
const appUpdateReport: z.ZodType<AppUpdateReport> = z.object({
  status: z.enum([
    "idle",
    "checking",
    "available",
    "not-available",
    "downloaded",
    "restart-pending",
    "restarting",
    "error",
  ]),
  version: z.string().nullable(),
  reason: z.string().nullable(),
  lastChangedAt: z.number().nullable(),
  appVersion: z.string().nullable(),
  pendingUpdate: z.boolean(),
});

/**
 * A union takes the first member that fits. The response with an error stands before the one with
 * a result because an unknown result accepts anything: an answer that carries both counts as
 * failed.
 */
const news = z.union([
  shellEvent,
  appEvent,
  z.object({ type: z.literal("watch-event"), watchId: id, event: fileChange }),
  z.object({ type: z.literal("rpc-response"), id, error: z.string() }),
  z.object({ type: z.literal("rpc-response"), id, result: z.unknown() }),
  z.object({ type: z.literal("rpc"), id, method: z.string() }),
  z.object({
    type: z.literal("browser-tabs"),
    sessions: z.array(z.object({ id, tabIds: z.array(id) })),
  }),
  z.object({ type: z.literal("app-update"), state: appUpdateReport }),
  z.object({ type: z.literal("report"), report }),
]);

/**
 * Matches the bytes as JSON.stringify writes them, with type, id and data in that order and no
 * spaces. A sender that orders the keys otherwise gets its message parsed as ordinary JSON
 * instead.
 */
const pieceStart = /^\{"type":"rpc-part","id":"([\w-]+)","data":"/;

/** A file has thousands of pieces, so none is parsed, nor made into a text. Null for any other message. */
function readPiece(message: Buffer): Piece | null {
  // Latin1 gives one character per byte, so the length of the match is also the byte offset where
  // the data begins. With the id "a1" that is 37. The fixed text takes 35 bytes, so an id of up to
  // 65 characters fits into the 100 that are looked at.
  const [start, id] = pieceStart.exec(message.toString("latin1", 0, 100)) ?? [];
  // The data below is a view of the message's own memory, not a copy, and its JSON escapes are not
  // undone.
  if (!start || !id) return null;
  // A quotation mark and a brace end the record.
  return { type: "rpc-part", id, data: message.subarray(start.length, -2) };
}

/** The web sockets of the programs that are computers. The first message of each says which one it is. */
export class ComputerSockets implements SocketRoute {
  readonly path = computerPath;
  readonly maxMessageBytes = maxComputerMessageBytes;
  private readonly heartbeat: Heartbeat;

  constructor(private readonly parts: ServiceParts) {
    this.heartbeat = new Heartbeat(silentForMs);
    parts.faults.onSet(({ breaks }) => {
      if (breaks(computerPath)) this.heartbeat.endAll();
    });
  }

  close() {
    this.heartbeat.close();
    this.parts.connectedComputers.close();
  }

  obstacleTo(request: IncomingMessage): Promise<string | null> {
    return obstacleToComputers(this.parts.settings.computers, request);
  }

  /**
   * The promise is set synchronously by the first message, before anything is awaited. A second
   * message that arrives while the token is still being checked therefore finds it and waits,
   * rather than being taken for another hello.
   */
  add(socket: WebSocket, request: IncomingMessage) {
    let accepted: Promise<ComputerLine | null> | undefined;
    this.heartbeat.watch(socket);
    socket.on("message", async (data) => {
      const piece = readPiece(data as Buffer);
      const message = piece ?? parseJson(String(data));
      if (!accepted) {
        accepted = this.accept(socket, message, request);
        return;
      }
      // Messages that wait for the same promise go on in the order they came. After a refusal the
      // line is null and they are dropped.
      const line = await accepted;
      if (piece) line?.receive(piece);
      else if (line) this.receive(line, message);
    });
  }

  private async accept(
    socket: WebSocket,
    message: unknown,
    request: IncomingMessage,
  ): Promise<ComputerLine | null> {
    const { clock, computers, connectedComputers } = this.parts;
    const { data } = hello.safeParse(message);
    const credential = data && (await this.credentialOf(data));
    // Asks the same question as obstacleTo, but with "local" in place of the setting, so the
    // answer does not depend on how the service is configured.
    const isHere = (await obstacleToComputers("local", request)) === null;
    // The socket may have closed during the awaits above. Its close event would then be over
    // before the listener below exists, and the computer would stay online in its row.
    if (socket.readyState !== socket.OPEN) return null;
    if (!credential || !computers.read(data.computerId)) {
      // A good token for a computer without a row gives the computer code, as does a revoked
      // machine token of an unlinked one. A malformed hello or an unknown token gives the token
      // code.
      const isRemoved = credential || (data && (await this.wasUnlinked(data)));
      socket.close(isRemoved ? computerRefused.computer : computerRefused.token);
      return null;
    }
    const send = (record: ServiceToComputer) => socket.send(JSON.stringify(record));
    const line = new ComputerLine(data.computerId, credential === "machine", send, clock, (code) =>
      socket.close(code),
    );
    line.isHere = isHere;
    // Nothing is awaited between the check of the socket's state and this listener, so a close
    // cannot slip through. For a line that a newer one has replaced, remove leaves the newer one
    // and the row alone.
    socket.once("close", () => connectedComputers.remove(line));
    connectedComputers.add(line, data.report);
    return line;
  }

  /** Null for a token that does not stand for the computer. */
  private async credentialOf({ token, computerId }: ComputerHello) {
    // A valid token is not enough: a machine token must belong to the very computer that the hello
    // names, and a user's token to a user who has it as a device.
    const { devices, machineTokens, tokens } = this.parts;
    if ((await machineTokens.verify(token)) === computerId) return "machine";
    const user = await tokens.verify(token);
    return user && devices.isOf(user.identity, computerId) ? "user" : null;
  }

  /** A user's own device gets a new token from a page of its user. To a linked machine this is the end. */
  private async wasUnlinked({ token, computerId }: ComputerHello): Promise<boolean> {
    const { devices, machineTokens } = this.parts;
    const known = await machineTokens.read(token);
    return known?.computerId === computerId && known.isRevoked && !devices.hasUser(computerId);
  }

  /**
   * What fits no schema is ignored without an answer. Types that concern the whole computer are
   * handled here; the line gets the others, such as responses and shell output.
   */
  private receive(line: ComputerLine, message: unknown) {
    const { data } = news.safeParse(message);
    if (data?.type === "rpc") void this.answer(line, data);
    else if (data?.type === "report") this.parts.connectedComputers.note(line, data.report);
    else if (data?.type === "app-update") {
      this.parts.computerUpdates.noteApp(line.computerId, data.state);
    } else if (data?.type === "browser-tabs") {
      this.parts.desktopBrowsers.removeClosedTabs(line.computerId, data.sessions);
    } else if (data) line.receive(data);
  }

  private async answer(line: ComputerLine, { id, method }: { id: string; method: string }) {
    const { devices, machineTokens, tokens } = this.parts;
    const { computerId, hasMachineToken, send } = line;
    const answer = (result: ServiceMethods[keyof ServiceMethods]["result"]) =>
      send({ type: "rpc-response", id, result });
    if (method === "computer.findViewer") {
      answer({ reason: this.findViewer(computerId) });
    } else if (method === "computer.revokeMachineTokens") {
      machineTokens.revoke(computerId);
      devices.removeFromAll(computerId);
      answer({ success: true });
    } else if (
      method === "computer.createApiToken" &&
      hasMachineToken &&
      this.hasClient(computerId)
    ) {
      // The token is signed for the computer's own id, not for a user. When either condition above
      // fails, the program gets the same error as for an unknown method.
      answer({ token: await tokens.sign(computerId) });
    } else {
      send({ type: "rpc-response", id, error: `The service does not answer ${method}.` });
    }
  }

  /** A linked machine runs none, and could open shells on the other computers of its space by such a token. */
  private hasClient(computerId: string): boolean {
    const { devices, hostedComputers } = this.parts;
    return devices.hasUser(computerId) || hostedComputers.has(computerId);
  }

  private findViewer(computerId: string): string | null {
    const { liveDesktops, openPages } = this.parts;
    if (liveDesktops.isSeenOn(computerId)) return "Somebody looks at its screen.";
    return openPages.isSeenOn(computerId) ? "The preview of an app is open." : null;
  }
}
