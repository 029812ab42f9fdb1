/*
 * Draws one rule of the policy list: its tool and label on one side, its conditions, policy and
 * removal on the other. The row gets a finished EffectiveRule and works nothing out itself.
 * Changes go to the policies store of the runtime, and the row shows them once its parent passes a
 * new rule object.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { memo } from "react";
import styled from "styled-components";
import {
  type EffectiveRule,
  isOfNoTool,
} from "#shared/runtime/control/ai-safety/effective-rules.ts";
import { securityOf } from "#shared/runtime/control/ai-safety/security-store.ts";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { ConditionsPopover } from "./conditions-popover.tsx";
import { PolicySelect } from "./policy-select.tsx";
import { ToolGroupIcon } from "./tool-group-icon.tsx";

const Frame = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.sm}px ${spacing.md}px;
  min-height: 44px;
  padding: ${spacing.sm}px ${spacing.lg}px;
  border-top: 1px solid var(--border);
`;

/** In a narrow window it leaves the controls to the next line. */
const Label = styled.span`
  display: flex;
  flex: 1 0 auto;
  align-items: center;
  gap: ${spacing.md}px;
  max-width: 100%;
  font-size: ${fontSizes.body}px;
`;

const Muted = styled.span`
  color: var(--text-muted);
`;

/**
 * The automatic margin pushes the controls to the far end, also when they have wrapped to a line
 * of their own.
 */
const Controls = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  margin-inline-start: auto;
`;

/** Keeps its place and tells why nothing can be removed. */
const DimmedMark = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 28px;
  color: var(--text-muted);
  opacity: 0.4;
`;

/** A rule stays the same object until something in it changes, so a change draws only its own row. */
export const RuleRow = memo(function RuleRow({ rule }: { rule: EffectiveRule }) {
  // The row is no observer and is compared by its rule prop alone. A rule changed in place would
  // leave the old values on screen, so the store has to replace the object.
  const { policies } = securityOf(runtime);
  // The id tells the two kinds of rule apart: with one, the row offers a button that removes the
  // rule by that id; without one, it is a default and gets the dimmed mark. The key doesn't depend
  // on this, so it can name the owner of the conditions popover in both cases.
  const { conditions, conditionsSummary, id, key, label, policy, toolId } = rule;
  return (
    <Frame role="group" aria-label={label}>
      <Label>
        <ToolGroupIcon toolId={toolId} />
        {label}
        {isOfNoTool(rule) && <Muted>{t`Covers no call`}</Muted>}
      </Label>
      <Controls>
        <ConditionsPopover
          owner={key}
          toolId={toolId}
          conditions={conditions}
          summary={conditionsSummary}
          onApply={(applied) => void policies.applyConditions(rule, applied)}
        />
        <PolicySelect value={policy} onChange={(chosen) => void policies.setPolicy(rule, chosen)} />
        {id ? (
          <IconButton
            $variant="plain"
            aria-label={t`Remove rule`}
            onClick={() => void policies.removeRule(id)}
          >
            <XIcon size={12} />
          </IconButton>
        ) : (
          <Tooltip content={t`Default rule — override by changing policy`}>
            <DimmedMark>
              <XIcon size={12} />
            </DimmedMark>
          </Tooltip>
        )}
      </Controls>
    </Frame>
  );
});
