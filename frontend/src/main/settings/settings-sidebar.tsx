/*
 * Draws the settings navigation as a column: the user, then the sections that match the search,
 * with groups that unfold into rows for their children. What is active, expanded or matching is
 * asked of the navigation object; the rows keep no such state and report presses through onChoose
 * and toggleGroup. NavigationSizer lays out the labels out of sight, so that a width can be
 * measured through its ref, while the sidebar takes its width as a prop.
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { computed } from "mobx";
import { observer } from "mobx-react-lite";
import { type ReactNode, type Ref, useState } from "react";
import styled from "styled-components";
import type { SettingsNavigation } from "#shared/runtime/control/settings/settings-navigation.ts";
import { LetterTile } from "../../components/avatar/letter-tile.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { TreeGuideCorner, TreeGuideLine, TreeLines } from "../../components/tree/tree-lines.tsx";
import { runtime } from "../../runtime.ts";
import { pageMetrics } from "./page-metrics.ts";
import type { SectionGroup, SettingsSection } from "./settings-sections.tsx";

/** Beside the column, at the height of the search field. */
const Sidebar = styled.nav`
  && {
    position: absolute;
  }
  top: ${pageMetrics.edge}px;
  right: calc(100% + ${pageMetrics.sidebarGap}px);
  max-height: calc(100cqh - ${2 * pageMetrics.edge}px);
  overflow: hidden auto;
  scrollbar-width: none;
`;

const User = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  height: 40px;
  margin-bottom: ${spacing.md}px;
  padding-left: ${spacing.xs}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;

  > :last-child {
    ${oneLine}
  }
`;

/**
 * Shared by IconSlot and FoldButton, so the icon of a single section and that of a group are
 * equally large. The icons of the sections bring no size and follow the font size.
 */
const iconSize = 14;

/**
 * Drawn inside the box, because the sidebar cuts off what overflows and would cut a ring around
 * the outside.
 */
const focusRing = "box-shadow: inset 0 0 0 1px var(--accent);";

/**
 * Has to stay positioned: the ::after of RowButton is stretched over the nearest positioned
 * ancestor, which makes the whole row pressable. FoldButton also refers to the hover state of this
 * row to swap its icon for a caret.
 */
const Row = styled.div`
  position: relative;
  display: flex;
  align-items: center;
  height: 32px;
  padding: 0 ${spacing.md}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  white-space: nowrap;
  ${smoothCorners("var(--radius-md)")}

  &:hover,
  &:has(:focus-visible) {
    background: var(--bg-hover);
    color: var(--text-primary);
  }

  &[data-active] {
    background: var(--bg-active);
    color: var(--text-primary);
  }
`;

/**
 * Has a fixed width and does not shrink, so it holds its place even when empty. NavigationSizer
 * passes null as the icon and still has that room counted.
 */
const IconSlot = styled.span`
  display: flex;
  flex: none;
  width: ${iconSize}px;
  font-size: ${iconSize}px;
`;

/** All of the row is pressed with it. */
const RowButton = styled.button.attrs({ type: "button" })`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  height: 100%;
  padding: 0;
  border: 0;
  background: none;
  border-radius: inherit;
  color: inherit;
  text-align: start;

  &::after {
    content: "";
    position: absolute;
    inset: 0;
    border-radius: inherit;
  }

  &:focus-visible::after {
    ${focusRing}
  }
`;

/** Clear of the lines before it. */
const ChildLabel = styled.span`
  padding-left: ${spacing.md}px;
`;

/** Shows the icon of its group, and under the pointer or with the keyboard what a click does. */
const FoldButton = styled.button.attrs({ type: "button" })`
  position: relative;
  z-index: 1;
  display: flex;
  align-items: center;
  height: 100%;
  margin-left: -${spacing.md}px;
  padding: 0 ${spacing.md}px;
  border: 0;
  background: none;
  color: inherit;
  font-size: ${iconSize}px;

  &:focus-visible {
    ${focusRing}
  }

  > :last-child,
  ${Row}:hover & > :first-child,
  &:focus-visible > :first-child {
    display: none;
  }

  ${Row}:hover & > :last-child,
  &:focus-visible > :last-child {
    display: block;
  }
`;

/**
 * Out of the flow and without height, so it takes no room on the page. It is hidden by visibility
 * because display: none would leave no layout, and so no width to measure. The doubled && lets the
 * position win over a rule with a single class.
 */
const Sizer = styled.div`
  && {
    position: absolute;
  }
  height: 0;
  overflow: hidden;
  visibility: hidden;
