/*
 * Asks for an address and a role in an overlay and passes them to the members store. Whether an
 * invitation is under way, and why one failed, is read from that store, so the parent just mounts
 * and unmounts the prompt.
 */
import { observer } from "mobx-react-lite";
import type { SpaceMembers } from "#shared/runtime/session/members/space-members.ts";
import type { MemberRole } from "#shared/types/member.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";

interface InvitePromptProps {
  members: SpaceMembers;
  onClose(): void;
}

/** Stays open until the invitation is made, with the reason when it was refused. */
export const InvitePrompt = observer(function InvitePrompt({
  members,
  onClose,
}: InvitePromptProps) {
  const { inviting, error } = members;
  const close = () => {
    members.clearError();
    onClose();
  };
  // Any action but an invite closes and clears the error. An invite closes on a true answer; on
  // false the prompt stays and shows the store's error.
  const onAction = async ({ type, email, role }: PanelAction) => {
    if (type !== "invite") close();
    else if (await members.invite(String(email), role as MemberRole)) onClose();
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.InviteMember}
      contentProps={{ inviting, error }}
      maxWidth={420}
      locked={inviting}
      onAction={(action) => void onAction(action)}
      onOpenChange={close}
    />
  );
});
