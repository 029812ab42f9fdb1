import type { ComponentProps } from "react";
import styled from "styled-components";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";

const looks = {
  plain: { background: "transparent", color: "var(--text-secondary)" },
  primary: { background: "var(--text-primary)", color: "var(--bg-main)" },
  accent: { background: "var(--accent)", color: "var(--accent-fg)" },
  blue: { background: "var(--blue-strong)", color: "var(--on-media-text)" },
  green: { background: "var(--success)", color: "var(--on-media-text)" },
};

export type RoundButtonLook = keyof typeof looks;

const Circle = styled.button<{ $look: RoundButtonLook }>`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 32px;
  height: 32px;
  padding: 0;
  border: none;
  border-radius: 50%;
  ${({ $look }) => looks[$look]}
  transition: background-color 150ms ease-out, opacity 150ms ease-out;

  &:hover:not(:disabled) {
    ${({ $look }) => ($look === "plain" ? "background: var(--fill-hover);" : "opacity: 0.85;")}
  }

  &:focus-visible {
    outline: 1px solid var(--border-visible);
    outline-offset: 2px;
  }

  &:disabled {
    opacity: 0.5;
  }
`;

interface RoundButtonProps extends ComponentProps<"button"> {
  /** Its name and its tooltip. */
  label: string;
  shortcut?: string;
  look?: RoundButtonLook;
}

/** A button of the composer's toolbar. A press leaves the caret in the text. */
export function RoundButton({ label, shortcut, look = "plain", ...rest }: RoundButtonProps) {
  return (
    <Tooltip content={label} shortcut={shortcut}>
      <Circle
        type="button"
        aria-label={label}
        $look={look}
        onMouseDown={(event) => event.preventDefault()}
        {...rest}
      />
    </Tooltip>
  );
}
