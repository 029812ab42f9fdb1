/*
 * Lists the skills, with a search by name, a choice between always active and conditional ones,
 * and a button for a new skill. SkillsCatalog has the customize store open the list, and
 * SkillsView draws it once it is there. The list object holds the search, the filter, the counts
 * and the filtered result, so the components keep no state of their own and send each change back
 * to it.
 */
import { t } from "@lingui/core/macro";
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import styled from "styled-components";
import { type SkillEntry, SkillsList } from "#shared/runtime/apps/customize/skills-list.ts";
import { Button } from "../../../components/button/button.tsx";
import { CatalogListRow } from "../../../components/catalog/catalog-list-row.tsx";
import { SegmentedControl } from "../../../components/form/segmented-control.tsx";
import { SlashSearchInput } from "../../../components/form/slash-search-input.tsx";
import { ContextMenuTrigger } from "../../../components/menu/native-menu-triggers.tsx";
import { tint } from "../../../components/tokens/colors.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { runtime } from "../../../runtime.ts";
import { ItemGrid, ItemListBar, NoItems } from "../item-list.ts";

const SkillIcon = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 44px;
  height: 44px;
  background: ${tint("--purple", 0.15)};
  color: var(--purple);
  ${smoothCorners("14px")}
`;

/** The section "Skills" of "Customize". */
export const SkillsCatalog = observer(function SkillsCatalog() {
  // Passes the class itself, and the store supplies the list as customize.skills. What openSkills
  // returns goes to React as the effect's cleanup, so the arrow must keep returning it.
  useLayoutEffect(() => runtime.customize.openSkills(SkillsList), []);
  const { skills } = runtime.customize;
  // Nothing is drawn until the list exists, which lets SkillsView and its effect count on having
  // one.
  return skills && <SkillsView skills={skills} />;
});

const SkillsView = observer(function SkillsView({ skills }: { skills: SkillsList }) {
  // Pairs each init with a close, both on leaving the section and when another list object takes
  // this one's place.
  useLayoutEffect(() => {
    skills.init();
    return () => skills.close();
  }, [skills]);

  // An empty result gets its message only once isRead is set. Before that the space stays blank,
  // so "No skills installed yet." doesn't flash up while the skills are still being read.
  const { alwaysActiveCount, conditionalCount, filter, filteredSkills, search } = skills;
  return (
    <>
      <SlashSearchInput
        autoFocus
        value={search}
        placeholder={t`Search skills by name`}
        onChange={(text) => skills.setSearch(text)}
      />
      <ItemListBar>
        <SegmentedControl
          options={[
            { id: "always", label: t`Always active`, count: alwaysActiveCount },
            { id: "conditional", label: t`Conditional`, count: conditionalCount },
          ]}
          value={filter}
          onChange={(chosen) => skills.setFilter(chosen)}
        />
        <Button $size="lg" left={<PlusIcon size={14} />} onClick={() => skills.createSkill()}>
          {t`New skill`}
        </Button>
      </ItemListBar>
      {filteredSkills.length > 0 ? (
        <ItemGrid>
          {filteredSkills.map((skill) => (
            <SkillRow key={skill.id} skill={skill} skills={skills} />
          ))}
        </ItemGrid>
      ) : (
        skills.isRead && (
          <NoItems>
            <BrainIcon size={40} weight="fill" />
            {whyNone(skills)}
          </NoItems>
        )
      )}
    </>
  );
});

interface SkillRowProps {
  skill: SkillEntry;
  skills: SkillsList;
}

/**
 * The context menu has a single item, so onSelect deletes without looking at the id it is given. A
 * second item would need that check first.
 */
const SkillRow = observer(function SkillRow({ skill, skills }: SkillRowProps) {
  return (
    <ContextMenuTrigger
      items={[{ type: "item", id: "delete", label: t`Delete` }]}
      onSelect={() => skills.deleteSkill(skill.id)}
    >
      <div>
        <CatalogListRow
          leading={
            <SkillIcon>
              <BrainIcon size={22} weight="fill" />
            </SkillIcon>
          }
          title={skill.name}
          subtitle={skill.description}
          onClick={() => skills.openSkill(skill)}
        />
      </div>
    </ContextMenuTrigger>
  );
});

/**
 * The order goes from the widest reason to the narrowest. With no skills at all, a search or
 * filter isn't to blame, and a search is named before the filter, although both may have narrowed
 * the list.
 */
function whyNone({ allSkills, filter, search }: SkillsList): string {
  if (allSkills.length === 0) return t`No skills installed yet.`;
  // Blanks alone don't count as a search, so the message then falls to the filter.
  if (search.trim()) return t`No skills match your search.`;
  return filter === "always" ? t`No always-active skills yet.` : t`No conditional skills yet.`;
}
