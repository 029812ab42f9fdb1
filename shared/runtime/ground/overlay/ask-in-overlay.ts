/*
 * Turns the events of one modal panel into a single promised `Choice`. After a pause in the
 * writing it subscribes to the overlay client, opens the panel under a fresh id and settles on the
 * first event that carries an answer or closes that panel. The promise rejects only when there is
 * no client, the pause fails or the panel can't be opened.
 */
import { t } from "@lingui/core/macro";
import { type PanelAction, PanelContentKey } from "../../../types/overlay.ts";
import type { Choice, ChoiceOptions } from "../../platform-hooks.ts";
import { untilWritingRests } from "../page/writing-pause.ts";
import { getOverlayClient } from "./overlay-client.ts";
import { makePanelId } from "./panel-id.ts";

/** Asks in a dialog of the program; whatever closes it without an answer cancels. */
export async function askInOverlay(options: ChoiceOptions): Promise<Choice> {
  const { title, description, confirmLabel = t`Confirm`, secondaryLabel } = options;
  const { danger, holdSeconds } = options;
  const client = getOverlayClient();
  if (!client) throw new Error("A question requires the overlay host API");
  await untilWritingRests();
  const id = makePanelId("confirm");

  return new Promise((resolve, reject) => {
    // Listens before the panel is opened, so that even an immediate close is heard.
    const stopListening = client.onEvent((event) => {
      if (!("panelId" in event) || event.panelId !== id) return;
      const answer = event.type === "panel:action" ? answerIn(event.action) : null;
      // An action that is no choice leaves the question open and the listener in place.
      if (!answer && event.type !== "panel:close") return;
      stopListening();
      if (answer) {
        // Only an answered panel still has to be closed. The answer doesn't wait for that, and a
        // failure here can't turn it into a rejection.
        client
          .closePanel(id, "request")
          .catch(() => client.closeAll("dismiss"))
          .catch(() => {});
      }
      // Whoever asked may change the text that gets the keyboard back, with its caret as it was.
      resolve(answer ?? "cancel");
    });

    const labels = { confirmLabel, secondaryLabel, cancelLabel: t`Cancel` };
    // Neither loses anything.
    const autoFocus = secondaryLabel ? "secondary" : "cancel";
    client
      .openPanel({
        id,
        kind: "modal",
        contentKey: PanelContentKey.ConfirmDialog,
        contentProps: { title, description, ...labels, danger, holdSeconds, autoFocus },
        maxWidth: 440,
      })
      .catch((error) => {
        // Without a panel no event would come to end the subscription.
        stopListening();
        reject(error);
      });
  });
}

function answerIn({ type }: PanelAction): Choice | null {
  return type === "confirm" || type === "cancel" || type === "secondary" ? type : null;
}
