/*
 * Draws the row that stands for the items of a folder not loaded yet. It is a tree item like the
 * others, with selection, drop handling and guide lines, and a click goes to `list.click`, which
 * also gets the event. Loading is not started here: the row just reflects whether its key is in
 * `list.loading`.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { SpinnerGapIcon } from "@phosphor-icons/react/SpinnerGap";
import { observer } from "mobx-react-lite";
import {
  TreeRowIcon,
  TreeRowLabel,
  TreeRowSpinner,
  TreeSubRow,
} from "../components/tree/tree-row.tsx";
import { TreeRowContainer } from "../components/tree/tree-row-container.tsx";
import { dropProps } from "./dragging/drag-props.ts";
import type { DriveRowProps } from "./drive-row.tsx";
import { GuideLines } from "./guide-lines.tsx";
import { selectionOf } from "./row-selection.ts";

/** Stands at the end of a folder of which only the first pages are there. */
export const LoadMoreRow = observer(function LoadMoreRow({ row, list }: DriveRowProps) {
  const selection = selectionOf(row, list);
  // Kept by row key, so several folders can load at once, each with its own spinner.
  const isLoading = list.loading.has(row.key);
  return (
    <TreeRowContainer
      role="treeitem"
      aria-level={row.depth + 1}
      aria-busy={isLoading}
      {...selection}
      {...dropProps(row, list)}
      data-load-more
      onClick={(event) => list.click(row, event)}
    >
      <TreeSubRow>
        <GuideLines row={row} />
        <TreeRowIcon>
          {isLoading ? (
            <TreeRowSpinner>
              <SpinnerGapIcon size={14} />
            </TreeRowSpinner>
          ) : (
            <DotsThreeIcon size={16} weight="bold" />
          )}
        </TreeRowIcon>
        <TreeRowLabel>{isLoading ? t`Loading…` : row.node.name}</TreeRowLabel>
      </TreeSubRow>
    </TreeRowContainer>
  );
});
