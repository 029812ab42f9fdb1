import type { FileContentChange } from "#shared/types/realtime.ts";
import type { Database } from "../database.ts";
import type { Broadcasts } from "../realtime/broadcasts.ts";

export type Bytes = Uint8Array<ArrayBuffer>;

/** A file lies in a container or on a computer; the other id is null. */
export interface FilePlace {
  spaceId: string;
  containerId: string | null;
  computerId: string | null;
  path: string;
}

const atPlace = "space_id = ? AND container_id = ? AND computer_id = ? AND path = ?";

/** Null for a path that names no file inside the container. */
export function placeInContainer(
  spaceId: string,
  containerId: string,
  path: string,
): FilePlace | null {
  const names = path.split("/").filter(Boolean);
  if (names.length === 0 || ![containerId, ...names].every(isName)) return null;
  return { spaceId, containerId, computerId: null, path: names.join("/") };
}

export function placeOnComputer(
  spaceId: string,
  computerId: string,
  path: string,
): FilePlace | null {
  if (!isName(computerId) || !/^\P{Cc}+$/u.test(path)) return null;
  return { spaceId, containerId: null, computerId, path };
}

function isName(text: string): boolean {
  return /^[^/\p{Cc}]+$/u.test(text) && text !== "." && text !== "..";
}

/** The files that the agent works on. They lie in the database, so no path reaches one of this machine. */
export class SpaceFiles {
  constructor(
    private readonly database: Database,
    private readonly broadcasts: Broadcasts,
  ) {}

  read(place: FilePlace): Bytes | null {
    const sql = `SELECT content FROM space_files WHERE ${atPlace}`;
    return (this.database.all(sql, keyOf(place))[0]?.content as Bytes | undefined) ?? null;
  }

  /** Ordered by container and path; each is read when its turn comes. */
  *inContainers(spaceId: string) {
    const sql = `SELECT container_id, path FROM space_files
      WHERE space_id = ? AND computer_id = '' ORDER BY container_id, path`;
    for (const row of this.database.all(sql, [spaceId])) {
      const [containerId, path] = [String(row.container_id), String(row.path)];
      const content = this.read({ spaceId, containerId, computerId: null, path });
      if (content) yield { containerId, path, content };
    }
  }

  /** Without content the file is deleted. */
  write(place: FilePlace, content: Bytes | null): void {
    const key = keyOf(place);
    if (content) {
      const sql = "INSERT OR REPLACE INTO space_files VALUES (?, ?, ?, ?, ?)";
      this.database.run(sql, [...key, content]);
    } else {
      this.database.run(`DELETE FROM space_files WHERE ${atPlace}`, key);
    }
    const { spaceId, containerId, path } = place;
    if (!containerId) return;
    const change: FileContentChange = { containerId, path };
    this.broadcasts.push(spaceId, "file:content-changed", change);
  }
}

function keyOf({ spaceId, containerId, computerId, path }: FilePlace): string[] {
  return [spaceId, containerId ?? "", computerId ?? "", path];
}
