import type {
  OverlayEvent,
  PanelCloseReason,
  PanelPatch,
  PanelSpec,
} from "#shared/types/overlay.ts";
import type { Shell } from "../shell.ts";
import type { OverlayHost } from "./overlay-host.ts";

interface Closing {
  panelId: string;
  reason?: PanelCloseReason;
}

/** By which the client opens panels, and their page tells what becomes of them. */
export function registerOverlayRoutes({ calls }: Shell) {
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
    ({ overlays: { host }, window }, { sender }, event) => {
      if (!event || !host?.ownsWebContents(sender.id)) return;
      takeEvent(host, event);
      // The openers act on it once all that follows from it here is done.
      window.page.send("overlay:event", event);
    },
  );
}

function takeEvent(host: OverlayHost, event: OverlayEvent) {
  if (event.type === "overlay:ready") return host.noteReady();
  if (event.type === "panel:yield-focus") return host.noteYield();
  if (event.type === "panel:press" && event.isLate) return host.noteLatePress(event);
  if (!("panelId" in event) || !event.panelId) return;
  if (event.type === "panel:opened") host.noteOpened(event.panelId);
  if (event.type === "panel:close") host.noteClosed(event.panelId, event.reason);
  if (event.type === "panel:layout") host.noteLayout(event.panelId, event);
}
