import { homedir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import { computerTokenVariable } from "#shared/types/computer-line.ts";
import { ServiceOwner } from "./lines/service-owner.ts";
import { StartEntry } from "./start-entry.ts";

const credentials = z.object({
  computerId: z.string(),
  label: z.string(),
  machineToken: z.string(),
});

/** Makes this machine the computer that an install token stands for, and leaves the program behind that serves it. */
export async function linkMachine(url: string, token: string) {
  const answer = await fetch(`${url}/install`, { method: "POST", body: JSON.stringify({ token }) });
  const body = await answer.json();
  if (!answer.ok) throw new Error(body.error);
  const { computerId, label, machineToken } = credentials.parse(body);
  linkedServiceOwner(computerId).forget();
  const entry = new StartEntry(linkedFolder(computerId), computerId);
  const args = ["--service", url, "--computer", computerId];
  const way = await entry.add({
    command: [process.execPath, process.argv[1] as string, ...args],
    variables: { [computerTokenVariable]: machineToken },
  });
  if (way !== "service") entry.start();
  console.log(`This machine is "${label}" now, until that is removed from its space.`);
  if (!way)
    console.log(
      "It will be offline once the machine has restarted: there is no systemd, and no cron.",
    );
  if (way === "cron" && process.platform === "darwin")
    console.log(
      "After a restart macOS closes Documents, Desktop and Downloads to it, until /usr/sbin/cron has Full Disk Access.",
    );
}

/** Where the program keeps what belongs to one of the computers that this machine is. */
export function linkedFolder(computerId: string): string {
  return join(homedir(), ".tovane/linked", computerId);
}

export function linkedServiceOwner(computerId: string): ServiceOwner {
  return new ServiceOwner(join(linkedFolder(computerId), "service-owner"));
}
