import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import { ownerOfPeer } from "#shared/device/connection-owner.ts";
import { isFromThisMachine, ownVia } from "./origins.ts";
import type { People } from "./settings.ts";

const closed =
  "This service answers only its own user, on this machine, until SERVICE_PEOPLE=anyone stands in its .env file.";

/** A connection belongs to one program as long as it lasts. */
const users = new WeakMap<Socket, Promise<number | null>>();

/**
 * Whose program is at the other end of a connection; null for one that has left. Only Linux tells: elsewhere whoever
 * uses this machine counts as the service's own user.
 */
export function userAt(socket: Socket): Promise<number | null> {
  const user = users.get(socket) ?? findUser(socket);
  users.set(socket, user);
  return user;
}

async function findUser(socket: Socket): Promise<number | null> {
  if (process.platform !== "linux") return process.getuid?.() ?? 0;
  const user = await ownerOfPeer(socket);
  // A connection that was missing in the list may be found at its next request.
  if (user === null) users.delete(socket);
  return user;
}

/** Why nothing is answered on a connection; null when it is. All other guards are for those who are let in here. */
export async function obstacleToConnection(people: People, socket: Socket): Promise<string | null> {
  if (people === "anyone") return null;
  // Whoever has started the service by "sudo" opens it in a browser of their own.
  const own: unknown[] = [0, process.getuid?.(), Number(process.env.SUDO_UID)];
  return own.includes(await userAt(socket)) ? null : closed;
}

/** The same for a request. One that a proxy passes on is somebody else's, whoever runs the proxy. */
export async function obstacleToRequest(
  people: People,
  request: IncomingMessage | undefined,
): Promise<string | null> {
  // Without a connection of its own it came on a socket that has been let in.
  if (people === "anyone" || !request) return null;
  const { socket } = request;
  const { via, ...others } = request.headers;
  const headers = via === ownVia ? others : request.headers;
  return isFromThisMachine({ headers, socket }) ? obstacleToConnection(people, socket) : closed;
}
