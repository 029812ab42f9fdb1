/*
 * Lays out the row under a finished reply: facts about it on the left, actions on the right. The
 * facts are the model, the time, the changes and the links, and what the view lacks is left out.
 * The copy button works on the reply's text, whereas the menu acts on the whole thread.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { formatClockTime, formatMomentWithZone } from "#shared/locale/date-texts.ts";
import type { MessageRowView } from "#shared/runtime/conversation/thread/display/messages/message-row-view.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../components/menu/menu-elements.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import {
  MessageActionButton,
  MessageChangesButton,
  MessageFooterActions,
  MessageFooterRow,
  useCopyFeedback,
} from "../../transcript/index.ts";
import { MessageLinksButton } from "./message-links-button.tsx";

/**
 * How long, in milliseconds, the copy button is to show its check mark before it offers to copy
 * again.
 */
const copiedMs = 2000;

/**
 * The rule for a first child hides a leading dot. Without a model badge the time is missing too,
 * so if no changes are shown either, the links button's dot comes first and would otherwise stand
 * before nothing. The selector reaches direct children only, so a fact must not wrap its dot in
 * another element.
 */
const Facts = styled.div`
  display: flex;
  align-items: center;
  gap: 6px;
  min-width: 0;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  white-space: nowrap;

  /* Each fact brings the dot before it. */
  > [aria-hidden]:first-child {
    display: none;
  }
`;

const ModelName = styled.span`
  ${oneLine}
`;

interface MessageFooterProps {
  view: MessageRowView;
  thread: Thread;
}

export const MessageFooter = observer(function MessageFooter({ view, thread }: MessageFooterProps) {
  // The time needs both a badge and a timestamp above zero, so a reply without a known model shows
  // no time. An empty badge subtitle falls back to the name in the tooltip, and an empty text
  // removes the copy button.
  const { modelBadge, timestamp, copiableText } = view;
  return (
    <MessageFooterRow>
      <Facts>
        {modelBadge && (
          <Tooltip content={modelBadge.subtitle || modelBadge.name}>
            <ModelName>{modelBadge.name}</ModelName>
          </Tooltip>
        )}
        {modelBadge && timestamp > 0 && (
          <>
            <span aria-hidden>·</span>
            <Tooltip content={<FullMoment time={timestamp} />}>
              <span>{formatClockTime(timestamp)}</span>
            </Tooltip>
          </>
        )}
        <MessageChangesButton view={view} thread={thread} />
        <MessageLinksButton view={view} display={thread.display} />
      </Facts>
      <MessageFooterActions className="assistant-actions">
        {copiableText && <CopyTextButton text={copiableText} />}
        <ThreadMenu thread={thread} />
      </MessageFooterActions>
    </MessageFooterRow>
  );
});

/** A view of its own, so that only a tooltip that opens pays for the text. */
function FullMoment({ time }: { time: number }) {
  // Runs when React renders the element, not when the footer creates it as a tooltip's content.
  return formatMomentWithZone(time);
}

function CopyTextButton({ text }: { text: string }) {
  const { copied, copy } = useCopyFeedback(copiedMs);
  // One label feeds both the tooltip and the accessible name, so the two change together after a
  // copy.
  const label = copied ? t`Copied` : t`Copy`;
  return (
    <Tooltip content={label}>
      <MessageActionButton aria-label={label} onClick={() => copy(text)}>
        {copied ? <CheckIcon size={16} /> : <CopyIcon size={16} />}
      </MessageActionButton>
    </Tooltip>
  );
}

function ThreadMenu({ thread }: { thread: Thread }) {
  const { runtime, threadId } = thread;
  // The result is discarded, so the menu's select handler returns nothing.
  const copyId = () => void runtime.thread.copyThreadId(threadId);
  // The title is looked up at the moment of the click and so reflects a rename made since the
  // render. A thread without a tab, or a tab without a title, is reported with an empty one.
  const report = () =>
    runtime.actions.reportThread(threadId, runtime.thread.findThreadTab(threadId)?.title ?? "");
  return (
    <BrowserDropdownMenu align="end">
      <BrowserDropdownMenuTrigger>
        <MessageActionButton aria-label={t`More`}>
          <DotsThreeIcon size={16} weight="bold" />
        </MessageActionButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        <BrowserMenuItem onSelect={copyId}>{t`Copy thread ID`}</BrowserMenuItem>
        <BrowserMenuItem onSelect={report}>{t`Report this thread`}</BrowserMenuItem>
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
