import type { Context } from "hono";
import type { Row } from "#shared/sync/schema.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { forPeople } from "../spaces/require-member.ts";
import { obstacleToCaller } from "./current-caller.ts";

export const computerIsOffline = "The computer is offline.";
const noSuchComputer = "There is no such computer in this space.";

export function refuseOffline(
  parts: Pick<ServiceParts, "rows">,
  spaceId: string,
  computerId: string,
): void {
  if (computerOf(parts, spaceId, computerId)?.connection_state === "offline") {
    throw new Refusal(503, computerIsOffline);
  }
}

/** As `refuseOffline`, and also refuses a computer that the space does not have. */
export function refuseOutOfReach(
  parts: Pick<ServiceParts, "rows">,
  spaceId: string,
  computerId: string,
  offline = computerIsOffline,
): void {
  const computer = computerOf(parts, spaceId, computerId);
  if (!computer) throw new Refusal(404, noSuchComputer);
  if (computer.connection_state === "offline") throw new Refusal(503, offline);
}

/** For who needs a computer now: as `refuseOutOfReach`, but the service first wakes one that it can start. */
export async function wakeOrRefuse(
  parts: Pick<ServiceParts, "computerLifecycle" | "rows">,
  spaceId: string,
  computerId: string,
): Promise<void> {
  const { computerLifecycle } = parts;
  if (computerOf(parts, spaceId, computerId)) {
    // A new one is still being prepared, whoever asks.
    await computerLifecycle.run(computerId, async () => {});
    if (!obstacleToCaller()) await computerLifecycle.wakeIfOff(computerId);
  }
  refuseOutOfReach(parts, spaceId, computerId);
}

/** Of the computer that a request names, which may be offline. */
export function requestedComputer(
  parts: Pick<ServiceParts, "rows" | "users">,
  c: Context<ServiceEnv>,
): string {
  const { spaceId = "", computerId = "" } = c.req.param();
  if (!computerOf(parts, spaceId, computerId)) throw new Refusal(404, noSuchComputer);
  refuseDeviceToComputers(parts, c.get("identity"), computerId);
  return computerId;
}

/** On a user's own device the agent asks for what it does. With the token of a computer that it works on it would not. */
export function isKeptFromDevice(
  { rows, users }: Pick<ServiceParts, "rows" | "users">,
  /** An API key has none, and reads for its user. */
  identity: string | undefined,
  computerId: string,
): boolean {
  const isOfUser = rows.read("computers", computerId)?.type === "device";
  return isOfUser && !!identity && computerId !== identity && !users.byId(identity);
}

export function refuseDeviceToComputers(...asked: Parameters<typeof isKeptFromDevice>): void {
  if (isKeptFromDevice(...asked)) throw forPeople();
}

/** Null for one that the space does not have. */
export function computerOf(
  { rows }: Pick<ServiceParts, "rows">,
  spaceId: string,
  computerId: string,
): Row<"computers"> | null {
  const computer = rows.read("computers", computerId);
  return computer?.space_ids?.includes(`"${spaceId}"`) ? computer : null;
}
