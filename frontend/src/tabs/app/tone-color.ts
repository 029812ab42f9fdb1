/*
 * Gives the CSS colour of a status tone; the Record type makes the compiler demand all tones.
 */
import type { StatusTone } from "#shared/runtime/apps/app-tab/releases/status-tone.ts";

const colors: Record<StatusTone, string> = {
  neutral: "var(--text-secondary)",
  orange: "var(--orange)",
  red: "var(--error)",
  blue: "var(--blue)",
  green: "var(--success)",
};

export function toneColor(tone: StatusTone): string {
  return colors[tone];
}
