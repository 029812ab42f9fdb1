/*
 * Gathers the activity of one computer under a single foldable section, for the settings or for
 * the sidebar. The place selects a list of part names, the card drops those it doesn't show now,
 * and each remaining name is looked up in a table of render functions. As an observer, the
 * component renders again when the observable card state it reads changes.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { Fragment } from "react";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { TreeSection } from "../section/tree-section.tsx";
import { AppPreviewsTreeSection } from "./app-previews-tree-section.tsx";
import { BrowsersTreeSection } from "./browsers/browsers-tree-section.tsx";
import { LiveSessionsTreeSection } from "./live-sessions-tree-section.tsx";
import { TerminalsTreeSection } from "./terminals-tree-section.tsx";
import { UsersTreeSection } from "./users-tree-section.tsx";

/**
 * Filled here with a single entry, which is true for the last shown part; the parts hand it on to
 * draw their tree lines.
 */
type LineLevels = readonly boolean[];

/** In their order. */
const parts = {
  // Entries are functions, so an element is created only for a part that is shown, with the card
  // of that render.
  terminals: (card: ComputerCard, lineLevels: LineLevels) => (
    <TerminalsTreeSection terminal={card.terminal} computerId={card.id} lineLevels={lineLevels} />
  ),
  browsersAny: (card: ComputerCard, lineLevels: LineLevels) => (
    <BrowsersTreeSection card={card} lineLevels={lineLevels} />
  ),
  desktop: (card: ComputerCard, lineLevels: LineLevels) => (
    <LiveSessionsTreeSection card={card} lineLevels={lineLevels} />
  ),
  users: (card: ComputerCard, lineLevels: LineLevels) => (
    <UsersTreeSection card={card} lineLevels={lineLevels} />
  ),
  apps: (card: ComputerCard, lineLevels: LineLevels) => (
    <AppPreviewsTreeSection card={card} lineLevels={lineLevels} />
  ),
};

/**
 * The order of these lists is the order on screen. The const assertion keeps the names literal, so
 * a name without an entry in parts fails to compile.
 */
const placeParts = {
  settings: ["terminals", "browsersAny", "desktop", "users", "apps"],
  sidebar: ["terminals", "browsersAny", "desktop"],
} as const;

interface ActivityTreeSectionProps {
  card: ComputerCard;
  /** In the sidebar of a computer it begins closed, and has no previews. */
  place: "settings" | "sidebar";
}

/** What runs on one computer, and who works there. */
export const ActivityTreeSection = observer(function ActivityTreeSection({
  card,
  place,
}: ActivityTreeSectionProps) {
  if (!card.hasActivitySections) return null;
  // The place also goes into the section id, so the two sections of one computer don't share an
  // id.
  const isInSettings = place === "settings";
  // Filtering comes before the last part is determined. If the card hides desktop and apps in the
  // settings, users has index 2 of 3 and gets [true], while terminals and browsersAny get [false].
  const shown = placeParts[place].filter((part) => card.showSection(part));
  return (
    <TreeSection
      id={isInSettings ? `activity-${card.id}` : `sidebar-activity-${card.id}`}
      title={t`Activity`}
      defaultExpanded={isInSettings}
    >
      {shown.map((part, index) => (
        <Fragment key={part}>{parts[part](card, [index === shown.length - 1])}</Fragment>
      ))}
    </TreeSection>
  );
});
