/*
 * Offers a sign-in button under a dividing line until someone is logged in as a user. The session
 * decides whether it shows, and what a click leads to is left to the caller's onRequireAuth.
 */
import { t } from "@lingui/core/macro";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { SignInIcon } from "@phosphor-icons/react/SignIn";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { Button } from "../../../components/button/button.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";

const Footer = styled.footer`
  flex: none;
  padding: ${spacing.md}px;
  border-top: 1px solid var(--border);
`;

export const SidebarSignInFooter = observer(function SidebarSignInFooter(props: {
  onRequireAuth(): void;
}) {
  // The whole footer goes after login, so that its border and padding leave no empty strip.
  if (runtime.session.isLoggedInAsUser) return null;
  return (
    <Footer>
      <Button
        fullWidth
        $size="lg"
        tabIndex={-1}
        contentAlign="start"
        left={<SignInIcon size={16} />}
        right={<CaretRightIcon size={12} />}
        onClick={props.onRequireAuth}
      >
        {t`Sign in`}
      </Button>
    </Footer>
  );
});
