/** Whether the command key is Command; elsewhere it is Control. */
export function isMacPlatform(): boolean {
  return /mac/i.test(globalThis.navigator?.platform ?? "");
}
