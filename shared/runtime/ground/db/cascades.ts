import type { CrudEntry, SqlExecutor } from "../../../sync/engine.ts";

/**
 * A folder that was moved, deleted or restored took its items along, here and again at the service. So only
 * the outermost items are sent; this leaves out those below them.
 */
export async function dedupeCascadeOps(
  ops: CrudEntry[],
  readRows: SqlExecutor["getAll"],
): Promise<CrudEntry[]> {
  const patches = ops.filter(({ op }) => op === "PATCH");
  const moves = patches.filter(({ opData }) => opData?.path);
  const trashed = patches.filter(({ opData }) => (opData?.deleted_at ?? null) !== null);
  const restored = patches.filter(({ opData }) => opData?.deleted_at === null);
  const inner = new Set<CrudEntry>();

  if (moves.length > 1) markMovedAlong(moves, inner);
  for (const changed of [trashed, restored]) {
    if (changed.length < 2) continue;
    const rows = await readRows(
      "SELECT id, path FROM drive_items WHERE id IN (SELECT value FROM json_each(?))",
      [JSON.stringify(changed.map(({ id }) => id))],
    );
    const paths = new Map(rows.map(({ id, path }) => [id, path]));
    markInner(
      changed.flatMap((op) => {
        const path = paths.get(op.id);
        return path ? { op, path: String(path) } : [];
      }),
      inner,
    );
  }
  if (inner.size === 0) return ops;
  console.log(`[sync] Deduplicated ${inner.size} cascade child ops`);
  return ops.filter((op) => !inner.has(op));
}

/**
 * Marks the moves that a folder's own has caused. An item that was moved into the folder by itself does not
 * lie below it at the service, where nothing would take it along.
 */
function markMovedAlong(moves: CrudEntry[], inner: Set<CrudEntry>) {
  const movesFrom = new Map<unknown, CrudEntry[]>();
  for (const op of moves) {
    const from = op.previous?.path;
    movesFrom.set(from, [...(movesFrom.get(from) ?? []), op]);
  }
  for (const op of moves) {
    const from = String(op.previous?.path ?? "");
    const hasTaken = (folder: CrudEntry, folderPath: string) =>
      folder.id !== op.id &&
      op.opData?.path === folder.opData?.path + from.slice(folderPath.length);
    const hasComeAlong = foldersAbove(from).some((folderPath) =>
      movesFrom.get(folderPath)?.some((folder) => hasTaken(folder, folderPath)),
    );
    if (hasComeAlong) inner.add(op);
  }
}

interface PlacedOp {
  op: CrudEntry;
  path: string;
}

/** Marks the operations whose path lies below that of another row. */
function markInner(placed: PlacedOp[], inner: Set<CrudEntry>) {
  const rowsAt = new Map<string, Set<string>>();
  for (const { op, path } of placed) rowsAt.set(path, (rowsAt.get(path) ?? new Set()).add(op.id));
  for (const { op, path } of placed) {
    const isBelowAnother = foldersAbove(path).some((folder) =>
      [...(rowsAt.get(folder) ?? [])].some((id) => id !== op.id),
    );
    if (isBelowAnother) inner.add(op);
  }
}

/** "/a/b/c" gives "/a" and "/a/b". */
function foldersAbove(path: string): string[] {
  const names = path.split("/");
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join("/"));
}
