import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { TreeGuideCorner, TreeGuideLine, TreeLines } from "../components/tree/tree-lines.tsx";

/** Lead from a row to the folder that it lies in. */
export function GuideLines({ row }: { row: DriveFlatRow }) {
  if (row.depth === 0) return null;
  return (
    <TreeLines
      lineLevels={[...row.ancestorIsLast.slice(1), row.isLast]}
      currentHasBefore
      currentHasAfter={!row.isLast}
      Line={TreeGuideLine}
      Corner={TreeGuideCorner}
    />
  );
}
