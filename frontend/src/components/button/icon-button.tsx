import {
  BlueButton,
  Button,
  type ButtonProps,
  DangerButton,
  OutlineButton,
  PlainButton,
  PrimaryButton,
  SecondaryButton,
} from "./button.tsx";
import type { ButtonVariant } from "./button-style.ts";

const members = {
  default: Button,
  outline: OutlineButton,
  primary: PrimaryButton,
  secondary: SecondaryButton,
  danger: DangerButton,
  blue: BlueButton,
  plain: PlainButton,
} satisfies Record<ButtonVariant, unknown>;

interface IconButtonProps extends ButtonProps {
  $variant?: ButtonVariant;
}

export function IconButton({ $variant = "outline", ...rest }: IconButtonProps) {
  const Member = members[$variant];
  return <Member square {...rest} />;
}
