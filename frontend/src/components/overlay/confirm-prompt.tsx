import { t } from "@lingui/core/macro";
import { useEffect, useEffectEvent, useState } from "react";
import { isWriting, untilWritingRests } from "#shared/runtime/ground/page/writing-pause.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import type { ConfirmDialogFields } from "../../overlay/dialogs/confirm-dialog.tsx";
import { OverlayModal } from "./overlay-modal.tsx";

interface ConfirmPromptProps extends ConfirmDialogFields {
  zIndex?: number;
  onConfirm(): void;
  onCancel(): void;
  onSecondary?(): void;
  /** Escape, or a press beside the dialog; counts as cancelling unless given. */
  onDismiss?(): void;
}

/** Asks a question for as long as it is mounted; whoever gets the answer takes it away. */
export function ConfirmPrompt({
  confirmLabel = t`Confirm`,
  cancelLabel = t`Cancel`,
  zIndex,
  onConfirm,
  onCancel,
  onSecondary,
  onDismiss = onCancel,
  ...fields
}: ConfirmPromptProps) {
  const { loading = false, autoFocus = firstFocus(fields) } = fields;

  // It may come by itself, as after a request that has failed.
  const [isInTheWay, setInTheWay] = useState(isWriting);
  useEffect(() => void untilWritingRests().then(() => setInTheWay(false)), []);

  // A locked panel still goes when all panels are closed. Its opener hears of it once it can answer.
  const [isGone, setGone] = useState(false);
  const reportDismissal = useEffectEvent(() => onDismiss());
  useEffect(() => {
    if (isGone && !loading) reportDismissal();
  }, [isGone, loading]);

  const onAction = ({ type }: PanelAction) => {
    if (type === "cancel") onCancel();
    else if (type === "secondary") onSecondary?.();
    else onConfirm();
  };

  return (
    <OverlayModal
      open={!isInTheWay}
      contentKey={PanelContentKey.ConfirmDialog}
      contentProps={{ ...fields, confirmLabel, cancelLabel, autoFocus }}
      maxWidth={440}
      zIndex={zIndex}
      locked={loading}
      onAction={onAction}
      onOpenChange={() => (loading ? setGone(true) : onDismiss())}
    />
  );
}

function firstFocus({ confirmMatch, hideCancel, secondaryLabel }: ConfirmDialogFields) {
  if (confirmMatch) return "input";
  return hideCancel || secondaryLabel ? "confirm" : "cancel";
}
