// Extensions know tabs by numbers. Every process gives a tab the same one, unless two tabs would share it.

const numbers = new Map<string, number>();
const tabs = new Map<number, string>();

/** From 1 to 2147483646, and the same for as long as the process lives. */
export function chromeTabIdFor(browserTabId: string): number {
  const known = numbers.get(browserTabId);
  if (known !== undefined) return known;
  let number = chromeTabIdHash(browserTabId);
  while (tabs.has(number)) number = (number + 1) % 2147483647 || 1;
  numbers.set(browserTabId, number);
  tabs.set(number, browserTabId);
  return number;
}

/** Undefined for a number that no tab has got yet. */
export function browserTabIdForChromeTabId(number: number): string | undefined {
  return tabs.get(number);
}

/** 32-bit FNV-1a over whole UTF-16 code units. */
function chromeTabIdHash(text: string): number {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  }
  return (hash >>> 0) % 2147483647 || 1;
}
