import type { IncomingMessage } from "node:http";
import type { Context, MiddlewareHandler } from "hono";
import { userAt } from "../door.ts";
import type { ServiceEnv } from "../env.ts";
import { isFromThisMachine } from "../origins.ts";
import { Refusal } from "../refusal.ts";
import type { ComputerAccess } from "../settings.ts";
import { hasKnownCaller, obstacleToCaller } from "./current-caller.ts";

export const computersAreOff = "Computers are switched off (SERVICE_COMPUTERS=off).";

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
  const user = await userAt(request.socket);
  const isOwn = user === 0 || user === process.getuid?.();
  return isOwn ? null : "Computers answer programs of the service's own user only.";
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
