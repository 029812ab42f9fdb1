/*
 * Defines the starter categories, the chips that offer them in a primary and a further group, and
 * the surface on which the examples of a category appear.
 */
import { t } from "@lingui/core/macro";

/**
 * `as const` keeps the literal values, from which `PromptCategory` is derived: an entry added here
 * widens that type too.
 */
export const PROMPT_CATEGORIES = {
  BUILD: "build",
  AGENT: "agent",
  WEBSITE: "website",
  MY_COMPUTER: "my-computer",
  AUTOMATE: "automate",
  VIDEO: "video",
  IMAGE: "image",
  SLIDES: "slides",
  SPREADSHEET: "spreadsheet",
  AUDIO: "audio",
  DOCUMENT: "document",
  CHART: "chart",
} as const;

export type PromptCategory = (typeof PROMPT_CATEGORIES)[keyof typeof PROMPT_CATEGORIES];

/** Cards with a picture, or rows with an icon. */
export type StarterSurface = "gallery" | "list";

export interface StarterChip {
  id: PromptCategory;
  label: string;
  icon?: "rocket" | "window" | "robot" | "sparkle";
  badge?: "new";
}

export function starterSurfaceFor(id: PromptCategory): StarterSurface {
  return ["website", "agent", "video", "image", "slides"].includes(id) ? "gallery" : "list";
}

/**
 * A function and not a constant, so that the labels are translated at each call.
 */
export function primaryStarterChips(): StarterChip[] {
  return [
    { id: "build", label: t`App`, icon: "rocket" },
    { id: "website", label: t`Website`, icon: "window" },
    { id: "agent", label: t`AI agent`, icon: "robot", badge: "new" },
    { id: "automate", label: t`Automation`, icon: "sparkle" },
  ];
}

export function moreStarterChips(): StarterChip[] {
  return [
    { id: "image", label: t`Image` },
    { id: "video", label: t`Video` },
    { id: "my-computer", label: t`Use computer` },
    { id: "slides", label: t`Slides` },
    { id: "spreadsheet", label: t`Spreadsheet` },
    { id: "audio", label: t`Audio` },
    { id: "document", label: t`Document` },
    { id: "chart", label: t`Chart` },
  ];
}

/**
 * Membership follows from the chips themselves, so a chip added there counts at once: "chart"
 * gives true, "build" false.
 */
export function isMoreStarterCategory(id: PromptCategory): boolean {
  return moreStarterChips().some((chip) => chip.id === id);
}
