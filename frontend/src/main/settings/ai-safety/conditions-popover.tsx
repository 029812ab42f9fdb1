import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { observer } from "mobx-react-lite";
import { type PointerEvent, useRef } from "react";
import { createPortal } from "react-dom";
import styled from "styled-components";
import { policyFieldsOf } from "#shared/runtime/control/ai-safety/condition-fields.ts";
import type { Conditions } from "#shared/runtime/control/ai-safety/conditions.ts";
import { securityOf } from "#shared/runtime/control/ai-safety/security-store.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { PlainButton } from "../../../components/button/button.tsx";
import {
  ButtonPopover,
  ButtonPopoverContent,
  PopoverButton,
} from "../../../components/popover/button-popover.tsx";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { runtime } from "../../../runtime.ts";
import { tabRing } from "../../tab-ring.ts";
import { ConditionsPanel } from "./conditions-panel.tsx";

const Trigger = styled(PlainButton)`
  min-width: 0;
  max-width: 240px;
  color: var(--text-muted);

  &[data-has-conditions] {
    color: var(--text-primary);
  }

  /* A long summary gives way to the caret. */
  > span {
    flex: 0 1 auto;
  }

  > span > span {
    ${oneLine}
  }

  svg {
    flex: none;
  }
`;

/** Just below the popover, over all else. */
const Backdrop = styled.div`
  position: fixed;
  z-index: 2000;
  inset: 0;
`;

interface ConditionsPopoverProps {
  /** Names the rule among all that can be edited. */
  owner: string;
  toolId: string;
  conditions: Conditions;
  summary: string;
  onApply(conditions: Conditions): void;
}

/** Shows which calls a rule covers, and changes that. Nothing for a tool whose calls are all alike. */
export const ConditionsPopover = observer(function ConditionsPopover(
  props: ConditionsPopoverProps,
) {
  const { owner, toolId, conditions, summary, onApply } = props;
  const { policies } = securityOf(runtime);
  const panel = useRef<HTMLDivElement>(null);
  const draft = narrowed(() => {
    const { conditionDraft } = policies;
    return conditionDraft?.owner === owner ? conditionDraft : null;
  });
  if (policyFieldsOf(toolId).length === 0) return null;

  const close = () => policies.closeConditions();
  const pressOutside = (event: PointerEvent) => {
    event.preventDefault();
    // The press closes an open list of the panel first.
    if (!panel.current?.querySelector('[aria-expanded="true"]')) close();
  };
  return (
    <ButtonPopover
      open={draft !== null}
      onOpenChange={(open) => (open ? policies.editConditions(owner, toolId, conditions) : close())}
    >
      <PopoverButton>
        <Trigger
          aria-label={t`Conditions: ${summary}`}
          title={summary}
          data-has-conditions={conditions?.length ? "" : undefined}
        >
          <span>{summary}</span>
          <CaretDownIcon size={10} weight="bold" />
        </Trigger>
      </PopoverButton>
      {draft && createPortal(<Backdrop onPointerDown={pressOutside} />, document.body)}
      <ButtonPopoverContent
        ref={panel}
        side="bottom"
        align="start"
        sideOffset={4}
        collisionPadding={8}
        aria-label={t`Conditions`}
        {...tabRing}
        onInteractOutside={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
      >
        {draft && (
          <ConditionsPanel
            draft={draft}
            onApply={() => {
              onApply(draft.conditions);
              close();
            }}
          />
        )}
      </ButtonPopoverContent>
    </ButtonPopover>
  );
});
