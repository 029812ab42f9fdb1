import styled from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import { CountPill } from "./count-pill.ts";

const sizes = {
  compact: {
    padding: 2,
    outerRadius: 6,
    height: 22,
    paddingX: 8,
    radius: 4,
    fontSize: 11,
    weight: 500,
  },
  small: {
    padding: 3,
    outerRadius: 10,
    height: 26,
    paddingX: 10,
    radius: 7,
    fontSize: 12,
    weight: 600,
  },
  default: {
    padding: 4,
    outerRadius: 13,
    height: 30,
    paddingX: 14,
    radius: 9,
    fontSize: 13,
    weight: 600,
  },
};

type SegmentedSize = keyof typeof sizes;

const Row = styled.div<{ $size: SegmentedSize }>`
  display: inline-flex;
  flex-wrap: wrap;
  padding: ${({ $size }) => sizes[$size].padding}px;
  background: var(--fill-subtle);
  ${({ $size }) => smoothCorners(`${sizes[$size].outerRadius}px`)}
`;

const Segment = styled.button<{ $size: SegmentedSize }>`
  display: inline-flex;
  align-items: center;
  gap: 6px;
  height: ${({ $size }) => sizes[$size].height}px;
  padding: 0 ${({ $size }) => sizes[$size].paddingX}px;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-secondary);
  font-size: ${({ $size }) => sizes[$size].fontSize}px;
  font-weight: ${({ $size }) => sizes[$size].weight};
  white-space: nowrap;
  ${({ $size }) => smoothCorners(`${sizes[$size].radius}px`)}

  &:has(${CountPill}) {
    padding-right: 8px;
  }

  &:hover:not(:disabled),
  &:focus-visible {
    color: var(--text-primary);
  }

  &:focus-visible {
    box-shadow: inset 0 0 0 1px var(--border-visible);
  }

  &[aria-pressed="true"] {
    background: var(--tab-fill-current);
    color: var(--text-primary);
  }

  &:disabled {
    opacity: 0.5;
    cursor: not-allowed;
  }
`;

export interface SegmentedOption<Id extends string = string> {
  id: Id;
  label: string;
  /** Shown in a pill when it is above 0. */
  count?: number;
  disabled?: boolean;
  /** Explains the choice. */
  tooltip?: string;
}

interface SegmentedControlProps<Id extends string> {
  options: readonly SegmentedOption<Id>[];
  value: Id;
  onChange: (id: Id) => void;
  size?: SegmentedSize;
}

export function SegmentedControl<Id extends string>({
  options,
  value,
  onChange,
  size = "default",
}: SegmentedControlProps<Id>) {
  return (
    <Row $size={size}>
      {options.map(({ id, label, count = 0, disabled, tooltip }) => {
        const segment = (
          <Segment
            key={id}
            type="button"
            $size={size}
            disabled={disabled}
            aria-pressed={id === value}
            onClick={() => onChange(id)}
          >
            {label}
            {count > 0 && <CountPill>{count}</CountPill>}
          </Segment>
        );
        if (!tooltip) return segment;
        return (
          <Tooltip key={id} content={tooltip} side="bottom">
            {segment}
          </Tooltip>
        );
      })}
    </Row>
  );
}
