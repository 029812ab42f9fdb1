import { ownValue } from "../json.ts";

/** Where items of each type stand among those of their folder; others come last. */
const typePriorities: Record<string, number> = {
  app: 0,
  skill: 0,
  storage: 1,
  folder: 1,
  mount: 1,
  file: 2,
};

const lastPriority = 9;

export function driveTypePriority(type: string): number {
  return ownValue(typePriorities, type) ?? lastPriority;
}

/** The text by which the items of a drive are sorted. */
export function driveSortKey(type: string, path: string): string {
  return `${driveTypePriority(type)}_${path.toLowerCase()}`;
}

/** The folder of a path with its last slash; empty at the top. */
export function parentPathOf(path: string): string {
  const lastSlash = path.lastIndexOf("/");
  return lastSlash > 0 ? path.slice(0, lastSlash + 1) : "";
}
