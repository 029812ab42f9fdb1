/*
 * Stacks the parts of the open conversation above the bottom edge of the window, as the page's
 * state asks for them. The transcript is there throughout; approval, meter, composer and title
 * come and go on their own conditions, so several can show together. The approval is keyed by its
 * call, so a new question never inherits the state of the last card.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { oneLine } from "../../components/tokens/one-line.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { surface } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";
import { AmbientApprovalCard } from "./approval-card.tsx";
import { AmbientComposer } from "./composer.tsx";
import { ListenMeter } from "./listen-meter.tsx";
import { AmbientTranscript } from "./transcript.tsx";

/**
 * Held at the bottom, it grows upwards and stops 20px below the top of the window.
 */
const Column = styled.div`
  position: fixed;
  inset: auto 0 32px;
  display: flex;
  flex-direction: column;
  gap: 13px;
  align-items: center;
  width: min(620px, 100vw - 64px);
  max-height: calc(100vh - 52px);
  margin-inline: auto;

  & > * {
    flex: none;
    max-width: min(520px, 100%);
  }
`;

const TitleLine = styled.div`
  ${surface}
  ${oneLine}
  padding: 3px 12px;
  border-radius: 12px;
  color: var(--text-muted);
  font-size: 12px;
`;

/** The end of the conversation, and below it what the user says or answers. */
export const LiveColumn = observer(function LiveColumn({ page }: { page: AmbientPage }) {
  const { mode, approval, showComposer, threadTitle } = page.state;
  return (
    <Column>
      <AmbientTranscript page={page} />
      {approval && <AmbientApprovalCard key={approval.toolCallId} {...{ approval, page }} />}
      {mode === "listen" && <ListenMeter page={page} />}
      {showComposer && <AmbientComposer page={page} />}
      {threadTitle && <ThreadTitle>{threadTitle}</ThreadTitle>}
    </Column>
  );
});

/**
 * Apart from the column, so that its hook lives as long as the title does.
 */
function ThreadTitle({ children }: { children: string }) {
  return <TitleLine ref={usePiece<HTMLDivElement>()}>{children}</TitleLine>;
}
