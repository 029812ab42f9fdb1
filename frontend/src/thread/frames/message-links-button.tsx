/*
 * Shows the favicons of a reply's links as a button that opens a popover listing them. Whether it
 * is open is kept in the thread's display under the message id, not in the component, so the
 * popover follows that store and each change is sent back to it. Choosing a link closes the list
 * through the same path as dismissing it.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { MessageRowView } from "#shared/runtime/conversation/thread/display/messages/message-row-view.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { CitationChip } from "../../components/links/citation-chip.tsx";
import { LinkFaviconStack } from "../../components/links/link-favicon-stack.tsx";
import { ButtonPopover, PopoverButton } from "../../components/popover/button-popover.tsx";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FooterPopover } from "../../transcript/index.ts";

const Trigger = styled.button`
  display: flex;
  border: 0;
  background: none;

  &:is(:hover, :focus-visible) {
    opacity: 0.8;
  }
`;

const Heading = styled.h3`
  padding: 12px 16px 2px;
  font-size: ${fontSizes.body}px;
  font-weight: 500;
`;

const Rows = styled.div`
  padding: 6px;
`;

interface MessageLinksButtonProps {
  view: MessageRowView;
  display: ThreadDisplay;
}

/** The icons of the pages that a reply has used; it opens their list. */
export const MessageLinksButton = observer(function MessageLinksButton({
  view: { id, links },
  display,
}: MessageLinksButtonProps) {
  // Leaves out the dot along with the button. The fragment returned otherwise keeps that dot a
  // direct child of the footer's facts, where the style that hides a leading dot can find it.
  if (links.length === 0) return null;
  // Shared by the popover's own dismissal and by the chips, so the store never keeps a list open
  // after one of its links was opened.
  const close = () => display.closeMessageLinks(id);
  return (
    <>
      <span aria-hidden>·</span>
      <ButtonPopover
        open={display.isMessageLinksOpen(id)}
        onOpenChange={(isOpen) => (isOpen ? display.openMessageLinks(id) : close())}
      >
        <Tooltip content={t`Links`}>
          <PopoverButton>
            <Trigger aria-label={t`Links`}>
              <LinkFaviconStack views={links} />
            </Trigger>
          </PopoverButton>
        </Tooltip>
        <FooterPopover label={t`Links`}>
          <Heading>{t`Links`}</Heading>
          <Rows>
            {links.map((link) => (
              <CitationChip key={link.href} view={link} onOpen={close} />
            ))}
          </Rows>
        </FooterPopover>
      </ButtonPopover>
    </>
  );
});
