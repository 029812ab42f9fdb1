import { randomBytes } from "node:crypto";
import { openHostOf } from "#shared/file-host-bridge/closed-hosts.ts";
import type { Database } from "../database.ts";
import type { Spaces } from "../spaces/spaces.ts";

/** What one member reads under an origin of its own. */
export interface FileHost {
  identity: string;
  spaceId: string;
  containerId: string;
}

/** Such a name is given to each of them. */
export const fileHostPattern = /^[\da-f]{32}(-closed)?\.localhost$/;

/**
 * Gives each member an origin for each container. Its name is a secret, so what a document names
 * relatively needs neither a token nor a cookie.
 */
export class FileHosts {
  constructor(
    private readonly database: Database,
    private readonly spaces: Spaces,
  ) {}

  nameOf({ identity, spaceId, containerId }: FileHost): string {
    const place = [identity, spaceId, containerId];
    this.database.run("INSERT OR IGNORE INTO file_hosts VALUES (?, ?, ?, ?)", [
      randomBytes(16).toString("hex"),
      ...place,
    ]);
    const sql =
      "SELECT name FROM file_hosts WHERE identity = ? AND space_id = ? AND container_id = ?";
    return String(this.database.all(sql, place)[0]?.name);
  }

  /** Null once its user has left the space. */
  find(name: string): FileHost | null {
    const sql = `SELECT identity, space_id AS spaceId, container_id AS containerId
      FROM file_hosts WHERE name = ?`;
    const host = this.database.all(sql, [openHostOf(name)])[0] as FileHost | undefined;
    return host && this.spaces.hasMember(host.spaceId, host.identity) ? host : null;
  }
}

/**
 * The name in a request's `Host` when that is a file host's. All names below `localhost` lead to this
 * machine; the samples have one of their own.
 */
export function fileHostName(host = ""): string | null {
  const [, name] = /^([^:]+)\.localhost(?::\d+)?$/i.exec(host) ?? [];
  return name && name !== "samples" ? name.toLowerCase() : null;
}
