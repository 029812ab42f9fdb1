/*
 * Places a floating preview card above the link that triggered it. The content comes either from
 * what is known of a web page or from the preview of a file, and nothing is drawn while there is
 * no content. The card is rendered in a portal but anchored to the trigger, and the pointer
 * handlers it receives let its owner keep it open while the pointer is on it. Focus moving
 * elsewhere doesn't dismiss it; the other ways of dismissal reach the owner, which holds the open
 * state.
 */
import { observer } from "mobx-react-lite";
import { DismissableLayer, Popper } from "radix-ui/internal";
import { Portal } from "radix-ui/portal";
import { type PointerEvent, type RefObject, useContext } from "react";
import styled from "styled-components";
import type { LinkChipView } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { runtime } from "../../runtime.ts";
import { PictureGateContext } from "../picture-gate.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { glassIn } from "../tokens/surfaces.ts";
import { LinkPreviewCard, type LinkPreviewCardProps, pageCard } from "./link-preview-card.tsx";

/**
 * The popper provides the origin of the transform, so the card grows from the side where it was
 * placed.
 */
const Surface = styled(Popper.Content)`
  z-index: 9999;
  width: 300px;
  max-width: 78vw;
  overflow: hidden;
  border: 1px solid var(--border);
  background: var(--bg-elevated);
  box-shadow: var(--shadow-md);
  transform-origin: var(--radix-popper-transform-origin);
  animation: ${glassIn} 120ms ease-out;
  ${smoothCorners("14px")}
`;

interface LinkHoverCardProps {
  url: string;
  preview?: LinkChipView;
  /**
   * The link is drawn elsewhere, so the popper measures it through this reference instead of
   * wrapping it.
   */
  trigger: RefObject<HTMLElement | null>;
  onDismiss(): void;
  onPointerEnter(event: PointerEvent): void;
  onPointerLeave(event: PointerEvent): void;
}

/** The open card of a link. */
export const LinkHoverCard = observer(function LinkHoverCard({
  url,
  preview,
  trigger,
  onDismiss,
  ...pointerHandlers
}: LinkHoverCardProps) {
  const gate = useContext(PictureGateContext);
  // The gate for pictures is passed on for pages alone.
  const card = preview ? pageCard(url, preview, gate) : fileCard(url);
  if (!card) return null;
  return (
    <Popper.Root>
      <Popper.Anchor virtualRef={trigger} />
      <Portal asChild>
        <DismissableLayer.Root
          asChild
          onFocusOutside={(event) => event.preventDefault()}
          onDismiss={onDismiss}
        >
          <Surface
            side="top"
            align="start"
            sideOffset={8}
            collisionPadding={12}
            // React hands the clicks of a portal to the row that the link stands in.
            onClick={(event) => event.stopPropagation()}
            {...pointerHandlers}
          >
            <LinkPreviewCard {...card} />
          </Surface>
        </DismissableLayer.Root>
      </Portal>
    </Popper.Root>
  );
});

/**
 * Only reads the preview; loading it is up to whoever opens the card. Called during the observer's
 * render, so observable values read here are tracked. Without a thumbnail there is no card, and
 * any type other than "html" is shown as an image.
 */
function fileCard(url: string): LinkPreviewCardProps | null {
  const { thumbnailSrc: thumb, previewType, filename } = runtime.hoverPreview.cardFor(url);
  if (!thumb) return null;
  const thumbKind = previewType === "html" ? "html" : "image";
  return { url, thumb, thumbKind, domain: filename, title: filename };
}
