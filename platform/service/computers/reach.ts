import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import type { Context, MiddlewareHandler } from "hono";
import { ownerOfPeer } from "#shared/device/connection-owner.ts";
import type { ServiceEnv } from "../env.ts";
import { isFromThisMachine } from "../origins.ts";
import { Refusal } from "../refusal.ts";
import type { ComputerAccess } from "../settings.ts";
import { hasKnownCaller, obstacleToCaller } from "./current-caller.ts";

export const computersAreOff = "Computers are switched off (SERVICE_COMPUTERS=off).";

/** A connection belongs to one program as long as it lasts. */
const isOwnUser = new WeakMap<Socket, Promise<boolean>>();

/**
 * Why a request may not lead to a computer; null when it may. A shell is power over the machine, and whoever
 * reaches this service can sign in as anybody.
 */
export async function obstacleToComputers(
  access: ComputerAccess,
  request: IncomingMessage | undefined,
): Promise<string | null> {
  if (access === "off") return computersAreOff;
  if (access === "anyone") return null;
  if (!request || !isFromThisMachine(request)) {
    return "Computers answer callers on the machine of the service only.";
  }
  const { socket } = request;
  const isOwn = isOwnUser.get(socket) ?? comesFromOwnUser(socket);
  isOwnUser.set(socket, isOwn);
  return (await isOwn) ? null : "Computers answer programs of the service's own user only.";
}

/** The same for whoever asks a route. */
export async function obstacleToAsker(
  access: ComputerAccess,
  c: Context<ServiceEnv>,
): Promise<string | null> {
  // Without a connection of its own it is asked for somebody who is known.
  const isKnown = !c.env?.incoming && hasKnownCaller();
  return isKnown ? obstacleToCaller() : obstacleToComputers(access, c.env?.incoming);
}

export async function refuseOutsiders(access: ComputerAccess, c: Context<ServiceEnv>) {
  const obstacle = await obstacleToAsker(access, c);
  if (obstacle) throw new Refusal(403, obstacle);
}

/** For routes that lead to a computer in any case. */
export function withinReach(access: ComputerAccess): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    await refuseOutsiders(access, c);
    return next();
  };
}

/** Whether the service's own user or root asks, by a program of this machine. */
export async function isAskedByOwner(c: Context<ServiceEnv>): Promise<boolean> {
  return (await obstacleToComputers("local", c.env?.incoming)) === null;
}

/** For what lets whoever reads it sign in as anybody. */
export const ownerOnly: MiddlewareHandler<ServiceEnv> = async (c, next) => {
  if (await isAskedByOwner(c)) return next();
  throw new Refusal(
    403,
    "This answers only the user who runs the service. Sign in with an email address, and ask them for the code that the service prints.",
  );
};

/** Only Linux tells whose a connection is. */
async function comesFromOwnUser(socket: Socket): Promise<boolean> {
  if (process.platform !== "linux") return true;
  const owner = await ownerOfPeer(socket);
  // A connection that was missing in the list may be found at its next request.
  if (owner === null) isOwnUser.delete(socket);
  return owner === 0 || owner === process.getuid?.();
}
