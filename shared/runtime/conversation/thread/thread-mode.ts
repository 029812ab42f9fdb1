import type { ThreadMode } from "../../../types/chat.ts";

export const DEFAULT_THREAD_MODE: ThreadMode = "work";
export const ENABLED_THREAD_MODES: readonly ThreadMode[] = ["work"];

export function isThreadModeEnabled(mode: ThreadMode): boolean {
  return ENABLED_THREAD_MODES.includes(mode);
}

export function normalizeThreadMode(value: unknown): ThreadMode {
  return ENABLED_THREAD_MODES.find((mode) => mode === value) ?? DEFAULT_THREAD_MODE;
}

export function nextThreadMode(mode: ThreadMode): ThreadMode {
  return normalizeThreadMode(mode === "ask" ? "work" : "ask");
}
