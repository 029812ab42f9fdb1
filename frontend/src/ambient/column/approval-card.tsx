/*
 * Puts one question of the agent to the user and sends the answer to the client through the page.
 * Nothing is settled here: the card stays until the client's state has another approval or none.
 * Both buttons wait on useIsUnread, whose state begins anew with each mounting, and LiveColumn
 * mounts a new card for each toolCallId.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import type { AmbientApproval } from "#shared/types/ambient.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { useIsUnread } from "../../components/button/use-second-click-guard.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { surface } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";

const Card = styled.div`
  ${surface}
  display: flex;
  flex-direction: column;
  gap: 6px;
  width: 100%;
  min-height: 136px;
  padding: 16px;
  border-radius: 18px;
  pointer-events: auto;
`;

const Title = styled.div`
  font-size: 15px;
  font-weight: 600;
  unicode-bidi: plaintext;
  overflow-wrap: anywhere;
`;

/** A command can be long; it has to be read whole. */
const Subtitle = styled.div`
  max-height: 30vh;
  overflow: hidden auto;
  color: var(--text-secondary);
  font-size: 14px;
  white-space: pre-wrap;
  unicode-bidi: plaintext;
  overflow-wrap: anywhere;
`;

/**
 * The automatic margin takes up what a short text leaves of the card's 136px, so the buttons stay
 * at its bottom edge.
 */
const Buttons = styled.div`
  display: flex;
  justify-content: space-between;
  margin-top: auto;
  padding-top: 10px;
`;

interface AmbientApprovalCardProps {
  approval: AmbientApproval;
  page: AmbientPage;
}

/** What takes more than yes or no is answered in the conversation. */
export function AmbientApprovalCard({ approval, page }: AmbientApprovalCardProps) {
  const { title, subtitle, toolCallId, primaryId, secondaryId } = approval;
  // Needed where primaryId is null, for then the right button opens this thread. With no focused
  // entry on the shelf it is undefined, and Cancel stands alone.
  const threadId = page.state.shelf.find(({ focused }) => focused)?.id;
  const isUnread = useIsUnread();
  const deny = () => page.send({ type: "deny", elementId: secondaryId, toolCallId });
  return (
    <Card ref={usePiece<HTMLDivElement>()} data-ambient-hit="" role="group" aria-label={title}>
      <Title>{title}</Title>
      {subtitle && <Subtitle>{subtitle}</Subtitle>}
      <Buttons>
        <Button disabled={isUnread} onClick={deny}>{t`Cancel`}</Button>
        {primaryId !== null ? (
          <PrimaryButton
            disabled={isUnread}
            onClick={() => page.send({ type: "approve", elementId: primaryId, toolCallId })}
          >{t`Allow`}</PrimaryButton>
        ) : (
          threadId && (
            <PrimaryButton
              disabled={isUnread}
              onClick={() => page.send({ type: "openThread", threadId })}
            >{t`Open`}</PrimaryButton>
          )
        )}
      </Buttons>
    </Card>
  );
}
