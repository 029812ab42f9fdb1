import type { AgentNotification } from "#shared/types/computer-line.ts";
import type { ServiceParts } from "../parts.ts";

/** After a holiday nobody wants to know of more. Who uses browsers alone never asks for them. */
const maxWaiting = 10;

type Parts = Pick<ServiceParts, "connectedComputers" | "database">;

/** Tells a user something on each of their devices that is online. False when it has to wait for the first one. */
export function notifyDevices(
  { connectedComputers, database }: Parts,
  notification: AgentNotification,
): boolean {
  const { title, userId } = notification;
  const sql = "SELECT DISTINCT computer_id AS id FROM devices WHERE user_id = ?";
  const found = database.all(sql, [userId]).map(({ id }) => connectedComputers.find(String(id)));
  const lines = found.filter((line) => line !== undefined);
  for (const line of lines) line.ask("computer.notify", notification);
  if (lines.length > 0) return true;
  // Of an automation that runs each hour, the newest is enough.
  const wait = "INSERT OR REPLACE INTO waiting_notifications VALUES (?, ?, ?)";
  database.run(wait, [userId, title, JSON.stringify(notification)]);
  const ofUser = "SELECT rowid FROM waiting_notifications WHERE user_id = ? ORDER BY rowid DESC";
  const forget = `DELETE FROM waiting_notifications WHERE rowid IN (${ofUser} LIMIT -1 OFFSET ${maxWaiting})`;
  database.run(forget, [userId]);
  return false;
}

/** What has waited is shown by the first device that is back. */
export function notifyOnReturn({ connectedComputers, database }: Parts): void {
  connectedComputers.onConnect((line) => {
    const sql = `DELETE FROM waiting_notifications
      WHERE user_id IN (SELECT user_id FROM devices WHERE computer_id = ?) RETURNING notification`;
    for (const { notification } of database.all(sql, [line.computerId])) {
      line.ask("computer.notify", JSON.parse(String(notification)));
    }
  });
}
