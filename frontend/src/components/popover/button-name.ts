/** Names a popover, which has a role but most often no title, after the button that has opened it. */
export function buttonName(button: HTMLElement | null): string | undefined {
  return button?.ariaLabel ?? button?.textContent?.trim() ?? undefined;
}
