import type { ModalPanel } from "../../../types/overlay.ts";
import { getOverlayClient } from "../../ground/overlay/overlay-client.ts";
import { makePanelId } from "../../ground/overlay/panel-id.ts";

/** Shows a dialog that has nothing to answer but "close". */
export function showUntilClosed(fields: Omit<ModalPanel, "id" | "kind">) {
  const client = getOverlayClient();
  if (!client) return;
  const id = makePanelId("modal");
  const stopListening = client.onEvent((event) => {
    if (!("panelId" in event) || event.panelId !== id) return;
    if (event.type === "panel:action") void client.closePanel(id);
    if (event.type === "panel:action" || event.type === "panel:close") stopListening();
  });
  void client.openPanel({ ...fields, id, kind: "modal" });
}
