/*
 * Draws a button of the chosen variant as a square, unless the caller passes another value for
 * `square`.
 */
import { type ButtonProps, buttonsByVariant } from "./button.tsx";
import type { ButtonVariant } from "./button-style.ts";

interface IconButtonProps extends ButtonProps {
  $variant?: ButtonVariant;
}

export function IconButton({ $variant = "outline", ...rest }: IconButtonProps) {
  const Member = buttonsByVariant[$variant];
  return <Member square {...rest} />;
}
