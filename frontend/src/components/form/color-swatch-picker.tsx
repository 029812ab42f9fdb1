/*
 * Draws a captioned row of buttons, one for each entry of a record whose keys are the colors and
 * whose values are their names. A key paints the dot, is what a click reports, and marks the
 * chosen button when it equals the current value. No choice is kept here, so a new one shows only
 * once the caller passes it back.
 */
import styled from "styled-components";
import { type MessageDescriptor, translate } from "#shared/locale/i18n.ts";
import { SecondaryButton } from "../button/button.tsx";
import { spacing } from "../tokens/sizes.ts";
import { FieldCaption, FieldGroup } from "./field-parts.tsx";

const Swatches = styled.div`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.field}px;
`;

/**
 * Without `forced-color-adjust`, a forced color scheme would replace the background, and the dots
 * would look alike.
 */
const Dot = styled.span`
  width: 14px;
  height: 14px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

interface ColorSwatchPickerProps {
  label: string;
  /** With their names, for who doesn't see them. */
  colors: Readonly<Record<string, MessageDescriptor>>;
  /**
   * Compared as plain text: a color written otherwise than its key selects no button.
   */
  value: string;
  onChange: (color: string) => void;
}

export function ColorSwatchPicker({ label, colors, value, onChange }: ColorSwatchPickerProps) {
  return (
    <FieldGroup>
      <FieldCaption>{label}</FieldCaption>
      <Swatches>
        {Object.entries(colors).map(([color, name]) => (
          <SecondaryButton
            key={color}
            square
            selected={color === value}
            aria-label={`${label}: ${translate(name)}`}
            onClick={() => onChange(color)}
          >
            <Dot style={{ background: color }} />
          </SecondaryButton>
        ))}
      </Swatches>
    </FieldGroup>
  );
}
