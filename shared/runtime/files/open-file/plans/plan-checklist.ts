export interface PlanChecklistItem {
  label: string;
  checked: boolean;
}

export interface PlanProgress {
  checked: number;
  total: number;
  /** The first item that is still open. */
  currentPhase: string | null;
}

/** An indented item is a detail of the one above it, and does not count. */
const itemMark = /^-\s*\[(x|\s*)\]/i;

export function planChecklistItems(planText: string): PlanChecklistItem[] {
  return planText.split("\n").flatMap((line) => {
    const [mark, tick = ""] = itemMark.exec(line) ?? [];
    if (!mark) return [];
    const label = line.slice(mark.length).replaceAll("**", "").trim();
    return { label, checked: tick.trim() !== "" };
  });
}

export function planChecklistProgress(planText: string): PlanProgress {
  const items = planChecklistItems(planText);
  return {
    checked: items.filter(({ checked }) => checked).length,
    total: items.length,
    currentPhase: items.find(({ checked }) => !checked)?.label ?? null,
  };
}
