/*
 * Tells the user that there is no room yet and shows the address that will be notified. It holds
 * no state and reuses the frame of the create form, so those who already have a space also get its
 * way back.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { FieldCaption } from "../../components/form/field-parts.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { SpacePage } from "./space-page.tsx";

const Box = styled.div`
  padding: ${spacing.lg}px ${spacing.xl}px;
  border: 1px solid var(--border);
  background: var(--fill-faint);
  text-align: center;
  ${smoothCorners("var(--radius-xl)")}
`;

/**
 * A long address stays on one line and does not stretch the box.
 */
const Address = styled.div`
  font-size: 14px;
  ${oneLine}
`;

/**
 * The address is shown as given; the create page passes an empty string when no user is known.
 */
export function WaitlistView({ email }: { email: string }) {
  return (
    <SpacePage
      title={t`You're on the waitlist`}
      text={t`Tovane is at capacity right now. We're letting new people in as fast as we can — you'll get an email the moment your spot opens.`}
    >
      <Box>
        <FieldCaption>{t`We'll notify`}</FieldCaption>
        <Address>{email}</Address>
      </Box>
    </SpacePage>
  );
}
