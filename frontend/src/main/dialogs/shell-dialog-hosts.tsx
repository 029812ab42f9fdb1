import { t } from "@lingui/core/macro";
import { useEffect, useState } from "react";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { type JsDialogRequest, noLosses, type QuitRequest } from "#shared/types/shell-dialogs.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";

// The desktop shell asks these questions and waits: however a dialog goes, it sends an answer.

export function QuitDialogHost() {
  const [request, setRequest] = useState<QuitRequest | null>(null);
  const [timesAsked, setTimesAsked] = useState(0);
  const quit = window.tovane?.quit;
  useEffect(
    () =>
      quit?.onShow((next) => {
        // An older shell names only some of the losses.
        setRequest({ ...noLosses, ...next });
        setTimesAsked((times) => times + 1);
      }),
    [quit],
  );
  if (!request) return null;

  const answer = (choice: string) => {
    if (choice === "drawn") return quit?.noteDrawn();
    setRequest(null);
    if (choice === "cancel") quit?.cancel();
    else if (choice === "close-window") quit?.closeWindow();
    else quit?.quitApp();
  };
  return (
    <OverlayModal
      // Each question tells anew when it is drawn.
      key={timesAsked}
      open
      contentKey={PanelContentKey.QuitDialog}
      contentProps={{ ...request }}
      maxWidth={400}
      onAction={({ type }) => answer(type)}
      onOpenChange={() => answer("cancel")}
    />
  );
}

/**
 * Shows what browser extensions ask, one question after the other. Our own shell sends nothing here: it shows what the page
 * of an extension asks over that page, as with all others.
 */
export function JsDialogHost() {
  const [queue, setQueue] = useState<JsDialogRequest[]>([]);
  const dialog = window.tovane?.dialog;
  useEffect(() => dialog?.onJsDialog?.((next) => setQueue((asked) => [...asked, next])), [dialog]);
  const [request] = queue;
  if (!request) return null;

  const { id, message, detail, buttons = [] } = request;
  const paragraphs = [message, detail].map((text) => text?.trim()).filter(Boolean);
  const answer = (accepted: boolean) => {
    dialog?.respondJsDialog?.({ id, accepted });
    setQueue((asked) => asked.filter((other) => other !== request));
  };
  return (
    <ConfirmPrompt
      key={id}
      title={t`Confirm action`}
      description={paragraphs.join("\n\n")}
      confirmLabel={buttons[0] || t`OK`}
      cancelLabel={buttons[1] || t`Cancel`}
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    />
  );
}
