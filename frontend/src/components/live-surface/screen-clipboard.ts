import type { Disposer } from "#shared/runtime/disposers.ts";

// What is pasted elsewhere in the page is none of a remote screen's business, and what is copied there may not
// take the place of what the user has copied here. So each counts only while the viewer has the keyboard.

export function hasKeyboard(viewer: Element): boolean {
  return viewer.contains(document.activeElement);
}

export function followPastes(viewer: Element, paste: (text: string) => void): Disposer {
  const onPaste = (event: ClipboardEvent) => {
    const text = event.clipboardData?.getData("text/plain");
    if (!text || !hasKeyboard(viewer)) return;
    event.preventDefault();
    event.stopPropagation();
    paste(text);
  };
  // Without a text field the browser may take any element for the target.
  document.addEventListener("paste", onPaste, { capture: true });
  return () => document.removeEventListener("paste", onPaste, { capture: true });
}

export async function takeCopiedText(viewer: Element, text: string): Promise<void> {
  if (!text || !hasKeyboard(viewer)) return;
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // Some browsers let only a press do that.
  }
}
