import type { KeyPress } from "#platform/desktop/contract.ts";
import type {
  OverlayEvent,
  PanelCloseReason,
  PanelPatch,
  PanelSpec,
} from "#shared/types/overlay.ts";
import type { ForwardedShortcut } from "#shared/types/shell-shortcuts.ts";
import type { TypedKey } from "#shared/types/typed-keys.ts";
import type { Shell } from "../shell.ts";
import type { OverlayHost } from "./overlay-host.ts";
import { TYPED_KEYS_CHANNEL } from "./panel-keyboard.ts";

interface Closing {
  panelId: string;
  reason?: PanelCloseReason;
}

/** By which the client opens panels, and their page tells what becomes of them. */
export function registerOverlayRoutes({ calls, host: { keys } }: Shell) {
  // The page shares its thread with the client's, whose start comes first.
  calls.registerWindowIpcOneWay("overlay:prepare", ({ overlays }) => overlays.ensureHost());
  calls.registerWindowIpc<PanelSpec>("overlay:openPanel", async ({ overlays }, _, spec) => {
    if (spec) await overlays.ensureHost()?.openPanel(spec);
  });
  calls.registerWindowIpc<PanelPatch>("overlay:updatePanel", async ({ overlays }, _, patch) => {
    if (patch) await overlays.host?.updatePanel(patch);
  });
  calls.registerWindowIpc<Closing>("overlay:closePanel", async ({ overlays }, _, request) => {
    if (request) await overlays.host?.closePanel(request.panelId, request.reason);
  });
  calls.registerWindowIpc<Closing>("overlay:closeAll", async ({ overlays }, _, request) => {
    await overlays.host?.closeAll(request?.reason);
  });

  calls.registerWindowIpcOneWay<OverlayEvent>(
    "overlay:event",
    ({ focusReconciler: { ownerPage }, overlays: { host }, window }, { sender }, event) => {
      if (!event || !host?.ownsWebContents(sender.id)) return;
      const isInView = ownerPage && ownerPage !== sender && ownerPage !== window.page;
      if (event.type === "panel:shortcut" && isInView) {
        // The last panel has closed, and the view is about to have the keyboard back.
        return keys.press(ownerPage, pressOf(event.input));
      }
      takeEvent(host, event);
      // The openers act on it once all that follows from it here is done.
      window.page.send("overlay:event", event);
    },
  );
  calls.registerWindowIpcOneWay<TypedKey[]>(
    TYPED_KEYS_CHANNEL,
    ({ overlays }, { sender }, keys = []) => overlays.host?.passKeysOn(keys, sender),
  );
}

function pressOf(chord: ForwardedShortcut): KeyPress {
  const { key, code = "", meta = false, control = false, alt = false, shift = false } = chord;
  // Nobody knows. Such keys do less harm in a text field.
  const place = { isMainFrame: false, isEditable: true };
  return { type: "keyDown", key, code, meta, control, alt, shift, ...place };
}

function takeEvent(host: OverlayHost, event: OverlayEvent) {
  if (event.type === "overlay:ready") return host.noteReady();
  if (event.type === "panel:yield-focus") return host.noteYield();
  if (!("panelId" in event) || !event.panelId) return;
  if (event.type === "panel:opened") host.noteOpened(event.panelId);
  if (event.type === "panel:close") host.noteClosed(event.panelId, event.reason);
  if (event.type === "panel:layout") host.noteLayout(event.panelId, event);
}
