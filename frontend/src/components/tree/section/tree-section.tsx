/*
 * Draws a foldable tree section: a title row, and below it, while expanded, either the children or
 * rows built from the items. The expanded state lives in `computerSettings` under the section's
 * id, not in the component; a click on the title toggles it there, and the observer draws the
 * result. The title row, the item rows and the create row all take the same `lineLevels`, which
 * sets how deep their guide lines start.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { runtime } from "../../../runtime.ts";
import { TreeFoldIcon, TreeRowIcon, TreeRowLabelText } from "../tree-row.tsx";
import { type TreeCreateAction, TreeCreateRow } from "./tree-create-row.tsx";
import type { TreeItem } from "./tree-item.ts";
import { TreeItemRow } from "./tree-item-row.tsx";
import { GuidedRow, TreeTooltip } from "./tree-row.tsx";

interface TreeSectionProps {
  /** Under this key the page remembers whether the section is expanded. */
  id: string;
  title: string;
  icon?: ReactNode;
  tooltip?: string;
  defaultExpanded?: boolean;
  lineLevels?: readonly boolean[];
  items?: readonly TreeItem[];
  createAction?: TreeCreateAction;
  emptyContent?: ReactNode;
  /** In place of the items. */
  children?: ReactNode;
}

/** A title that a click expands to its items. */
export const TreeSection = observer(function TreeSection({
  id,
  title,
  icon,
  tooltip,
  defaultExpanded = false,
  lineLevels = [],
  items = [],
  createAction,
  emptyContent,
  children,
}: TreeSectionProps) {
  const { computerSettings } = runtime;
  // The click below hands over the same id and default, so that reading and toggling speak of the
  // same state.
  const isExpanded = computerSettings.isTreeExpanded(id, defaultExpanded);
  // With a create action no item is the last, because the create row follows: of three items,
  // index 2 ends the line only without one.
  const rows = items.map((item, index) => (
    <TreeItemRow
      key={item.id}
      item={item}
      isLast={index === items.length - 1 && !createAction}
      lineLevelsPrefix={lineLevels}
    />
  ));
  // Only null or undefined children fall back to the items. `emptyContent` stands in for missing
  // rows alone, so the create row still shows under it.
  const body = children ?? (
    <>
      {rows.length > 0 ? rows : emptyContent}
      {createAction && <TreeCreateRow action={createAction} lineLevelsPrefix={lineLevels} />}
    </>
  );

  return (
    <div>
      <TreeTooltip text={tooltip}>
        <GuidedRow
          lineLevels={lineLevels}
          aria-expanded={isExpanded}
          onClick={() => computerSettings.toggleTreeExpanded(id, defaultExpanded)}
        >
          <TreeRowIcon>
            <SectionIcon icon={icon} isExpanded={isExpanded} />
          </TreeRowIcon>
          <TreeRowLabelText>{title}</TreeRowLabelText>
        </GuidedRow>
      </TreeTooltip>
      {isExpanded && body}
    </div>
  );
});

function SectionIcon({ icon, isExpanded }: { icon: ReactNode; isExpanded: boolean }) {
  const Caret = isExpanded ? CaretDownIcon : CaretRightIcon;
  // Without an icon the caret itself tells the state; with one, the chevron shows only under the
  // pointer.
  if (!icon) return <Caret size={11} weight="fill" />;
  return <TreeFoldIcon isExpanded={isExpanded}>{icon}</TreeFoldIcon>;
}
