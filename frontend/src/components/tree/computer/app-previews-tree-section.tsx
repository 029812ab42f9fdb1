/*
 * Lists the running app previews of one computer as a flat run of rows. The card supplies the rows
 * with their depth already worked out, and each row becomes either an app line with a fold button
 * and a menu, or a plain tree row for a part of the app. Both kinds open the preview group they
 * belong to through the same callback. Folding and stopping go back to the card, whose observable
 * state brings the new rows.
 */
import { t } from "@lingui/core/macro";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { AppPreviewRow } from "#shared/runtime/computers/card/app-preview-rows.ts";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { runtime } from "../../../runtime.ts";
import { AppIcon } from "../../icon/app-icon.tsx";
import { DropdownMenuTrigger } from "../../menu/native-menu-triggers.tsx";
import { smoothCorners } from "../../tokens/corners.ts";
import { oneLine } from "../../tokens/one-line.ts";
import { TreeRow, treeMenuWidth } from "../section/tree-row.tsx";
import { TreeSection } from "../section/tree-section.tsx";
import { TreeGuideCorner, TreeGuideLine, TreeLines } from "../tree-lines.tsx";
import { TreeFoldIcon, TreeRowIcon, TreeSubRow } from "../tree-row.tsx";
import { computerTreeIcon } from "./computer-tree-icon.tsx";

/**
 * Strips its two nested buttons down to plain text. Since that removes the outline, the
 * focus-visible rule draws an inset ring in its place, without which keyboard users couldn't see
 * where they are.
 */
const AppLine = styled(TreeSubRow)`
  color: var(--text-secondary);
  ${smoothCorners("var(--radius-md)")}

  &:hover,
  &:focus-within {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  button {
    padding: 0;
    border: 0;
    outline: none;
    background: none;
    color: inherit;
    font: inherit;
  }

  button:focus-visible {
    box-shadow: inset 0 0 0 1px var(--border-visible);
    ${smoothCorners("var(--radius-sm)")}
  }
`;

/**
 * Takes the rest of the line, so the menu opens from a click beside a short name too.
 */
const AppName = styled.button`
  flex: 1;
  text-align: start;
  ${oneLine}
`;

interface AppPreviewsTreeSectionProps {
  card: ComputerCard;
  lineLevels?: readonly boolean[];
}

/** The apps whose previews run on one computer, each with its parts. */
export const AppPreviewsTreeSection = observer(function AppPreviewsTreeSection({
  card,
  lineLevels,
}: AppPreviewsTreeSectionProps) {
  // Nesting lives in each row's lineLevels, not in nested components. Nothing is filtered here, so
  // a folded app hides its parts only through what rows() returns.
  return (
    <TreeSection
      id={`app-previews-${card.id}`}
      title={t`App previews`}
      icon={<PackageIcon size={14} />}
      tooltip={t`App previews running on this computer`}
      lineLevels={lineLevels}
    >
      {card.apps.rows(lineLevels).map((row) => (
        <PreviewRow key={row.id} row={row} card={card} />
      ))}
    </TreeSection>
  );
});

interface PreviewRowProps {
  row: AppPreviewRow;
  card: ComputerCard;
}

function PreviewRow({ row, card }: PreviewRowProps) {
  const open = () => {
    // Read at the click, not at render, so the preview opens in the space that is current then.
    // Without a current space the click does nothing.
    const spaceId = runtime.space.currentSpaceId;
    if (spaceId) card.apps.openPreviewGroup(row.group, spaceId);
  };
  if (row.kind === "app") return <AppRow row={row} card={card} open={open} />;
  // Describes a part of an app. An empty detail gives no sublabel, which avoids a lone "·" after
  // the label.
  const item = {
    id: row.id,
    icon: computerTreeIcon("browser"),
    label: row.label,
    sublabel: row.detail ? `· ${row.detail}` : undefined,
  };
  // TreeRow learns the row's own place from isLast, so the last level is cut off: [false, true]
  // becomes [false]. AppRow hands the full list to TreeLines instead.
  const lineLevelsPrefix = row.lineLevels.slice(0, -1);
  return (
    <TreeRow
      item={{ ...item, onClick: open }}
      isLast={row.isLast}
      lineLevelsPrefix={lineLevelsPrefix}
      onClick={open}
    />
  );
}

/** Its icon folds it, its name has a menu. */
function AppRow({ row, card, open }: PreviewRowProps & { open(): void }) {
  const { appExpanded, group, label, lineLevels } = row;
  // The catch turns a failure into a toast, so the menu handler can drop the promise without an
  // unhandled rejection.
  const stop = () =>
    card.apps.stopPreviewGroup(group).catch(() => runtime.toast.error(t`Failed to stop preview`));
  // Fold and menu are sibling buttons, because a button can't contain another. The menu handler
  // treats each id other than "open-preview" as a stop, so a further item needs a branch of its
  // own.
  return (
    <AppLine>
      <TreeLines lineLevels={lineLevels} Line={TreeGuideLine} Corner={TreeGuideCorner} />
      <button
        type="button"
        aria-expanded={appExpanded}
        aria-label={appExpanded ? t`Collapse app previews` : t`Expand app previews`}
        onClick={() => card.apps.toggleExpanded(group.appId)}
      >
        <TreeRowIcon>
          <TreeFoldIcon isExpanded={appExpanded}>
            <AppIcon appId={group.appId} appName={label} />
          </TreeFoldIcon>
        </TreeRowIcon>
      </button>
      <DropdownMenuTrigger
        items={[
          { type: "item", id: "open-preview", label: t`Open preview` },
          { type: "item", id: "stop-preview", label: t`Stop preview` },
        ]}
        width={treeMenuWidth}
        onSelect={(id) => (id === "open-preview" ? open() : void stop())}
      >
        <AppName type="button">{label}</AppName>
      </DropdownMenuTrigger>
    </AppLine>
  );
}
