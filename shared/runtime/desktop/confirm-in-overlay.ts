/*
 * Turns a panel of the overlay into a promise of yes or no. Events are matched by the id of the
 * panel, and the first answer or close settles the promise, while a panel that can't be opened
 * rejects it.
 */
import { t } from "@lingui/core/macro";
import { type PanelAction, PanelContentKey } from "../../types/overlay.ts";
import { getOverlayClient } from "../overlay/overlay-client.ts";
import { makePanelId } from "../overlay/panel-id.ts";
import type { ConfirmOptions } from "../platform-hooks.ts";

/** Asks in a dialog of the program; whatever closes it without an answer means no. */
export function confirmInOverlay(options: ConfirmOptions): Promise<boolean> {
  const { title, description, confirmLabel = t`Confirm`, danger } = options;
  const client = getOverlayClient();
  if (!client) return Promise.reject(new Error("Desktop confirm requires the overlay host API"));
  const id = makePanelId("confirm");

  return new Promise((resolve, reject) => {
    // Listening starts before the panel is opened, so no early event is missed.
    const stopListening = client.onEvent((event) => {
      if (!("panelId" in event) || event.panelId !== id) return;
      const isAnswer = event.type === "panel:action" && isConfirmPanelAction(event.action);
      if (!isAnswer && event.type !== "panel:close") return;
      stopListening();
      resolve(isAnswer && event.action.type === "confirm");
      // A closed panel needs nothing more. After an answer it must still be closed, and a failure
      // there no longer matters to the caller.
      if (!isAnswer) return;
      client
        .closePanel(id, "request")
        .catch(() => client.closeAll("dismiss"))
        .catch(() => {});
    });

    const fields = { title, description, confirmLabel, cancelLabel: t`Cancel`, danger };
    client
      .openPanel({
        id,
        kind: "modal",
        contentKey: PanelContentKey.ConfirmDialog,
        contentProps: { ...fields, autoFocus: "cancel" },
        maxWidth: 440,
      })
      .catch((error) => {
        stopListening();
        reject(error);
      });
  });
}

/**
 * All three end the question, but only "confirm" resolves to true.
 */
function isConfirmPanelAction({ type }: PanelAction): boolean {
  return type === "confirm" || type === "cancel" || type === "secondary";
}
