import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import styled from "styled-components";
import {
  type ConditionDraft,
  listedValues,
} from "#shared/runtime/control/ai-safety/condition-draft.ts";
import type { ConditionOperator } from "#shared/types/tool-policy.ts";
import { PlainButton, PrimaryButton } from "../../../components/button/button.tsx";
import { PassingButton } from "../../../components/button/passing-button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import {
  PopoverButtons,
  PopoverFields,
  PopoverForm,
  PopoverTitle,
} from "../../../components/popover/anchored-popover.tsx";
import { Select } from "../../../components/select/select.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";

const Panel = styled(PopoverForm)`
  width: min(528px, 100vw - 16px);
`;

const Rows = styled(PopoverFields)`
  gap: ${spacing.md}px;
`;

const Row = styled.div`
  display: grid;
  grid-template-columns: 44px 1.2fr 1fr 1.2fr auto;
  align-items: center;
  gap: ${spacing.md}px;
`;

const Prefix = styled.span`
  color: var(--text-muted);
  font-size: 12px;
`;

const AddButton = styled(PlainButton)`
  grid-column: 2 / -1;
`;

interface ConditionsPanelProps {
  draft: ConditionDraft;
  onApply(): void;
}

export const ConditionsPanel = observer(function ConditionsPanel(props: ConditionsPanelProps) {
  const { draft, onApply } = props;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (draft.canApply) onApply();
  };
  return (
    <Panel onSubmit={submit}>
      <Rows>
        <PopoverTitle>{t`Conditions`}</PopoverTitle>
        {draft.rows.map((_, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a condition is nothing but its place and its values
          <ConditionRow key={index} draft={draft} index={index} />
        ))}
        {draft.nextField && (
          <Row>
            <Prefix>{prefixOf(draft.rows.length)}</Prefix>
            <AddButton onClick={() => draft.add()}>
              <PlusIcon size={12} />
              {t`Add condition`}
            </AddButton>
          </Row>
        )}
      </Rows>
      <PopoverButtons>
        <PlainButton onClick={() => draft.clear()}>{t`Clear all`}</PlainButton>
        <PrimaryButton type="submit" disabled={!draft.canApply}>{t`Apply`}</PrimaryButton>
      </PopoverButtons>
    </Panel>
  );
});

interface ConditionRowProps {
  draft: ConditionDraft;
  index: number;
}

const ConditionRow = observer(function ConditionRow({ draft, index }: ConditionRowProps) {
  const row = draft.rows[index];
  if (!row) return null;
  const values = draft.valueOptions(row);
  // In the page itself: a list above the window would lie outside of the popover.
  const select = { useBrowserOverlay: false, searchThreshold: 8 };
  return (
    <Row>
      <Prefix>{prefixOf(index)}</Prefix>
      <Select
        {...select}
        aria-label={t`Field`}
        value={row.field}
        options={draft.fieldOptions(row)}
        onChange={(field) => draft.setField(index, field)}
      />
      <Select
        {...select}
        aria-label={t`Operator`}
        value={row.op}
        options={draft.operatorOptions(row)}
        onChange={(op) => draft.setOperator(index, op as ConditionOperator)}
      />
      {values.length > 0 ? (
        <Select
          {...select}
          aria-label={t`Value`}
          value={row.op === "oneOf" ? listedValues(row.value) : row.value}
          options={values}
          onChange={(value) => draft.chooseValue(index, value)}
        />
      ) : (
        <TextInput
          aria-label={t`Value`}
          placeholder={t`value…`}
          value={row.value}
          onChange={({ target }) => draft.change(index, { value: target.value })}
        />
      )}
      <PassingButton
        square
        next="button"
        $variant="plain"
        aria-label={t`Remove condition`}
        onClick={() => draft.remove(index)}
      >
        <XIcon size={12} />
      </PassingButton>
    </Row>
  );
});

function prefixOf(index: number): string {
  return index === 0 ? t`Where` : t`And`;
}
