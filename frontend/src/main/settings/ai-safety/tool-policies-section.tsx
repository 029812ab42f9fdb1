/*
 * Puts together the section for tool policies: a filter, the row for a new rule and the grouped
 * list of rules. The parts read from one ToolPolicyStore, so text typed in the filter reaches the
 * list through the store and not through props. They are observers of their own, and typing there
 * needn't redraw the whole section.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { RuleGroup } from "#shared/runtime/control/ai-safety/effective-rules.ts";
import { securityOf } from "#shared/runtime/control/ai-safety/security-store.ts";
import type { ToolPolicyStore } from "#shared/runtime/control/ai-safety/tool-policy-store.ts";
import { toolGroupLabel } from "#shared/tools/tool-group-labels.ts";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { SearchField } from "../../../components/form/search-field.tsx";
import { ShowMoreList } from "../../../components/form/show-more-list.tsx";
import { Card } from "../../../components/page/card.ts";
import { InfoCallout } from "../../../components/page/info.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { Section } from "../section.tsx";
import { NewRuleRow } from "./new-rule-row.tsx";
import { RuleRow } from "./rule-row.tsx";

/** Of groups and rules together. A list this short needs no filter either. */
const shownAtFirst = 8;

/**
 * The first child drops its top line, as nothing stands above it in the card. A button at the end,
 * which lets the list show more, is stretched over the whole width.
 */
const List = styled(Card)`
  overflow: hidden;

  > :first-child {
    border-top: 0;
  }

  > button:last-child {
    width: 100%;
    padding: ${spacing.md}px;
    border-top: 1px solid var(--border);
  }
`;

/**
 * The heading draws the line above its group, and the row right after it loses its own, so none
 * comes between a heading and its first rule.
 */
const GroupHeader = styled.div`
  padding: ${spacing.lg}px ${spacing.lg}px ${spacing.sm}px;
  border-top: 1px solid var(--border);
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  font-weight: 500;

  & + * {
    border-top: 0;
  }
`;

/** Says for each tool of the agent whether its calls run, ask first or are refused. */
export const ToolPoliciesSection = observer(function ToolPoliciesSection() {
  const { policies } = securityOf(runtime);
  // Set while a new rule is being written. The add button is gone for that time, so a second draft
  // can't be started over the first.
  const { newRule } = policies;
  return (
    <Section
      title={t`Tool Policies`}
      description={t`Control which tools require approval. Click conditions to add fine-grained rules.`}
      action={
        !newRule && (
          <IconButton aria-label={t`Add rule`} onClick={() => policies.startCreating()}>
            <PlusIcon size={14} />
          </IconButton>
        )
      }
    >
      <RuleFilter policies={policies} />
      {newRule && <NewRuleRow policies={policies} rule={newRule} />}
      <RuleList policies={policies} />
    </Section>
  );
});

interface PoliciesProps {
  policies: ToolPolicyStore;
}

const RuleFilter = observer(function RuleFilter({ policies }: PoliciesProps) {
  // With eight rules there is no field, with nine there is. Headings don't count here, though they
  // do count towards the cap in RuleList.
  if (policies.rules.length <= shownAtFirst) return null;
  return (
    <SearchField
      value={policies.filter}
      placeholder={t`Filter policies…`}
      onChange={(text) => policies.setFilter(text)}
    />
  );
});

const RuleList = observer(function RuleList({ policies }: PoliciesProps) {
  // An empty list has two causes, told apart by the filter text: nothing matches it, or there are
  // no tools to begin with.
  const { filter, groups } = policies;
  if (groups.length === 0) {
    return (
      <InfoCallout>
        {filter ? t`No policies match your filter.` : t`No tools available.`}
      </InfoCallout>
    );
  }
  // A filter lifts the cap, so that no match stays hidden. Headings and rules form one flat list
  // for the cap to count: of two groups with five rules each, the first eight entries are a
  // heading, five rules, the second heading and one rule.
  return (
    <List>
      <ShowMoreList cap={filter ? Number.POSITIVE_INFINITY : shownAtFirst}>
        {groups.flatMap(({ group, rules }) => [
          <GroupHeader key={group}>{groupLabel(group)}</GroupHeader>,
          ...rules.map((rule) => <RuleRow key={rule.key} rule={rule} />),
        ])}
      </ShowMoreList>
    </List>
  );
});

/**
 * The group "other" is named here, which leaves toolGroupLabel with the real tool groups.
 */
function groupLabel(group: RuleGroup["group"]): string {
  return group === "other" ? t`Other` : toolGroupLabel(group);
}
