import { createHmac, randomBytes } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { Agent, get, type IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { attempt } from "../attempt.ts";
import { replaceFile } from "./flushed-files.ts";

// A port belongs to whichever program takes it first, of whatever user. So a server shows that it is the
// user's own: it can read a secret that lies in the service's data folder. The secret never goes over the port.

/** A random text follows it; the answer is its proof. */
export const proofPath = "/dev/proof/";

/** One that is silent may be the own server, which hangs, or anybody's. */
export type PortOwner = "own" | "stranger" | "silent" | "nobody";

const patienceMs = 2000;

/** Of "localhost" the program's pages know this address alone. */
const host = "127.0.0.1";

const secretFile = (dataFolder: string) => join(dataFolder, "secret");

/** Made once, for the folder's owner alone. Earlier versions could leave it empty at a loss of power. */
export function createSecret(dataFolder: string) {
  if (readSecret(dataFolder)) return;
  replaceFile(secretFile(dataFolder), randomBytes(32).toString("hex"), { mode: 0o600 });
}

const readSecret = (dataFolder: string) =>
  attempt(() => readFileSync(secretFile(dataFolder), "utf8"));

/** Holds for this end of the connection alone, so that nobody can pass on the proof of another server. */
export function proofFor(
  dataFolder: string,
  { localAddress, localPort }: Pick<Socket, "localAddress" | "localPort">,
  challenge: string,
): string | null {
  const secret = readSecret(dataFolder);
  return secret
    ? createHmac("sha256", secret).update(`${localAddress} ${localPort} ${challenge}`).digest("hex")
    : null;
}

/** Settles once the own server at this port may have ended, and the port be somebody else's. */
export async function untilServerEnds(port: number, dataFolder: string): Promise<void> {
  const agent = new Agent({ keepAlive: true });
  const owner = await findPortOwner(port, dataFolder, agent);
  // What has proved to be the server also ends the connection: nobody can hold that in its place.
  const lines = { ...agent.sockets, ...agent.freeSockets };
  const [line] = Object.values(lines).flatMap((sockets) => sockets ?? []);
  if (owner === "own" && line?.destroyed === false)
    await new Promise((resolve) => line.once("close", resolve));
  agent.destroy();
}

/** Who answers at this port of the machine. */
export async function findPortOwner(
  port: number,
  dataFolder: string,
  agent?: Agent,
): Promise<PortOwner> {
  const challenge = randomBytes(32).toString("hex");
  try {
    const signal = AbortSignal.timeout(patienceMs);
    const request = get({ host, port, path: proofPath + challenge, signal, agent });
    const [response] = (await once(request, "response")) as [IncomingMessage];
    const proof = await text(response);
    const address = { localAddress: host, localPort: port };
    return proof === proofFor(dataFolder, address, challenge) ? "own" : "stranger";
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ECONNREFUSED" ? "nobody" : "silent";
  }
}