`;

/** As wide as the widest row there can be. */
export function NavigationSizer(props: {
  sections: readonly SettingsSection[];
  /**
   * Goes to the outer element, whose width is that of its widest row.
   */
  ref: Ref<HTMLDivElement>;
}) {
  // Takes the children of each group, folded or not, and applies no search, so neither of them
  // changes the measured width. A single section has no children and falls back to an empty list.
  const labels = props.sections.flatMap(({ label, children = [] }) => [
    <Row key={label}>
      <RowContent icon={null}>{label}</RowContent>
    </Row>,
    ...children.map((child) => (
      <Row key={`${label} ${child.id}`}>
        <TreeLines lineLevels={[true]} Line={TreeGuideLine} />
        <ChildLabel>{child.label}</ChildLabel>
      </Row>
    )),
  ]);
  return (
    <Sizer ref={props.ref} aria-hidden="true">
      {labels}
    </Sizer>
  );
}

/**
 * Shared with SettingsSectionStrip, so that both forms of the navigation can be given the same
 * values.
 */
export interface NavigationProps {
  navigation: SettingsNavigation;
  sections: readonly SettingsSection[];
  /**
   * Gets the id of a single section, a group or, from the sidebar, a child.
   */
  onChoose(id: string): void;
}

/** The user, and a row for each section that matches the search. */
export const SettingsSidebar = observer(function SettingsSidebar(
  props: NavigationProps & { width: number },
) {
  const { navigation, sections, width, onChoose } = props;
  // The search decides about whole entries. A group that matches keeps all its children, and one
  // that doesn't match disappears together with them.
  return (
    <Sidebar aria-label={t`Settings`} style={{ width }}>
      <SignedInUser />
      {sections
        .filter((section) => navigation.matches(section))
        .map((section) =>
          section.children ? (
            <GroupRows key={section.id} {...{ navigation, onChoose }} group={section} />
          ) : (
            <SectionRow key={section.id} {...{ navigation, onChoose }} id={section.id}>
              <RowContent icon={section.icon}>{section.label}</RowContent>
            </SectionRow>
          ),
        )}
    </Sidebar>
  );
});

const SignedInUser = observer(function SignedInUser() {
  // Without a user the tile falls back to the fixed seed "guest" and the letter G, and the text
  // says that nobody is signed in.
  const { avatarBlobUrl, user } = runtime.session;
  return (
    <User>
      <LetterTile
        round
        kind="user"
        size={28}
        seed={user?.id ?? "guest"}
        label={user?.email ?? "G"}
        src={avatarBlobUrl}
      />
      <span>{user?.email ?? t`Not signed in`}</span>
    </User>
  );
});

/**
 * Returns a fragment, so that slot and text become flex items of whatever holds them. Within
 * RowButton it is the button's gap that parts them.
 */
function RowContent({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <>
      <IconSlot>{icon}</IconSlot>
      <span>{children}</span>
    </>
  );
}

interface SectionRowProps {
  navigation: SettingsNavigation;
  /**
   * May belong to a single section, a group or a child, since all three are drawn with this row.
   */
  id: string;
  onChoose(id: string): void;
  /** Stands before the button. */
  before?: ReactNode;
  children: ReactNode;
}

const SectionRow = observer(function SectionRow(props: SectionRowProps) {
  const { navigation, id, onChoose, before, children } = props;
  // So that another highlight draws two rows.
  const [active] = useState(() => computed(() => navigation.isActive(id)));
  // The computed is kept for the life of the row, and observer draws the row again only when its
  // result flips: a move from one section to another touches the row that was left and the one
  // that was reached. It holds on to the first id and navigation, so a row must not be reused for
  // another id, which the keys prevent. False becomes undefined here, since data-active="false"
  // would still match the style for [data-active].
  const isActive = active.get() || undefined;
  return (
    <Row data-active={isActive}>
      {before}
      <RowButton aria-current={isActive} onClick={() => onChoose(id)}>
        {children}
      </RowButton>
    </Row>
  );
});

interface GroupRowsProps {
  navigation: SettingsNavigation;
  group: SectionGroup;
  onChoose(id: string): void;
}

const GroupRows = observer(function GroupRows({ navigation, group, onChoose }: GroupRowsProps) {
  const { id, icon, label, children } = group;
  const isExpanded = navigation.isExpanded(id);
  // Passed as before, so it is a sibling of the row's button, as buttons must not be nested. Its
  // z-index lifts it over the stretched area of that button, so a click on it folds the group and
  // doesn't choose it.
  const fold = (
    <FoldButton
      aria-label={isExpanded ? t`Collapse ${label}` : t`Expand ${label}`}
      aria-expanded={isExpanded}
      onClick={() => navigation.toggleGroup(id)}
    >
      {icon}
      {isExpanded ? <CaretDownIcon /> : <CaretRightIcon />}
    </FoldButton>
  );
  // The group's own row chooses the group and leaves the folding alone. Among the children,
  // lineLevels holds true only for the last one: with three children that is index 2, which equals
  // 3 - 1.
  return (
    <>
      <SectionRow {...{ navigation, id, onChoose }} before={fold}>
        <span>{label}</span>
      </SectionRow>
      {isExpanded &&
        children.map((child, index) => (
          <SectionRow
            key={child.id}
            {...{ navigation, onChoose }}
            id={child.id}
            before={
              <TreeLines
                lineLevels={[index === children.length - 1]}
                Line={TreeGuideLine}
                Corner={TreeGuideCorner}
              />
            }
          >
            <ChildLabel>{child.label}</ChildLabel>
          </SectionRow>
        ))}
    </>
  );
});
