/*
 * Draws the row in which a new tool policy is put together before it is saved. The draft lives in
 * the ToolPolicyStore and not in the row: tool, conditions and policy are read from the rule prop,
 * and the controls hand their changes to the store, which redraws the row with the new values.
 * Cancel and Save end in the store as well, so the row holds no state of its own.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { policyTools } from "#shared/runtime/control/ai-safety/effective-rules.ts";
import type {
  NewRule,
  ToolPolicyStore,
} from "#shared/runtime/control/ai-safety/tool-policy-store.ts";
import { toolDisplayName } from "#shared/tools/tool-labels.ts";
import { Button, PrimaryButton } from "../../../components/button/button.tsx";
import { CardRow } from "../../../components/page/card.ts";
import { Select } from "../../../components/select/select.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { ConditionsPopover } from "./conditions-popover.tsx";
import { PolicySelect } from "./policy-select.tsx";
import { IconSlot, ToolGroupIcon } from "./tool-group-icon.tsx";

const Row = styled(CardRow)`
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.md}px;
`;

/**
 * Takes the free width of the row. Below 160px the row wraps instead of squeezing the tool list
 * further.
 */
const ToolField = styled.div`
  flex: 1;
  min-width: 160px;
`;

interface NewRuleRowProps {
  policies: ToolPolicyStore;
  rule: NewRule;
}

export const NewRuleRow = observer(function NewRuleRow({ policies, rule }: NewRuleRowProps) {
  // While toolId is empty, the plus icon fills the icon's place and Save stays disabled, so this
  // button can't save a rule without a tool. Cancel works at any time.
  const { toolId, policy, conditions } = rule;
  return (
    <Row role="group" aria-label={t`New rule`}>
      {toolId ? (
        <ToolGroupIcon toolId={toolId} />
      ) : (
        <IconSlot>
          <PlusIcon size={16} />
        </IconSlot>
      )}
      <ToolField>
        <Select
          aria-label={t`Tool`}
          placeholder={t`Select tool…`}
          value={toolId}
          options={policyTools.map((tool) => ({ value: tool, label: toolDisplayName(tool) }))}
          onChange={(tool) => policies.setNewTool(tool)}
        />
      </ToolField>
      <ConditionsPopover
        owner="new"
        toolId={toolId}
        conditions={conditions}
        summary={policies.newConditionsSummary}
        onApply={(applied) => policies.changeNewRule({ conditions: applied })}
      />
      <PolicySelect
        value={policy}
        onChange={(chosen) => policies.changeNewRule({ policy: chosen })}
      />
      <Button onClick={() => policies.cancelCreating()}>{t`Cancel`}</Button>
      <PrimaryButton disabled={!toolId} onClick={() => void policies.saveNewRule()}>
        {t`Save`}
      </PrimaryButton>
    </Row>
  );
});
