import { closeSync, fsyncSync, openSync } from "node:fs";
import type { ServiceParts } from "../parts.ts";
import type { Bytes, FilePlace } from "./file-place.ts";

/** Characters of a name that any disk takes. */
const maxNameLength = 60;

/**
 * Files once lay in a table. It goes when all of them are safely on the disk, so a start that is cut off
 * begins again with the next one.
 */
export function moveOldFiles(parts: ServiceParts): void {
  const { containers, database } = parts;
  if (database.all("SELECT 1 FROM sqlite_schema WHERE name = 'space_files'").length === 0) return;
  const found = database.all(
    `SELECT rowid, space_id, container_id, computer_id, path FROM space_files
     ORDER BY space_id, container_id, computer_id, path`,
  );
  for (const { rowid, ...row } of found) {
    const [spaceId, path] = [String(row.space_id), String(row.path)];
    const computerId = String(row.computer_id) || null;
    const oldId = computerId ? null : String(row.container_id);
    const containerId = oldId && containers.adopt(spaceId, oldId).id;
    const place = { spaceId, containerId, computerId, path };
    const [file] = database.all("SELECT content FROM space_files WHERE rowid = ?", [
      rowid as number,
    ]);
    const newPath = putDown(parts, place, file?.content as Bytes);
    const isFound = !oldId || containers.find(spaceId, oldId)?.id === containerId;
    if (isFound && newPath === path) continue;
    // Its earlier changes are undone where it lies now.
    database.run(
      `UPDATE snapshots SET place = json_set(place, '$.containerId', ?, '$.path', ?)
       WHERE place ->> 'spaceId' = ? AND place ->> 'containerId' IS ?
         AND place ->> 'computerId' IS ? AND place ->> 'path' = ?`,
      [containerId, newPath, spaceId, oldId, computerId, path],
    );
  }
  database.exec("DROP TABLE space_files");
}

/** Answers the path at which it lies: that of a table may be none on a disk, or lead through another file. */
function putDown({ files }: ServiceParts, place: FilePlace, content: Bytes): string {
  const characters = [...place.path.replaceAll(/[/\\\0]+/g, " ").trim()];
  const plainName = characters.slice(-maxNameLength).join("");
  for (let number = 1; ; number++) {
    const path = number === 1 ? place.path : `${number} ${plainName}`;
    const candidate = { ...place, path };
    if (files.obstacleTo(candidate)) continue;
    const there = files.read(candidate);
    // It may have been put there by a start that was cut off.
    if (there && Buffer.compare(there, content) !== 0) continue;
    if (!there) files.write(candidate, content);
    waitForDisk(files.pathOf(candidate));
    return path;
  }
}

function waitForDisk(file: string | null) {
  if (!file) throw new Error("A file of an earlier version could not be moved to the disk.");
  const descriptor = openSync(file, "r");
  fsyncSync(descriptor);
  closeSync(descriptor);
}
