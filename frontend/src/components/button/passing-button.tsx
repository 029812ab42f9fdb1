import { useRef } from "react";
import { useFocusNeighbor } from "../use-focus-neighbor.ts";
import { type ButtonProps, buttonsByVariant } from "./button.tsx";
import type { ButtonVariant } from "./button-style.ts";

interface PassingButtonProps extends Omit<ButtonProps, "ref"> {
  $variant?: ButtonVariant;
  /** Selects what has the keyboard next, where each stands in a row of its own; else that is the button beside it. */
  next?: string;
}

/** Goes with what it removes, and passes the keyboard on. */
export function PassingButton({ next, $variant = "outline", ...rest }: PassingButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(button, next);
  const Member = buttonsByVariant[$variant];
  return <Member {...rest} ref={button} />;
}
