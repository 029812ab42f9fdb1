/*
 * Lists the pending invitations and the members of the open space, and lets admins change both.
 * One store holds the people, the invitations and the rights of the viewer; the section itself
 * keeps just what its two dialogs need. A row does not remove its member: it hands the membership
 * up, the section asks for confirmation, and then calls the store. Long member lists are drawn in
 * parts, so that opening the section stays quick.
 */
import { plural, t } from "@lingui/core/macro";
import { EnvelopeSimpleIcon } from "@phosphor-icons/react/EnvelopeSimple";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import {
  type Invitation,
  type Membership,
  membersOf,
} from "#shared/runtime/session/members/space-members.ts";
import { LetterTile } from "../../../components/avatar/letter-tile.tsx";
import { Button } from "../../../components/button/button.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { Card } from "../../../components/page/card.ts";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { LateRows } from "../drawn-later.tsx";
import { RowIcon, RowMenu } from "../row-parts.tsx";
import { GroupTitle, Section, SettingRow } from "../section.tsx";
import { InvitePrompt } from "./invite-prompt.tsx";

/** Closer to its title than to what is above. */
const Group = styled.div`
  margin-top: ${spacing.md}px;
`;

/**
 * The accent style hangs on the presence of the attribute, not on its value. React writes a false
 * data attribute as the text "false", which would still match, so callers have to pass undefined
 * for a plain member.
 */
const Badge = styled.span`
  flex: none;
  padding: 2px 8px;
  border-radius: 10px;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  font-size: 11px;
  font-weight: 500;

  &[data-admin] {
    background: var(--accent-soft);
    color: var(--accent);
  }
`;

/**
 * Must follow the real height of a row with its line, as undrawn parts reserve their place by it.
 * With 25 members the first ten are drawn at once, and two parts of ten and five hold at least 650
 * and 325 pixels.
 */
const memberRowHeight = 65;

/** Who belongs to the open space. Admins invite others, change their roles and send them away. */
export const MembersSection = observer(function MembersSection() {
  const members = membersOf(runtime);
  const { invitations, isAdmin } = members;
  const [isInviting, setInviting] = useState(false);
  // The member whose removal is being confirmed; null means that no dialog is open. Keeping the
  // whole membership gives the dialog both the name and the ids it needs.
  const [leaving, setLeaving] = useState<Membership | null>(null);
  const [isRemoving, setRemoving] = useState(false);

  // An error left from an earlier action would otherwise show in the new prompt, which reads it
  // from the same store.
  const invite = () => {
    members.clearError();
    setInviting(true);
  };
  // The dialog closes only when the store answers true. After a refusal it stays open for another
  // try, and its button is released in both cases.
  const remove = async ({ id }: Membership) => {
    setRemoving(true);
    if (await members.removeMember(id)) setLeaving(null);
    setRemoving(false);
  };

  return (
    <Section
      title={t`Members`}
      description={t`Manage who has access to this space.`}
      action={isAdmin && <Button onClick={invite}>{t`Invite member`}</Button>}
    >
      {invitations.length > 0 && (
        <Group>
          <GroupTitle>{t`Pending invitations`}</GroupTitle>
          <Card>
            {invitations.map((invitation) => (
              <InvitationRow key={invitation.id} invitation={invitation} />
            ))}
          </Card>
        </Group>
      )}
      <Group>
        <GroupTitle>{t`Members (${{ count: members.members.length }})`}</GroupTitle>
        <Card>
          <LateRows rowHeight={memberRowHeight}>
            {members.members.map((member) => (
              <MemberRow key={member.id} member={member} onRemove={setLeaving} />
            ))}
          </LateRows>
        </Card>
      </Group>
      {isInviting && <InvitePrompt members={members} onClose={() => setInviting(false)} />}
      {leaving && (
        <ConfirmPrompt
          danger
          title={t`Remove member`}
          description={removalText(leaving)}
          confirmLabel={isRemoving ? t`Removing…` : t`Remove`}
          loading={isRemoving}
          onConfirm={() => void remove(leaving)}
          onCancel={() => setLeaving(null)}
        />
      )}
    </Section>
  );
});

