/*
 * Shows the user's picture, id and email, and offers signing out. All of it is read from the
 * session store, so the section follows the session as it loads, changes or ends. Pressing the
 * button only opens the confirmation, which takes over from there and reports back when it closes.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { LetterTile } from "../../../components/avatar/letter-tile.tsx";
import { OutlineButton } from "../../../components/button/button.tsx";
import { CopyableValue } from "../../../components/form/copyable-value.tsx";
import { Card } from "../../../components/page/card.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { SignOutConfirm } from "../../account-gate/sign-out-confirm.tsx";
import { PictureSetting } from "../picture/picture-setting.tsx";
import { FieldRow } from "../row-parts.tsx";
import { Section } from "../section.tsx";

const Footer = styled.div`
  justify-self: start;
`;

/** Who the user is, and signing out. */
export const ProfileSection = observer(function ProfileSection() {
  const { session } = runtime;
  const { user } = session;
  // The confirmation depends on this flag and not on the user, so it stays up even if the user
  // vanishes from the session while it is open.
  const [asksToLogOut, setAsksToLogOut] = useState(false);
  // Fills the place of a value that is not there, and tells one still loading from one that does
  // not exist. The fields pass it as text only; what they give for copying is the user's own
  // value, so the placeholder is not copied. An empty email counts as missing too.
  const missing = session.isLoading ? t`Loading...` : t`None`;
  return (
    <Section title={t`My profile`} description={t`Your account details and identity.`}>
      <PictureSetting
        title={t`Profile picture`}
        cropTitle={t`Crop profile picture`}
        cropShape="round"
        error={session.avatarError}
        onSave={(picture) => session.updateAvatarWithStatus(picture)}
      >
        <LetterTile
          round
          size={40}
          kind="user"
          seed={user?.id ?? "guest"}
          label={user?.email || "G"}
          src={session.avatarBlobUrl}
        />
      </PictureSetting>
      <Card>
        <FieldRow title={t`User ID`}>
          <CopyableValue monospace text={user?.id ?? missing} copy={user?.id} />
        </FieldRow>
        <FieldRow title={t`Email`}>
          <CopyableValue text={user?.email || missing} copy={user?.email} />
        </FieldRow>
      </Card>
      {user && (
        <Footer>
          <Tooltip content={t`Log out`}>
            <OutlineButton onClick={() => setAsksToLogOut(true)}>{t`Sign out`}</OutlineButton>
          </Tooltip>
        </Footer>
      )}
      {asksToLogOut && (
        <SignOutConfirm allowComputerDisconnect onClose={() => setAsksToLogOut(false)} />
      )}
    </Section>
  );
});
