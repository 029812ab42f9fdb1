/*
 * Answers the pages' calls about menus: their labels, their sign-in state, selecting all, and
 * context menus that they describe as plain data. A description becomes native entries, and the
 * promise returned to the page settles with the id of the chosen one, or null.
 */
import type { MenuItem } from "#platform/desktop/contract.ts";
import type { NativeMenuItemSpec } from "#shared/types/menu.ts";
import type { MenuRequest } from "#shared/types/shell-bridge.ts";
import type { Shell } from "../shell.ts";
import { dispatchEditAction } from "./edit-actions.ts";

export function registerMenuRoutes(shell: Shell) {
  const { calls, host, clock, menuLabels, signedInPages } = shell;

  calls.on("menu:setContextMenuLabels", (_, labels) => {
    menuLabels.replace(labels);
    // After `replace`, which has made a new object; the dialogs would otherwise get the old texts.
    host.dialogs.setTexts(menuLabels.dialogTexts);
  });
  calls.on("menu:setLoggedIn", ({ sender }, isLoggedIn) =>
    signedInPages.note(sender, Boolean(isLoggedIn)),
  );
  calls.registerWindowIpc("menu:selectAll", (window) => dispatchEditAction(window, "selectAll"));
  calls.registerWindowIpc<MenuRequest>(
    "menu:showContextMenu",
    ({ window }, _, { items, x, y, isByKey } = { items: [] }) =>
      new Promise<string | null>((resolve) => {
        // A pick and the closing both resolve the same promise, and the first one counts. The null
        // therefore waits a turn of the clock.
        host.menus.popup({
          items: buildNativeMenuTemplate(items, resolve),
          window,
          x: wholePixel(x),
          y: wholePixel(y),
          isByKey,
          // The choice may come after this.
          onClose: () => clock.after(0, () => resolve(null)),
        });
      }),
  );
}

/**
 * Rounds 10.6 to 11; anything but a number leaves the position out.
 */
const wholePixel = (length: unknown) =>
  typeof length === "number" ? Math.round(length) : undefined;

function buildNativeMenuTemplate(
  items: NativeMenuItemSpec[],
  onPick: (id: string) => void,
): MenuItem[] {
  return items.map(({ type, id = "", label, sublabel, enabled, accelerator, checked, items }) => {
    if (type === "separator") return { type };
    // Only an explicit `false` disables; a missing value means enabled.
    const shared = { label, enabled: enabled !== false };
    if (type === "submenu") {
      return { ...shared, type, sublabel, items: buildNativeMenuTemplate(items ?? [], onPick) };
    }
    // The spec's own `type` is not passed on. `checked: false` still makes a checkbox, since only
    // undefined leaves it plain.
    return {
      ...shared,
      accelerator,
      ...(checked !== undefined && { type: "checkbox", checked }),
      click: () => onPick(id),
    };
  });
}
