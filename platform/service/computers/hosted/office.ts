import type { ServiceParts } from "../../parts.ts";

/** The sample computer. There is one for the whole service. */
export const officeId = "office";

/** What is known of it before its program has reported. */
const capabilities = { canRunProcesses: true, git: { clone: true } };

export type ConnectionState = "online" | "offline";

type Parts = Pick<ServiceParts, "computers" | "database" | "hostedComputers">;

/** Brings it into a space. Without a state it stays as it is, at first online. */
export function joinOffice(parts: Parts, spaceId: string, state?: ConnectionState): void {
  const { computers, database, hostedComputers } = parts;
  database.transaction(() => {
    if (state) hostedComputers.note(officeId, state === "online");
    const known = computers.read(officeId);
    computers.write(officeId, {
      type: "device",
      platform: known?.platform ?? process.platform,
      config: known?.config ?? JSON.stringify(capabilities),
      connection_state: hostedComputers.isOn(officeId)
        ? (state ?? known?.connection_state ?? "online")
        : "offline",
    });
    computers.join(spaceId, officeId, "Office");
  });
  hostedComputers.follow(officeId);
}
