import type { AppRuntime } from "../../app-runtime.ts";

/** Names the space of each terminal, desktop and browser tab of this device, by their ids. */
export async function lookUpDeviceSpaceLabels(runtime: AppRuntime): Promise<Map<string, string>> {
  const { computer, currentDeviceState: device, db, space } = runtime;
  const names = new Map([...space.spaces, ...computer.computerSpaces].map((s) => [s.id, s.name]));
  const idsByTable = {
    terminal_sessions: device.terminals.map(({ id }) => id),
    live_sessions: device.desktops.map(({ sessionId }) => sessionId),
    browser_tabs: device.liveBrowserTabs.map(({ browserTabId }) => browserTabId),
  };

  const labels = new Map<string, string>();
  for (const [table, ids] of Object.entries(idsByTable)) {
    for (const id of ids) {
      // Without a session no database is open; the list then shows without labels.
      const [row] = await db
        .getAll(`SELECT space_id FROM ${table} WHERE id = ?`, [id])
        .catch(() => []);
      const spaceId = row?.space_id;
      if (typeof spaceId === "string" && spaceId) labels.set(id, names.get(spaceId) ?? spaceId);
    }
  }
  return labels;
}
