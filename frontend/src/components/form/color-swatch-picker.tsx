import styled from "styled-components";
import { SecondaryButton } from "../button/button.tsx";
import { spacing } from "../tokens/sizes.ts";
import { FieldCaption, FieldGroup } from "./field-parts.tsx";

const Swatches = styled.div`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.field}px;
`;

const Dot = styled.span`
  width: 14px;
  height: 14px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

interface ColorSwatchPickerProps {
  label: string;
  colors: readonly string[];
  value: string;
  onChange: (color: string) => void;
}

export function ColorSwatchPicker({ label, colors, value, onChange }: ColorSwatchPickerProps) {
  return (
    <FieldGroup>
      <FieldCaption>{label}</FieldCaption>
      <Swatches>
        {colors.map((color) => (
          <SecondaryButton
            key={color}
            square
            selected={color === value}
            aria-label={`${label}: ${color}`}
            onClick={() => onChange(color)}
          >
            <Dot style={{ background: color }} />
          </SecondaryButton>
        ))}
      </Swatches>
    </FieldGroup>
  );
}
