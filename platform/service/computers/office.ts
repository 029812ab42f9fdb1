import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

/** The sample computer. There is one for the whole service; each space has files of its own on it. */
export const OFFICE_ID = "office";

/** As a device reports what it can do. What is missing follows from these. */
const capabilities = { canRunProcesses: true, git: { clone: true } };

export type ConnectionState = "online" | "offline";

/** Brings the sample computer into a space. Without a state it stays as it is, at first online. */
export function joinOffice(
  { computers, database }: ServiceParts,
  spaceId: string,
  state?: ConnectionState,
): void {
  const office = computers.read(OFFICE_ID);
  database.transaction(() => {
    computers.write(OFFICE_ID, {
      type: "device",
      platform: "linux",
      config: JSON.stringify(capabilities),
      connection_state: state ?? office?.connection_state ?? "online",
    });
    computers.join(spaceId, OFFICE_ID, "Office");
  });
}

const computerIsOffline = "The computer is offline.";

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
  if (!computer) throw new Refusal(404, "There is no such computer in this space.");
  if (computer.connection_state === "offline") throw new Refusal(503, offline);
}

/** Null for one that the space does not have. */
export function computerOf(
  { rows }: Pick<ServiceParts, "rows">,
  spaceId: string,
  computerId: string,
): SqlRow | null {
  const computer = rows.read("computers", computerId);
  return computer && String(computer.space_ids).includes(`"${spaceId}"`) ? computer : null;
}
