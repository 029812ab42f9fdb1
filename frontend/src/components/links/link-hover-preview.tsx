import { observer } from "mobx-react-lite";
import { Content, Portal, Root, Trigger } from "radix-ui/hover-card";
import { type ReactElement, useRef, useState } from "react";
import styled from "styled-components";
import type { LinkChipView } from "#shared/runtime/links/link-chip-view.ts";
import { runtime } from "../../runtime.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { glassIn } from "../tokens/surfaces.ts";
import { LinkPreviewCard, type LinkPreviewCardProps, pageCard } from "./link-preview-card.tsx";

const CHIP_HOVER_OPEN_DELAY_MS = 220;
const CHIP_HOVER_CLOSE_DELAY_MS = 80;

const Surface = styled(Content)`
  z-index: 9999;
  width: 300px;
  max-width: 78vw;
  overflow: hidden;
  border: 1px solid var(--border);
  background: var(--bg-elevated);
  box-shadow: var(--shadow-md);
  transform-origin: var(--radix-hover-card-content-transform-origin);
  animation: ${glassIn} 120ms ease-out;
  ${smoothCorners("14px")}
`;

interface LinkHoverPreviewProps {
  url: string;
  /** What is known of an outside page; without it the file's preview is loaded. */
  preview?: LinkChipView;
  /** The trigger, which takes a reference and the handlers of the pointer. */
  children: ReactElement;
}

export function LinkHoverPreview({ url, preview, children }: LinkHoverPreviewProps) {
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLAnchorElement>(null);
  const onOpenChange = (open: boolean) => {
    // A quick click starts the delay twice, and leaving ends only one: the link may be gone by now.
    if (open && !trigger.current?.matches(":hover, :focus-visible")) return;
    if (open && !preview) runtime.hoverPreview.ensure(url);
    setOpen(open);
  };

  return (
    <Root
      open={isOpen}
      onOpenChange={onOpenChange}
      openDelay={CHIP_HOVER_OPEN_DELAY_MS}
      closeDelay={CHIP_HOVER_CLOSE_DELAY_MS}
    >
      <Trigger asChild ref={trigger}>
        {children}
      </Trigger>
      {isOpen && <HoverCard url={url} preview={preview} />}
    </Root>
  );
}

const HoverCard = observer(function HoverCard({
  url,
  preview,
}: Omit<LinkHoverPreviewProps, "children">) {
  const card = preview ? pageCard(url, preview) : fileCard(url);
  if (!card) return null;
  return (
    <Portal>
      <Surface
        side="top"
        align="start"
        sideOffset={8}
        collisionPadding={12}
        // React hands the clicks of a portal to the row that the link stands in.
        onClick={(event) => event.stopPropagation()}
      >
        <LinkPreviewCard {...card} />
      </Surface>
    </Portal>
  );
});

function fileCard(url: string): LinkPreviewCardProps | null {
  const { thumbnailSrc: thumb, previewType, filename } = runtime.hoverPreview.cardFor(url);
  if (!thumb) return null;
  const thumbKind = previewType === "html" ? "html" : "image";
  return { url, thumb, thumbKind, domain: filename, title: filename };
}
