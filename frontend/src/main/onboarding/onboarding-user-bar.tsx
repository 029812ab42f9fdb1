import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { OutlineButton } from "../../components/button/button.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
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
  const { session } = runtime;
  const [isLoggingOut, setLoggingOut] = useState(false);
  return (
    <Bar>
      <Address>{session.user?.email}</Address>
      <OutlineButton onClick={() => setLoggingOut(true)}>{t`Log out`}</OutlineButton>
      {isLoggingOut && <SignOutConfirm hasAgreed onClose={() => setLoggingOut(false)} />}
    </Bar>
  );
});
