/*
 * Supplies the line on which the tree is drawn: a button with guide lines, an icon, a label and an
 * optional tooltip. `TreeRow` works out from an item whether it can be clicked and hands the rest
 * to `GuidedRow`, which either attaches the click handler or makes the button inert. Props from a
 * surrounding menu trigger or a caller pass through both to the button.
 */
import { CircleNotchIcon } from "@phosphor-icons/react/CircleNotch";
import type { ComponentProps, ReactElement } from "react";
import styled from "styled-components";
import { smoothCorners } from "../../tokens/corners.ts";
import { Tooltip } from "../../tooltip/tooltip.tsx";
import { TreeGuideCorner, TreeGuideLine, TreeLines } from "../tree-lines.tsx";
import {
  TreeRowIcon,
  TreeRowLabel,
  TreeRowLabelText,
  TreeRowSecondaryText,
  TreeRowSpinner,
  TreeSubRow,
} from "../tree-row.tsx";
import { isInert, type PlacedTreeItem } from "./tree-item.ts";

/** A row can be as wide as a page, and its menu should not. */
export const treeMenuWidth = 220;

/**
 * With undefined no colour is set, so the text follows its surroundings, including the hover
 * colour of the line.
 */
const textColors = {
  yellow: "var(--warning)",
  red: "var(--error)",
  green: "var(--success)",
  muted: "var(--text-muted)",
  default: undefined,
};

const Line = styled(TreeSubRow).attrs({ as: "button" })`
  width: 100%;
  overflow: hidden;
  border: 0;
  background: transparent;
  color: var(--text-secondary);
  text-align: start;
  ${smoothCorners("var(--radius-md)")}

  &:hover:not([aria-disabled]),
  &:focus-visible,
  &[aria-haspopup][aria-expanded="true"] {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

/**
 * The doubled `&&` raises the specificity, so that this duration wins over one set with a single
 * class.
 */
const Busy = styled(TreeRowSpinner)`
  && svg {
    animation-duration: 1s;
  }
`;

type LineProps = ComponentProps<"button">;

/** Unlike a disabled button, it keeps the keyboard that it has. */
const inert: LineProps = {
  "aria-disabled": true,
  "aria-haspopup": undefined,
  "aria-expanded": undefined,
  tabIndex: -1,
};

/** What a section's header and its rows are drawn on. */
export function GuidedRow({
  lineLevels,
  disabled,
  onClick,
  children,
  ...rest
}: LineProps & { lineLevels: readonly boolean[] }) {
  // The order of the spreads matters: `inert` comes last and its undefined values remove menu
  // attributes that arrived in `rest`. `onClick` is taken out of `rest` beforehand, so a disabled
  // row gets no click handler.
  return (
    <Line type="button" {...rest} {...(disabled ? inert : { onClick })}>
      <TreeLines lineLevels={lineLevels} Line={TreeGuideLine} Corner={TreeGuideCorner} />
      {children}
    </Line>
  );
}

/**
 * Without a text the child is returned bare, with no tooltip around it.
 */
export function TreeTooltip({ text, children }: { text?: string; children: ReactElement }) {
  if (!text) return children;
  return (
    <Tooltip content={text} side="bottom" align="start">
      {children}
    </Tooltip>
  );
}

/** The row of one item, without its children. */
export function TreeRow({
  item,
  isLast,
  lineLevelsPrefix = [],
  ...rest
}: PlacedTreeItem & LineProps) {
  const { labelColor = "default", sublabelColor = "default" } = item;
  // An item with neither `onClick` nor actions is drawn inert, like a busy one. `item.onClick`
  // counts here only as a sign that the row can be clicked; the handler that runs is the `onClick`
  // prop in `rest`, so a caller has to pass both.
  const isClickable = !isInert(item) && Boolean(item.onClick || item.actions?.length);

  // The row's own `isLast` closes the list of levels: prefix [false, true] and a row that is not
  // last give [false, true, false].
  return (
    <GuidedRow {...rest} lineLevels={[...lineLevelsPrefix, isLast]} disabled={!isClickable}>
      <TreeRowIcon>
        {item.loading ? (
          <Busy>
            <CircleNotchIcon size={14} />
          </Busy>
        ) : (
          item.icon
        )}
      </TreeRowIcon>
      <TreeTooltip text={item.tooltip}>
        <TreeRowLabel>
          <TreeRowLabelText style={{ color: textColors[labelColor] }}>
            {item.label}
          </TreeRowLabelText>{" "}
          {item.sublabel && (
            <TreeRowSecondaryText style={{ color: textColors[sublabelColor] }}>
              {item.sublabel}
            </TreeRowSecondaryText>
          )}
        </TreeRowLabel>
      </TreeTooltip>
    </GuidedRow>
  );
}
