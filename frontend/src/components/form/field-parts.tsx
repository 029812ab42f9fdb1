/*
 * Holds the parts from which forms build their fields: a label that wraps one control, a plain
 * column with a caption for groups of controls, and the line for an error. None of them keeps
 * state or knows the value of the field.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { bodyLineHeight, fontSizes, spacing } from "../tokens/sizes.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";

/**
 * A real label element around text and control, so the two belong together without an id.
 */
const Label = styled.label`
  display: flex;
  flex-direction: column;
  align-items: flex-start;
  gap: ${spacing.md}px;
`;

const LabelText = styled.span`
  color: var(--text-secondary);
  font-size: 12px;
  font-weight: 500;
`;

const ExplainedText = styled(LabelText)`
  cursor: help;
  text-decoration: underline dashed;
  text-underline-offset: 3px;
`;

interface FieldLabelProps {
  label: string;
  /** Explains the field. */
  tooltip?: string;
  children: ReactNode;
}

/** Stands above its field; a click on it goes there. */
export function FieldLabel({ label, tooltip, children }: FieldLabelProps) {
  return (
    <Label>
      {tooltip ? (
        <Tooltip content={tooltip} delayDuration={100}>
          <ExplainedText>{label}</ExplainedText>
        </Tooltip>
      ) : (
        <LabelText>{label}</LabelText>
      )}
      {children}
    </Label>
  );
}

/** A label, its field and a caption. */
export const FieldGroup = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.field}px;
`;

/**
 * A div and not a label: it can head a group of several buttons, none of which a click on it
 * should press.
 */
export const FieldCaption = styled.div`
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  font-weight: 500;
  line-height: ${bodyLineHeight};
  user-select: none;
`;

export const FieldError = styled.div`
  color: var(--error);
  font-size: 12px;
`;
