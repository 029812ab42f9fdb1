/*
 * Shows a modal for as long as question.asked is set and passes the answer back: the id of the
 * selected option as a string, or null for another kind of action or a change of the open state.
 */
import { observer } from "mobx-react-lite";
import type { DropQuestion } from "#shared/runtime/files/drive/dragging/drop-question.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";

/** Asks what is to become of a drop. */
export const DropQuestionHost = observer(function DropQuestionHost(props: {
  question: DropQuestion;
}) {
  const { question } = props;
  const { asked } = question;
  if (!asked) return null;
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.PickerDialog}
      contentProps={{ ...asked }}
      maxWidth={320}
      onAction={({ type, id }) => question.answer(type === "select" ? String(id) : null)}
      onOpenChange={() => question.answer(null)}
    />
  );
});
