/*
 * Opens a context menu over a terminal and carries out what is picked. The hook keeps one menu per
 * mounted component and returns the handler; the items are built at each opening, and the picked
 * id comes back to `run`, which acts on the same emulator and tab.
 */
import { t } from "@lingui/core/macro";
import { type MouseEvent, useEffect, useState } from "react";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { menuPointOf } from "../../components/menu/native-menu.ts";
import { PointMenu } from "../../components/menu/point-menu.ts";
import { useOverlayClient } from "../../components/overlay/inside-panel.ts";
import type { Emulator } from "./emulator.ts";

/** Answers what opens the menu of a terminal where the event asks for it. */
export function useTerminalMenu(tab: TerminalTab) {
  const client = useOverlayClient();
  const [menu] = useState(() => new PointMenu(client));
  // Closes the menu when its component goes, or it would stay open for a terminal that is gone.
  useEffect(() => () => menu.close(), [menu]);
  return (event: MouseEvent, emulator: Emulator) => {
    // Comes before the early return, so the browser's own menu stays away even when the click is
    // left to the program.
    event.preventDefault();
    const { modes } = emulator.terminal;
    // Button 2 is the right one. A menu asked for in another way opens even if the program tracks
    // the mouse.
    const isForProgram = event.button === 2 && modes.mouseTrackingMode !== "none";
    // As with a selection, Shift takes the pointer back from the program.
    if (isForProgram && !event.shiftKey) return;
    const choose = (id: string) => void run(id, emulator, tab);
    menu.open(menuItems(emulator, tab), menuPointOf(event.nativeEvent), choose);
  };
}

function menuItems({ terminal }: Emulator, tab: TerminalTab): NativeMenuItem[] {
  // Control and a letter are for the shell.
  const mod = isMacPlatform() ? "⌘" : "⌘⇧";
  const find = { type: "item", id: "find", label: t`Find`, shortcut: `${mod}F` } as const;
  // Taken once as the menu opens, so Copy is greyed out if nothing is selected then.
  const enabled = terminal.hasSelection();
  return [
    { type: "item", id: "copy", label: t`Copy`, shortcut: `${mod}C`, enabled },
    { type: "item", id: "paste", label: t`Paste`, shortcut: `${mod}V` },
    { type: "item", id: "select-all", label: t`Select All` },
    ...(tab.measureFindAnchor ? [find] : []),
    { type: "separator" },
    { type: "item", id: "clear", label: t`Clear` },
  ];
}

async function run(id: string, emulator: Emulator, tab: TerminalTab) {
  const { terminal } = emulator;
  // Returns before the focus call at the end, which would take the keyboard back to the terminal.
  if (id === "find") return tab.openFind();
  if (id === "copy") emulator.copy();
  if (id === "paste") {
    // Reading is refused without permission; that counts as empty text, so nothing is pasted but
    // the terminal still gets the focus.
    const text = await navigator.clipboard.readText().catch(() => "");
    if (text) terminal.paste(text);
  }
  if (id === "select-all") terminal.selectAll();
  if (id === "clear") terminal.clear();
  terminal.focus();
}
