import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import {
  computerIsOffline,
  computerOf,
  isKeptFromDevice,
  refuseDeviceToComputers,
} from "./refusals.ts";

/** Page and program tell of a new shell at different times. */
const youngMs = 30_000;

type Parts = Pick<
  ServiceParts,
  "clock" | "connectedComputers" | "database" | "hostedComputers" | "rows" | "users"
>;

/** Ends the shells of a computer that no row knows, and deletes the rows whose shells are gone. */
export async function reconcileShells(parts: Parts, spaceId: string, computerId: string) {
  const { clock, database, hostedComputers, rows } = parts;
  const line = await hostedComputers.reach(computerId);
  if (!line) throw new Refusal(503, computerIsOffline);
  const shells = await line.call("terminal.list", {});
  const sql = "SELECT id, space_id, created_at FROM terminal_sessions WHERE computer_id = ?";
  // A computer may be in several spaces.
  const known = database.all(sql, [computerId]);
  const isOld = (time: unknown) => clock.now() - Number(time) > youngMs;

  const orphans = shells.filter(({ id, createdAt }) => {
    return isOld(createdAt) && !known.some((row) => row.id === id);
  });
  await Promise.all(orphans.map(({ id }) => line.call("terminal.kill", { sessionId: id })));

  const ended = known.filter(({ id, space_id, created_at }) => {
    const isRunning = shells.some((shell) => shell.id === id);
    return space_id === spaceId && !isRunning && isOld(created_at);
  });
  for (const { id } of ended) rows.write("terminal_sessions", String(id), null);
  return { killedOrphans: orphans.length, markedDisconnected: ended.length };
}

/** Ends a shell for who asks, on whichever computer of the space it runs. Its row may be deleted already. */
export async function endShell(
  parts: Parts,
  spaceId: string,
  sessionId: string,
  identity: string,
): Promise<void> {
  const { connectedComputers, rows } = parts;
  const row = rows.read("terminal_sessions", sessionId);
  if (row && row.space_id !== spaceId) throw new Refusal(404, "There is no such terminal.");
  if (row) refuseDeviceToComputers(parts, identity, String(row.computer_id));
  const lines = connectedComputers.all.filter(
    ({ computerId }) =>
      computerOf(parts, spaceId, computerId) && !isKeptFromDevice(parts, identity, computerId),
  );
  await Promise.all(lines.map((line) => line.call("terminal.kill", { sessionId })));
  if (row) rows.write("terminal_sessions", sessionId, null);
}
