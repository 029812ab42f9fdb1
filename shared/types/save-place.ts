/** Where the files of a space go that have no other place. It stands for no row. */
export const spaceRootId = "__space_root__";

/** A place in the drive of a space, as the choice of one lists it. */
export interface SavePlace {
  id: string;
  name: string;
  /** In what holds its files; of a folder of items, in the drive. */
  path: string;
  depth: number;
  kind: "folder" | "app" | "storage" | "mount";
  /** For the guide lines, one entry a level below the top. */
  lineLevels: readonly boolean[];
  hasChildren: boolean;
  isExpanded: boolean;
  disabled: boolean;
  /** A folder of items only leads to others that do. */
  holdsFiles: boolean;
}
