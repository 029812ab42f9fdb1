/*
 * Decides what a click does at each end of a chip: the left one depends on the icon alone, the
 * right one on whether the tab is pinned or closable.
 */
import type { TabIcon } from "#shared/runtime/ground/icons/tab-icon.ts";

interface TabItemActions {
  leftIconAction: "toggle-audio" | null;
  rightSlot: "unpin" | "close" | "none";
}

/** What can be clicked at the two ends of a chip. */
export function tabItemActions(
  icon: TabIcon,
  canClose: boolean,
  isPinned: boolean,
): TabItemActions {
  const hasSound = icon.kind === "static" && (icon.icon === "audio" || icon.icon === "muted");
  const leftIconAction = hasSound ? "toggle-audio" : null;
  // Being pinned wins: `canClose` is not looked at then.
  if (isPinned) return { leftIconAction, rightSlot: "unpin" };
  return { leftIconAction, rightSlot: canClose ? "close" : "none" };
}