/** With what others lose by it. */
function removalText(member: Membership): string {
  // Automations are counted by the user's id, not by the id of the membership, which is what
  // removeMember takes.
  const automations = runtime.automations.countOf(member.user_id);
  // Nobody but the service knows whose they are.
  const hasLinked = runtime.computerSettings.computers.some(({ type }) => type === "device");
  // Parts that don't apply are false and are filtered out before joining. With two automations and
  // no linked device the text has three sentences: the two about access, then the plural one about
  // the automations.
  return [
    t`${{ name: membersOf(runtime).nameOf(member) }} will lose access to the space. You can re-invite them later.`,
    automations > 0 &&
      plural(automations, {
        one: "# automation of theirs stops until somebody takes it over.",
        other: "# automations of theirs stop until somebody takes them over.",
      }),
    hasLinked && t`Computers that they have linked leave the space.`,
  ]
    .filter(Boolean)
    .join(" ");
}

/**
 * Everybody who sees the section sees the invitation, but the menu to revoke it is drawn for
 * admins alone. Any role other than "admin" reads as an invitation as member.
 */
const InvitationRow = observer(function InvitationRow({ invitation }: { invitation: Invitation }) {
  const members = membersOf(runtime);
  const { id, email, role } = invitation;
  return (
    <SettingRow>
      <RowIcon>
        <EnvelopeSimpleIcon size={16} />
      </RowIcon>
      <ListRowText>
        <ListRowTitle>{email}</ListRowTitle>
        <ListRowSubtitle>
          {role === "admin" ? t`Invited as admin` : t`Invited as member`}
        </ListRowSubtitle>
      </ListRowText>
      {members.isAdmin && (
        <RowMenu name={email}>
          <BrowserMenuItem danger onSelect={() => void members.revokeInvitation(id)}>
            {t`Revoke invitation`}
          </BrowserMenuItem>
        </RowMenu>
      )}
    </SettingRow>
  );
});

interface MemberRowProps {
  member: Membership;
  onRemove(member: Membership): void;
}

/**
 * Two kinds of admin meet here: the local isAdmin tells the role of the member in this row, while
 * members.isAdmin tells what the viewer may do.
 */
const MemberRow = observer(function MemberRow({ member, onRemove }: MemberRowProps) {
  const members = membersOf(runtime);
  const { user } = runtime.session;
  // The id is that of the membership and goes to changeRole; userId is that of the person, and
  // serves for the tile, the copied ID and the comparison with the viewer.
  const { id, user_id: userId, role } = member;
  const isAdmin = role === "admin";
  // Admins get no role change or removal in their own row, so they can't demote or remove
  // themselves from this menu.
  const isOwn = userId === user?.id;
  const name = members.nameOf(member);

  const copyId = () => void runtime.copyToClipboard(userId, t`Copied member ID`);
  return (
    <SettingRow>
      <LetterTile seed={userId} kind="user" label={name.slice(0, 2)} size={32} round />
      <ListRowText>
        <ListRowTitle>{name}</ListRowTitle>
        {isOwn && <ListRowSubtitle>{t`You`}</ListRowSubtitle>}
      </ListRowText>
      <Badge data-admin={isAdmin || undefined}>{isAdmin ? t`Admin` : t`Member`}</Badge>
      <RowMenu name={name}>
        <BrowserMenuItem onSelect={() => copyId()}>{t`Copy member ID`}</BrowserMenuItem>
        {members.isAdmin && !isOwn && (
          <>
            <BrowserMenuItem
              onSelect={() => void members.changeRole(id, isAdmin ? "member" : "admin")}
            >
              {isAdmin ? t`Demote to member` : t`Promote to admin`}
            </BrowserMenuItem>
            <BrowserMenuItem danger onSelect={() => onRemove(member)}>
              {t`Remove member`}
            </BrowserMenuItem>
          </>
        )}
      </RowMenu>
    </SettingRow>
  );
});
