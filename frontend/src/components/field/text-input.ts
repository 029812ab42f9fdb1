import styled from "styled-components";
import { type ControlSize, controlSizeStyle, controlSizes } from "../tokens/sizes.ts";
import { filledFieldStyle } from "./field-style.ts";

export const TextInput = styled.input<{ $size?: ControlSize }>`
  width: 100%;
  min-width: 0;
  color: var(--text-primary);
  ${filledFieldStyle}
  ${({ $size }) => controlSizeStyle($size)}

  &::placeholder {
    color: var(--text-muted);
  }

  &:disabled,
  &[aria-disabled="true"] {
    opacity: 0.6;
    cursor: not-allowed;
  }
`;

export const TextArea = styled.textarea`
  --field-radius: ${controlSizes.md.radius};
  width: 100%;
  min-height: 104px;
  padding: 10px 12px;
  color: var(--text-primary);
  font-size: 13px;
  line-height: 1.45;
  resize: vertical;
  ${filledFieldStyle}
`;
