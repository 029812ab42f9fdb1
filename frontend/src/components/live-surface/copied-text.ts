export function hasKeyboard(viewer: Element): boolean {
  return viewer.contains(document.activeElement);
}

/**
 * Brings here what was copied on a screen. While the user is elsewhere that was somebody else, and it may not take
 * the place of what the user has copied here.
 */
export async function takeCopiedText(viewer: Element, text: string): Promise<void> {
  if (!text || !hasKeyboard(viewer)) return;
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // Some browsers let only a press do that.
  }
}
