/*
 * Supplies the look of the button family in two layers: `buttonStyle` holds the shared layout,
 * size and state rules, and `variantStyles` holds the colours that go on top. button.tsx writes
 * `buttonStyle` first and one variant after it, so a variant wins where both set the same property
 * with equal weight. The measures come from one table, which `shapeStyle` reads by the `$size`
 * prop. The keys of both tables also serve as the types of sizes and variants, so a new entry
 * widens its type by itself.
 */
import { css } from "styled-components";
import { tint } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { spacing } from "../tokens/sizes.ts";

/**
 * Heights, paddings and font sizes are bare numbers that get their px in `shapeStyle`; `radius`
 * carries its own unit, since it goes to `smoothCorners` as it stands.
 */
const buttonSizes = {
  sm: { height: 22, paddingX: 6, fontSize: 12, radius: "8px" },
  md: { height: 28, paddingX: 10, fontSize: 12, radius: "8px" },
  lg: { height: 32, paddingX: 12, fontSize: 13, radius: "11px" },
  xl: { height: 40, paddingX: 12, fontSize: 13, radius: "14px" },
  card: { height: 24, paddingX: 8, fontSize: 12, radius: "9px" },
};

export type ButtonSize = keyof typeof buttonSizes;

/**
 * The `$` marks these as props for styling alone, which styled-components does not pass on to the
 * DOM element.
 */
export interface ButtonShape {
  $size?: ButtonSize;
  $square?: boolean;
  $fullWidth?: boolean;
}

/**
 * The transparent border takes up its 1px from the start, so focus and the variants change only
 * its colour and nothing moves.
 */
export const buttonStyle = css<ButtonShape>`
  display: inline-flex;
  align-items: center;
  flex-shrink: 0;
  gap: ${spacing.field}px;
  border: 1px solid transparent;
  outline: none;
  font-weight: 500;
  white-space: nowrap;
  cursor: default;
  transition: background-color 150ms ease-out, border-color 150ms ease-out, color 150ms ease-out;
  ${({ $size = "md", $square, $fullWidth }) => shapeStyle($size, $square, $fullWidth)}

  &:focus-visible {
    border-color: var(--border-visible);
  }

  &:disabled {
    opacity: 0.5;
    cursor: not-allowed;
  }

  &[data-loading] {
    pointer-events: none;
  }

  /* Unlike a disabled button, it keeps the keyboard. */
  &[aria-disabled="true"] {
    opacity: 0.5;
    pointer-events: none;
  }
`;

function shapeStyle(size: ButtonSize, isSquare?: boolean, isFullWidth?: boolean) {
  const { height, paddingX, fontSize, radius } = buttonSizes[size];
  // Square wins over full width. At `md`, a square button is 28px by 28px without side padding;
  // otherwise it is 28px high with 10px at each side, and as wide as its content or its parent.
  const width = isSquare ? `${height}px` : isFullWidth ? "100%" : "fit-content";
  return css`
    width: ${width};
    min-width: ${isSquare ? width : 0};
    height: ${height}px;
    padding: 0 ${isSquare ? 0 : paddingX}px;
    font-size: ${fontSize}px;
    ${smoothCorners(radius)}
  `;
}

/** Over the page's own background, so that a coloured button has no see-through parts. */
function solid(role: string, percent: number): string {
  // For `--accent` at 88, the mix is 88% accent and 12% `--bg-main`.
  return `color-mix(in srgb, var(${role}) ${percent}%, var(--bg-main))`;
}

/** Inside a card, controls stand out from it by a colour that the card sets. */
const controlBackground = "var(--control-bg, var(--fill-faint))";

/** A selected button of most variants looks as it does under the pointer. */
const activeStates = "&:hover:not(:disabled), &[data-selected]";

/**
 * `default` and `outline` keep selection and hover apart, as the two differ there; a selected
 * `outline` button keeps its background under the pointer, because hover sets none. `danger` has a
 * focus border of its own, which replaces the shared one by coming later.
 */
export const variantStyles = {
  default: css`
    border-color: var(--border);
    background: ${controlBackground};
    color: var(--text-secondary);

    &[data-selected] {
      color: var(--text-primary);
    }

    &:hover:not(:disabled) {
      border-color: var(--border-strong);
      background: var(--accent-soft);
      color: var(--text-primary);
    }
  `,
  outline: css`
    border-color: var(--border);
    background: transparent;
    color: var(--text-secondary);

    &[data-selected] {
      background: ${controlBackground};
      color: var(--text-primary);
    }

    &:hover:not(:disabled) {
      border-color: var(--border-strong);
      color: var(--text-primary);
    }
  `,
  primary: css`
    border-color: var(--border-strong);
    background: ${solid("--accent", 88)};
    color: var(--accent-fg);

    ${activeStates} {
      border-color: var(--border-visible);
      background: ${solid("--accent", 94)};
    }
  `,
  secondary: css`
    border-color: var(--border);
    background: ${controlBackground};
    color: var(--text-primary);

    ${activeStates} {
      background: var(--control-bg-hover, var(--fill-hover));
    }
  `,
  danger: css`
    border-color: ${tint("--error", 0.25)};
    background: ${tint("--error", 0.1)};
    color: var(--error);

    ${activeStates} {
      border-color: ${tint("--error", 0.35)};
      background: ${tint("--error", 0.14)};
    }

    &:focus-visible {
      border-color: ${tint("--error", 0.35)};
    }
  `,
  blue: css`
    background: var(--blue-strong);
    color: var(--on-media-text);

    ${activeStates} {
      background: ${solid("--blue-strong", 88)};
    }
  `,
  plain: css`
    background: transparent;
    color: var(--text-muted);

    ${activeStates} {
      background: var(--accent-soft);
      color: var(--text-primary);
    }
  `,
};

export type ButtonVariant = keyof typeof variantStyles;
