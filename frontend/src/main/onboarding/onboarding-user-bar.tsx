import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { OutlineButton, PlainButton } from "../../components/button/button.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { DeleteAccountPrompt } from "../account-gate/delete-account-prompt.tsx";
import { SignOutConfirm } from "../account-gate/sign-out-confirm.tsx";

const Bar = styled.div`
  position: fixed;
  top: 16px;
  right: calc(20px + var(--window-controls-right));
  z-index: 1;
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  -webkit-app-region: no-drag;
`;

const Address = styled.span`
  max-width: 220px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  ${oneLine}
`;

/** Who is signed in, and the way out, on the pages that have no sidebar. */
export const OnboardingUserBar = observer(function OnboardingUserBar() {
  const { session, space } = runtime;
  const [isLoggingOut, setLoggingOut] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  return (
    <Bar>
      <Address>{session.user?.email}</Address>
      {/* The settings, where this stands otherwise, open in a space only. */}
      {!space.hasSpaces && (
        <PlainButton onClick={() => setDeleting(true)}>{t`Delete account`}</PlainButton>
      )}
      <OutlineButton onClick={() => setLoggingOut(true)}>{t`Log out`}</OutlineButton>
      {isDeleting && <DeleteAccountPrompt onClose={() => setDeleting(false)} />}
      {isLoggingOut && <SignOutConfirm hasAgreed onClose={() => setLoggingOut(false)} />}
    </Bar>
  );
});
