/*
 * Shows the skills of a tab: a search field, a button for a new skill, and a grid of cards. The
 * outer view has the tab open its list and draws nothing until there is one; the page then calls
 * `init` on it, and `close` when it goes. What is typed goes into the list, and the cards read the
 * filtered result back from it. The page relies on a picked set of the list's members, so any
 * object that has these will do.
 */
import { t } from "@lingui/core/macro";
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { useEffect, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { SkillsList } from "#shared/runtime/apps/customize/skills-list.ts";
import type { SkillsTab } from "#shared/runtime/apps/customize/skills-tab.ts";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { SearchField } from "../../components/form/search-field.tsx";
import { ContextMenuTrigger } from "../../components/menu/native-menu-triggers.tsx";
import { Card, CardIcon } from "../../components/page/card.ts";
import {
  PageDescription,
  PageHeader,
  PageTitle,
  SectionHeading,
} from "../../components/page/page-text.ts";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import { useFocusNeighbor } from "../../components/use-focus-neighbor.ts";
import { runtime } from "../../runtime.ts";

/**
 * The page scrolls by itself: without the zero minimum height a flex item would not shrink below
 * its content. The content is at most 880 px wide: at 1200 px each side gets 600 - 440 = 160 px.
 */
const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: 20px;
  min-height: 0;
  padding: 32px max(24px, 50% - 440px);
  overflow: auto;
`;

/**
 * The first child, the search field, takes the room that is left, from a base of 260 px; what no
 * longer fits beside it wraps.
 */
const Toolbar = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.lg}px;

  > :first-child {
    flex: 1 1 260px;
  }

  button {
    flex: none;
  }
`;

/**
 * The inner `min` matters in a container under 200 px: at 150 px the column's minimum is 150 px,
 * where a fixed 200 px would overflow.
 */
const Grid = styled.div`
  display: grid;
  grid-template-columns: repeat(auto-fill, minmax(min(200px, 100%), 1fr));
  gap: ${spacing.lg}px;
`;

/**
 * The card is drawn as a button, hence the text alignment of its own. With the outline gone, the
 * blue border is what shows keyboard focus.
 */
const SkillCard = styled(Card)`
  display: flex;
  flex-direction: column;
  gap: ${spacing.sm}px;
  min-width: 0;
  padding: ${spacing.xl}px;
  outline: none;
  text-align: start;
  cursor: pointer;

  &:hover {
    background: var(--card-bg-hover);
  }

  &:focus-visible {
    border-color: var(--blue);
  }

  ${CardIcon} {
    margin: 0 0 ${spacing.md}px;
  }
`;

const Name = styled.div`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 600;
  ${oneLine}
`;

/**
 * Cuts the text after two lines. The clamp works only together with the box display, the vertical
 * orientation and the hidden overflow.
 */
const Description = styled.div`
  display: -webkit-box;
  overflow: hidden;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: 1.45;
  overflow-wrap: anywhere;
  -webkit-box-orient: vertical;
  -webkit-line-clamp: 2;
`;

/**
 * The automatic margins centre it in the room that the header and the toolbar leave.
 */
const Empty = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: ${spacing.md}px;
  margin: auto;
  padding: 48px 0;
  color: var(--text-muted);
  text-align: center;
`;

/** What the page needs of a list. */
export type ListedSkills = Pick<
  SkillsList,
  | "search"
  | "isRead"
  | "allSkills"
  | "filteredSkills"
  | "setSearch"
  | "createSkill"
  | "openSkill"
  | "deleteSkill"
  | "init"
  | "close"
>;

export const SkillsTabView = observer(function SkillsTabView({ tab }: { tab: SkillsTab }) {
  // A layout effect runs before the browser paints. What `open` returns is passed on to React, so
  // a function would be called as the clean-up when the tab changes or the view goes.
  useLayoutEffect(() => tab.open(SkillsList), [tab]);
  const { skills } = tab;
  return skills && <SkillsPage skills={skills} isActive={runtime.panes.isActivePaneTab(tab.id)} />;
});

interface SkillsPageProps {
  skills: ListedSkills;
  /** The search field gets the keyboard whenever this becomes true. */
  isActive: boolean;
}

export const SkillsPage = observer(function SkillsPage({ skills, isActive }: SkillsPageProps) {
  const searchField = useRef<HTMLInputElement>(null);

  // Bound to the list object: when another one comes, React closes the old one before it starts
  // the new one.
  useEffect(() => {
    skills.init();
    return () => skills.close();
  }, [skills]);

  // What `takeKeyboard` returns becomes the clean-up of the effect. The field is looked up only
  // when the callback runs.
  useEffect(
    () => (isActive ? takeKeyboard(() => searchField.current?.focus()) : undefined),
    [isActive],
  );

  // Does nothing while the page is not active, so the shortcut does not pull the keyboard out of
  // another pane. The function holds the `isActive` of its render, which is why that is passed as
  // a dependency too.
  const focusSearch = () => isActive && searchField.current?.focus();
  useShortcut("/", focusSearch, { name: t`Focus search` }, [isActive]);

  return (
    <Page data-allow-shell-tab-focus="true">
      <PageHeader>
        <PageTitle>{t`Skills`}</PageTitle>
        <PageDescription>{t`Installed skills that extend your AI's capabilities.`}</PageDescription>
      </PageHeader>
      <Toolbar>
        <SearchField
          ref={searchField}
          value={skills.search}
          placeholder={t`Search skills…`}
          hint={<ShortcutHint combo="/" />}
          onChange={(text) => skills.setSearch(text)}
          onKeyDown={({ key, currentTarget }) => key === "Escape" && currentTarget.blur()}
        />
        <PrimaryButton left={<PlusIcon size={14} />} onClick={() => skills.createSkill()}>
          {t`New skill`}
        </PrimaryButton>
      </Toolbar>
      <SkillCards skills={skills} />
    </Page>
  );
});

