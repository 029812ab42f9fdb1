import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { type CommandPress, commandKey } from "../../ground/shortcuts/shortcut-keys.ts";

const shownCopyLength = 60;

/** Until it is copied, the keyboard has to stay in this page. */
export async function copyWithToast(runtime: AppRuntime, text: string): Promise<void> {
  const shown = text.length > shownCopyLength ? `${text.slice(0, shownCopyLength)}…` : text;
  await runtime.copyToClipboard(text, t`Copied ${shown}`);
}

type KeyPress = CommandPress & Record<"metaKey" | "ctrlKey" | "shiftKey" | "altKey", boolean>;

/** For a hotkey such as "Cmd+C", in which Command and Control stand for each other. */
export function matchesHotkey(event: KeyPress, hotkey: string): boolean {
  const parts = hotkey.split("+").map((part) => part.trim().toLowerCase());
  const asks = (...names: string[]) => names.some((name) => parts.includes(name));
  return (
    commandKey(event).toLowerCase() === parts.at(-1) &&
    (event.metaKey || event.ctrlKey) === asks("cmd", "meta", "ctrl") &&
    event.shiftKey === asks("shift") &&
    event.altKey === asks("alt", "option")
  );
}
