import type { ReactNode } from "react";
import { foldLetters } from "#shared/fold-letters.ts";

export interface SelectOption {
  /** Unique within the list. */
  value: string;
  label: string;
  subtitle?: string;
  icon?: ReactNode;
  tooltip?: string;
  disabled?: boolean;
}

/** An option as plain data, which a panel can be sent. */
export interface SelectPanelOption extends Omit<SelectOption, "icon"> {
  iconMarkup?: string;
}

export function isChosen(option: { value: string }, chosen: string | readonly string[]): boolean {
  return typeof chosen === "string" ? chosen === option.value : chosen.includes(option.value);
}

/** The markup of each option's icon stands at the option's place. */
export function toSelectPanelOptions(
  options: readonly SelectOption[],
  iconMarkups: readonly string[],
): SelectPanelOption[] {
  return options.map(({ icon: _, ...option }, index) => ({
    ...option,
    iconMarkup: iconMarkups[index] || undefined,
  }));
}

export function filterOptions(
  options: readonly SelectPanelOption[],
  search: string,
): readonly SelectPanelOption[] {
  const query = foldLetters(search).trim();
  if (!query) return options;
  return options.filter(({ label, value, subtitle = "" }) =>
    [label, value, subtitle].some((text) => foldLetters(text).includes(query)),
  );
}

/** The next option in a direction that can be chosen, round the ends; the first without a start. */
export function nextEnabled(
  options: readonly SelectPanelOption[],
  from: number,
  step: 1 | -1,
): number {
  const { length } = options;
  for (let distance = 1; distance <= length; distance++) {
    const index = (from + step * distance + length * distance) % length;
    if (!options[index]?.disabled) return index;
  }
  return Math.max(0, from);
}
