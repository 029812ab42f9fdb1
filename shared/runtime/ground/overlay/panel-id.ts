let lastNumber = 0;

/** An id that no other panel of this window has had. */
export function makePanelId(prefix: string): string {
  lastNumber++;
  return `${prefix}-${lastNumber}-${Date.now().toString(36)}`;
}
