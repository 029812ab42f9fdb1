import { createRequire } from "node:module";
import { join, resolve } from "node:path";
import type { KeyHook } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { Shell } from "../shell.ts";

/** macOS alone has it. What an older one lacks is missing. */
export interface Flagsmon {
  start: unknown;
  /** Answers whether the user lets the program follow the keyboard. `true` has the system ask them. */
  ensureAccessibilityTrust?(prompt: boolean): boolean;
  /** Takes Escape from all programs, and answers whether it does. */
  startEscapeTap?(press: () => void): boolean;
  stopEscapeTap?(): void;
}

/** What follows the keys of other programs. Each is null where it can't be loaded. */
export interface KeyAddOns {
  loadUiohook(): KeyHook | null;
  loadFlagsmon(): Flagsmon | null;
}

/** On Linux the host has them itself. */
export function keyAddOns({ host, environment }: Shell): KeyAddOns {
  const load = createRequire(import.meta.url);
  const find = <AddOn>(paths: string[], member: keyof AddOn): AddOn | null =>
    paths.map((path) => attempt(() => load(path) as AddOn)).find((found) => found?.[member]) ??
    null;
  const modules = join(host.app.resourcesPath, "modules");
  return {
    loadUiohook() {
      if (environment.platform === "linux") return host.system.keyHook;
      return find<KeyHook>(["uiohook-napi", join(modules, "uiohook-napi")], "uIOhook");
    },
    loadFlagsmon() {
      const besideShell = resolve(import.meta.dirname, "../../modules");
      return find<Flagsmon>([join(modules, "flagsmon"), join(besideShell, "flagsmon")], "start");
    },
  };
}
