/*
 * Shows the error of a turn as an alert card, with its actions and a button that dismisses it. The
 * turn status decides whether there is a banner and what it offers; each offered action carries a
 * handler name, which is looked up here to find the call to make. Retrying and continuing go back
 * to the turn status, signing in to the session.
 */
import { t } from "@lingui/core/macro";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { BannerHandler } from "#shared/runtime/conversation/thread/display/error-texts.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { Button } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import {
  CardDescription,
  CardHeaderRow,
  CardIconSlot,
  CardTextColumn,
  CardTitle,
} from "../../components/card/card-chrome.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { DockCard } from "./dock-card.ts";

/**
 * A long message scrolls within 126px, so that the actions below stay in reach.
 */
const Message = styled(CardDescription)`
  max-height: 126px;
  overflow-y: auto;
`;

const Actions = styled.div`
  display: flex;
  gap: ${spacing.md}px;
  margin-top: ${spacing.md}px;
`;

/** Says why a turn has failed, and offers the next step. */
export const TurnErrorBanner = observer(function TurnErrorBanner({ store }: { store: Thread }) {
  const { turnStatus } = store.display;
  const banner = turnStatus.errorBanner;
  if (!banner) return null;
  // The Record type demands an entry for each handler name, so a new name fails the type check
  // until it is given a call. The name is also the React key, so a banner should offer each
  // handler at most once.
  const handlers: Record<BannerHandler, () => unknown> = {
    retry: () => turnStatus.retryBanner(),
    continue: () => turnStatus.continueErroredTurn(),
    "sign-in": () => store.runtime.session.requireAuth(),
  };
  // The card keeps its height when space is short.
  return (
    <DockCard role="alert" style={{ flex: "none" }}>
      <CardHeaderRow>
        <CardIconSlot>
          <WarningCircleIcon size={18} weight="fill" color="var(--error)" />
        </CardIconSlot>
        <CardTextColumn>
          <CardTitle>{banner.title}</CardTitle>
          {banner.message && <Message>{banner.message}</Message>}
          {banner.actions.length > 0 && (
            <Actions>
              {banner.actions.map(({ label, handler }) => (
                <Button key={handler} onClick={handlers[handler]}>
                  {label}
                </Button>
              ))}
            </Actions>
          )}
        </CardTextColumn>
        <IconButton
          $variant="plain"
          $size="sm"
          aria-label={t`Dismiss error`}
          onClick={() => turnStatus.dismissBanner()}
        >
          <XIcon size={14} />
        </IconButton>
      </CardHeaderRow>
    </DockCard>
  );
});
