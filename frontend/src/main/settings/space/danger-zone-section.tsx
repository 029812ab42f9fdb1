/*
 * Offers the deletions that can't be undone, each in a box whose button only opens a prompt. The
 * box for the space needs an open space and the one for the account a logged-in user, so both, one
 * or neither can show. Deletion draws the common look and knows nothing of prompts, while
 * SpaceDeletion and AccountDeletion each keep whether theirs is open.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import styled from "styled-components";
import { spaceSettingsOf } from "#shared/runtime/session/spaces/space-settings.ts";
import { DangerButton } from "../../../components/button/button.tsx";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { CardBody, CardRow } from "../../../components/page/card.ts";
import { PageDescription } from "../../../components/page/page-text.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { DeleteAccountPrompt } from "../../account-gate/delete-account-prompt.tsx";
import { Section } from "../section.tsx";

const Box = styled(CardRow)`
  flex-wrap: wrap;
  align-items: center;
  border-color: var(--error);
`;

const Heading = styled.h4`
  font-size: ${fontSizes.body}px;
  font-weight: 600;
`;

/** Deletes the open space, and the user's account. */
export const DangerZoneSection = observer(function DangerZoneSection() {
  const { isLoggedInAsUser } = runtime.session;
  const { currentSpace } = runtime.space;
  // Asks for a space only when neither box is drawn. A logged-in user without an open space still
  // gets the warning, because the box for the account is there.
  const hint =
    currentSpace || isLoggedInAsUser
      ? t`Irreversible actions. Proceed with caution.`
      : t`Select a space from the sidebar.`;
  return (
    <Section title={t`Danger zone`} description={hint}>
      {currentSpace && <SpaceDeletion id={currentSpace.id} name={currentSpace.name} />}
      {isLoggedInAsUser && <AccountDeletion />}
    </Section>
  );
});

/**
 * Both props come from the same currentSpace, so the name in the prompt belongs to the space whose
 * id goes to deleteSpace.
 */
const SpaceDeletion = observer(function SpaceDeletion({ id, name }: { id: string; name: string }) {
  const [isAsking, setAsking] = useState(false);
  const settings = spaceSettingsOf(runtime);
  // Errors are asked for by the kind of action. This one belongs to the deletion, while the
  // general section asks for "rename" and "logo".
  const error = settings.errorOf("delete");
  return (
    <>
      <Deletion
        title={t`Delete this space`}
        text={t`Permanently delete "${name}" and all its data including apps, databases, and files.`}
        label={t`Delete space`}
        onPress={() => setAsking(true)}
      />
      {error && <FieldError role="alert">{error}</FieldError>}
      {isAsking && (
        <ConfirmPrompt
          danger
          title={t`Delete space`}
          description={t`Permanently delete "${name}" and all its data? This action cannot be undone.`}
          confirmMatch={name}
          confirmLabel={t`Delete space`}
          onConfirm={() => void settings.deleteSpace(id)}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
});

/**
 * No observer is needed, as nothing is read from the runtime here. The deletion itself is left to
 * DeleteAccountPrompt, which is mounted only while it is asked for, so any state it holds starts
 * afresh each time.
 */
function AccountDeletion() {
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <Deletion
        title={t`Delete your account`}
        text={t`Permanently delete your account, and all spaces you're the sole admin of.`}
        label={t`Delete account`}
        onPress={() => setAsking(true)}
      />
      {isAsking && <DeleteAccountPrompt onClose={() => setAsking(false)} />}
    </>
  );
}

function Deletion(props: { title: string; text: ReactNode; label: string; onPress(): void }) {
  const { title, text, label, onPress } = props;
  // The dollar sign marks $variant as a prop for the styles alone, which styled-components doesn't
  // pass on to the DOM.
  return (
    <Box $variant="outline">
      <CardBody>
        <Heading>{title}</Heading>
        <PageDescription>{text}</PageDescription>
      </CardBody>
      <DangerButton onClick={onPress}>{label}</DangerButton>
    </Box>
  );
}
