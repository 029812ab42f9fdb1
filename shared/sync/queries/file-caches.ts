import { type Statement, sql } from "./sql.ts";

/** For a user who leaves; results of git stay. By itself, since all other statements on these tables come later. */
export const deleteFileCaches: readonly Statement[] = [
  sql`DELETE FROM fs_entries`,
  sql`DELETE FROM fs_dir_meta`,
  sql`DELETE FROM file_cache`,
];
