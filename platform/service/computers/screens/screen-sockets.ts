import type { IncomingMessage } from "node:http";
import type { WebSocket } from "ws";
import type { ServiceParts } from "../../parts.ts";
import type { SocketRoute } from "../../web-sockets.ts";
import { obstacleToComputers } from "../reach.ts";
import { screenPath } from "./live-desktops.ts";

/** The streams of live sessions. The last part of an address is the secret of one. */
export class ScreenSockets implements SocketRoute {
  readonly path = screenPath;
  /** A paste may be long. */
  readonly maxMessageBytes = 10_000_000;

  constructor(private readonly parts: ServiceParts) {}

  close() {
    this.parts.liveDesktops.close();
  }

  obstacleTo(request: IncomingMessage): Promise<string | null> {
    return obstacleToComputers(this.parts.settings.computers, request);
  }

  add(socket: WebSocket, { url = "" }: IncomingMessage) {
    this.parts.liveDesktops.show(url.slice(screenPath.length), socket);
  }
}
