import type { ComponentProps, ReactNode } from "react";
import styled, { type RuleSet } from "styled-components";
import { Spinner } from "../spinner/spinner.tsx";
import {
  type ButtonShape,
  type ButtonSize,
  type ButtonVariant,
  buttonStyle,
  variantStyles,
} from "./button-style.ts";

export interface ButtonProps extends Omit<ComponentProps<"button">, "children"> {
  children?: ReactNode;
  /** Shows a spinner in place of the content, and the text when one is given. */
  loading?: boolean | string;
  square?: boolean;
  fullWidth?: boolean;
  /** The key that presses it; no part of its name. */
  subtitle?: ReactNode;
  left?: ReactNode;
  right?: ReactNode;
  contentAlign?: "center" | "between" | "start";
  selected?: boolean;
  $size?: ButtonSize;
}

const Content = styled.span<{ $isCentred: boolean; $fillsWidth: boolean }>`
  display: inline-flex;
  flex: ${({ $fillsWidth }) => ($fillsWidth ? 1 : "none")};
  align-items: center;
  justify-content: ${({ $isCentred }) => ($isCentred ? "center" : "flex-start")};
  gap: inherit;
  min-width: 0;

  > svg {
    flex: none;
  }
`;

const Subtitle = styled.span`
  opacity: 0.7;
`;

const Right = styled.span`
  display: inline-flex;
  flex: none;
`;

/** Makes one member of the button family from the colours of its states. */
export function createButton(baseStyle: RuleSet<object>, displayName: string) {
  const Element = styled.button<ButtonShape & { $isCentred: boolean }>`
    ${buttonStyle}
    justify-content: ${({ $isCentred }) => ($isCentred ? "center" : "space-between")};
    ${baseStyle}
  `;

  // biome-ignore lint/correctness/noComponentHookFactories: runs at the top of modules only
  function Member({
    children,
    loading = false,
    disabled = false,
    square = false,
    fullWidth = false,
    subtitle,
    left,
    right,
    contentAlign = "center",
    selected = false,
    type = "button",
    ...rest
  }: ButtonProps) {
    const isLoading = Boolean(loading);
    const hasRight = right !== undefined && right !== null && !isLoading;
    const isCentred = contentAlign === "center" || isLoading || square;
    return (
      <Element
        {...rest}
        type={type}
        disabled={disabled || isLoading}
        data-loading={isLoading || undefined}
        data-selected={selected || undefined}
        aria-pressed={selected || undefined}
        $square={square}
        $fullWidth={fullWidth}
        $isCentred={isCentred}
      >
        <Content $isCentred={isCentred} $fillsWidth={fullWidth || contentAlign === "between"}>
          {isLoading ? (
            <>
              <Spinner size={12} color="currentColor" />
              {typeof loading === "string" && <span data-button-loading-label>{loading}</span>}
            </>
          ) : (
            <>
              {left}
              {children}
              {subtitle && <Subtitle aria-hidden>{subtitle}</Subtitle>}
            </>
          )}
        </Content>
        {hasRight && <Right>{right}</Right>}
      </Element>
    );
  }
  Member.displayName = displayName;
  return Member;
}

export const Button = createButton(variantStyles.default, "Button");
export const OutlineButton = createButton(variantStyles.outline, "OutlineButton");
export const PrimaryButton = createButton(variantStyles.primary, "PrimaryButton");
export const SecondaryButton = createButton(variantStyles.secondary, "SecondaryButton");
export const DangerButton = createButton(variantStyles.danger, "DangerButton");
export const BlueButton = createButton(variantStyles.blue, "BlueButton");
export const PlainButton = createButton(variantStyles.plain, "PlainButton");

export const buttonsByVariant: Record<ButtonVariant, typeof Button> = {
  default: Button,
  outline: OutlineButton,
  primary: PrimaryButton,
  secondary: SecondaryButton,
  danger: DangerButton,
  blue: BlueButton,
  plain: PlainButton,
};
