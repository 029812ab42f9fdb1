/*
 * Lays out the frame shared by the form and the waitlist: a header, the given content and, below
 * it, a way back, with the user bar outside the column. The caller supplies the texts and the
 * content, while the way back is decided here from the space store.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { PlainButton } from "../../components/button/button.tsx";
import { AuthFormHeader } from "../../components/forms/auth-form-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { OnboardingUserBar } from "../onboarding/onboarding-user-bar.tsx";
import { tabRing } from "../tab-ring.ts";

const Page = styled.div`
  display: flex;
  flex: 1;
  padding: 64px ${spacing.xl}px;
  overflow: auto;
`;

/**
 * Auto margins centre the column in the flex page. Unlike centring by alignment, they shrink to
 * zero when the content is taller than the page, so its top can still be scrolled to.
 */
const Column = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
  width: 100%;
  max-width: 420px;
  margin: auto;

  > header {
    margin-bottom: 20px;
  }
`;

interface SpacePageProps {
  title: string;
  text: string;
  children: ReactNode;
}

/** What the form for a space and the waitlist stand in. Whoever has a space can go back to it. */
export const SpacePage = observer(function SpacePage({ title, text, children }: SpacePageProps) {
  // Going back is offered only to those who have a space, and is locked while a create request
  // runs, so the form cannot be left halfway through it.
  const { shell, space } = runtime;
  return (
    <Page {...tabRing}>
      <Column>
        <AuthFormHeader title={title} subtitle={text} />
        {children}
        {space.hasSpaces && (
          <PlainButton
            fullWidth
            $size="xl"
            disabled={shell.isSubmittingCreateSpace}
            onClick={() => shell.cancelCreateSpace()}
          >
            {t`Go back`}
          </PlainButton>
        )}
      </Column>
      <OnboardingUserBar />
    </Page>
  );
});
