import { onTestFinished } from "vitest";
import type { ShellBridge } from "../../../types/shell-bridge.ts";

/**
 * Puts a shell behind the page until the test ends. It has just the families that it is given; each
 * family is a class in a file beside this one, with what a test needs to play the shell's part.
 *
 *     const { accounts } = installMemoryBridge({ accounts: new MemoryAccounts() });
 */
export function installMemoryBridge<Families extends ShellBridge>(families: Families): Families {
  const before = window.tovane;
  window.tovane = { ...before, ...families };
  onTestFinished(() => {
    window.tovane = before;
  });
  return families;
}
