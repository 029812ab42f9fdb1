import type { AgentNotification } from "#shared/types/computer-line.ts";
import type { ServiceParts } from "../parts.ts";

/** Tells a user something on each of their devices that is online. */
export function notifyDevices(
  { connectedComputers, database }: Pick<ServiceParts, "connectedComputers" | "database">,
  notification: AgentNotification,
) {
  const sql = "SELECT DISTINCT computer_id AS id FROM devices WHERE user_id = ?";
  for (const { id } of database.all(sql, [notification.userId]))
    connectedComputers.find(String(id))?.ask("computer.notify", notification);
}
