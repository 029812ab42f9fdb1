import { readFileSync, rmSync, writeFileSync } from "node:fs";
import type { Socket } from "node:net";
import { TLSSocket } from "node:tls";
import { ownerOfPeer } from "#shared/device/connection-owner.ts";

/** In place of a user's number: the service is on another machine or in a container, or this is no Linux. */
const unlisted = "none";

/** Whose program is at the other end of a connection. A certificate says more than that. */
export async function findOwner(peer: Socket): Promise<string> {
  return String((peer instanceof TLSSocket ? null : await ownerOfPeer(peer)) ?? unlisted);
}

/**
 * Knows which user of this machine runs the service: while that is off, any other one can take its port. The service may
 * be off at this program's next start too, so a file keeps the answer.
 */
export class ServiceOwner {
  private known: string | null;

  constructor(private readonly file: string | null = null) {
    this.known = file && read(file);
  }

  /** Until the service has answered for the first time, it may be anybody's. */
  mayBe(owner: string): boolean {
    const own = String(process.getuid?.());
    return !this.known || [unlisted, "0", own, this.known].includes(owner);
  }

  /** The service of this owner knows the computer. */
  note(owner: string) {
    if (this.known) return;
    this.known = owner;
    try {
      if (this.file) writeFileSync(this.file, owner, { mode: 0o600 });
    } catch (error) {
      console.error((error as Error).message);
    }
  }

  /** The computer joins anew, perhaps another service. */
  forget() {
    this.known = null;
    if (this.file) rmSync(this.file, { force: true });
  }
}

function read(file: string): string | null {
  try {
    return readFileSync(file, "utf8") || null;
  } catch {
    return null;
  }
}
