import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { obstacleToRequest } from "./door.ts";
import { fileHostName } from "./file-host/file-hosts.ts";
import type { ServiceParts } from "./parts.ts";

/** Serves the web sockets of one path. */
export interface SocketRoute {
  /** A path that ends with a slash stands for all below it. */
  readonly path: string;
  readonly maxMessageBytes: number;
  /** Why a request gets no web socket, for a route that not everybody may open. */
  obstacleTo?(request: IncomingMessage): Promise<string | null>;
  add(socket: WebSocket, request: IncomingMessage): void;
  /** Ends what the route does by itself. */
  close(): void;
}

/** Makes web sockets of the connections that ask for it, and hands each to its route. */
export class WebSockets {
  private readonly served: { route: SocketRoute; server: WebSocketServer }[];

  constructor(
    private readonly parts: Pick<ServiceParts, "faults" | "settings">,
    routes: SocketRoute[],
  ) {
    this.served = routes.map((route) => ({
      route,
      server: new WebSocketServer({ noServer: true, maxPayload: route.maxMessageBytes }),
    }));
  }

  close() {
    for (const { route, server } of this.served) {
      route.close();
      for (const webSocket of server.clients) webSocket.terminate();
    }
  }

  async upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { faults, settings } = this.parts;
    socket.on("error", () => socket.destroy());
    const stranger = await obstacleToRequest(settings.people, request);
    if (stranger) return refuse(socket, 403, stranger);
    const [asked = ""] = request.url?.split("?") ?? [];
    const served = this.served.find(({ route: { path } }) =>
      path.endsWith("/") ? asked.startsWith(path) : asked === path,
    );
    if (!served || fileHostName(request.headers.host)) return refuse(socket, 404);

    const { route, server } = served;
    const obstacle = await route.obstacleTo?.(request);
    if (obstacle) return refuse(socket, 403, obstacle);
    const fault = faults.take("GET", route.path);
    if (fault) await faults.hold(fault, "GET", route.path);
    if (fault?.lose) socket.destroy();
    else if (fault?.status !== undefined) refuse(socket, fault.status);
    else server.handleUpgrade(request, socket, head, (webSocket) => route.add(webSocket, request));
  }
}

function refuse(socket: Duplex, status: number, reason = "") {
  const length = Buffer.byteLength(reason);
  socket.end(
    `HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: ${length}\r\n\r\n${reason}`,
  );
}
