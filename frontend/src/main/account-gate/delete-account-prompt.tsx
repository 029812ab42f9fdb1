/*
 * Confirms and carries out the deletion of the signed-in user's account, with the prompt kept in
 * its loading state meanwhile.
 */
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { accountDeleteConfirmCopy, deleteAccount } from "#shared/runtime/session/delete-account.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { runtime } from "../../runtime.ts";

/** Asks whether to delete the user's account, and does it. It is shown for as long as it is mounted. */
export const DeleteAccountPrompt = observer(function DeleteAccountPrompt(props: {
  onClose(): void;
}) {
  const { session, toast } = runtime;
  const { onClose } = props;
  const [isDeleting, setDeleting] = useState(false);
  const email = session.user?.email;
  // Without a user or an email there is nobody to name in the question, so nothing is drawn.
  if (!email) return null;

  const onConfirm = async () => {
    setDeleting(true);
    try {
      await deleteAccount(runtime);
    } catch (reason) {
      // A failure is told by a toast, because the prompt closes after it just as after a success.
      toast.error(failureText(reason));
    }
    onClose();
  };
  return (
    <ConfirmPrompt
      danger
      {...accountDeleteConfirmCopy(email)}
      loading={isDeleting}
      onConfirm={() => void onConfirm()}
      onCancel={onClose}
    />
  );
});