const SkillCards = observer(function SkillCards({ skills }: { skills: ListedSkills }) {
  // Until the list has been read, an empty one says nothing; without this line the page could
  // claim that no skills are installed while they are still loading.
  if (!skills.isRead) return null;
  if (skills.filteredSkills.length === 0) {
    // Tells two empty results apart: with five skills and a search that hits none of them this is
    // false, and the advice is to search for something else.
    const hasNone = skills.allSkills.length === 0;
    return (
      <Empty>
        <BrainIcon size={40} weight="fill" />
        <SectionHeading>{hasNone ? t`No skills installed` : t`No matching skills`}</SectionHeading>
        <PageDescription>
          {hasNone
            ? t`Create a skill from a thread or add one to an app.`
            : t`Try a different search term.`}
        </PageDescription>
      </Empty>
    );
  }

  return (
    <Grid>
      {skills.filteredSkills.map((skill) => (
        <ListedSkill key={skill.id} skill={skill} skills={skills} />
      ))}
    </Grid>
  );
});

interface ListedSkillProps {
  /**
   * Derived from the list, so the type of a card's skill follows it.
   */
  skill: ListedSkills["filteredSkills"][number];
  skills: ListedSkills;
}

/**
 * Opening passes the whole skill, deleting only its id. The ref is typed as a button because that
 * is what `as` makes of the card.
 */
function ListedSkill({ skill, skills }: ListedSkillProps) {
  const card = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(card);
  return (
    <ContextMenuTrigger
      items={[{ type: "item", id: "delete", label: t`Delete` }]}
      onSelect={() => skills.deleteSkill(skill.id)}
    >
      <SkillCard as="button" ref={card} onClick={() => skills.openSkill(skill)}>
        <CardIcon>
          <BrainIcon size={18} weight="fill" />
        </CardIcon>
        <Name>{skill.name}</Name>
        <Description>{skill.description}</Description>
      </SkillCard>
    </ContextMenuTrigger>
  );
}
