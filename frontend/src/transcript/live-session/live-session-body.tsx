/*
 * Switches a tool call between a poster and the live view of its session. The choice rests wholly
 * on the store: nothing without a card or controller or once the session has ended, the live view
 * when it is expanded and has a url, and otherwise the poster. Clicks and viewer errors go back to
 * the controller, whose observable changes bring the next state.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ToolCallStore } from "#shared/runtime/conversation/tool-calls/tool-call-store.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import {
  clickablePosterStyle,
  PosterCaption,
  PosterImage,
  posterFrameStyle,
} from "../../components/card/poster.ts";
import { onDemand } from "../../components/on-demand.tsx";

/**
 * The dynamic import lets the viewer's module load apart from this one.
 */
const LiveSurface = onDemand(
  async () => (await import("../../components/live-surface/live-surface.tsx")).LiveSurface,
);

const LiveBox = styled.div`
  position: relative;
  height: 360px;
  overflow: hidden;
  border-radius: 6px;
`;

/**
 * Lies above the surface, with a background of its own so that the icon stands out from the
 * picture.
 */
const Corner = styled.div`
  position: absolute;
  top: 8px;
  right: 8px;
  z-index: 1;
  border-radius: 6px;
  background: var(--bg-elevated);
`;

/**
 * Looks clickable only while enabled, so not when the card is pending or the session is being
 * opened.
 */
const Poster = styled.button`
  ${posterFrameStyle}
  display: block;
  border: 0;
  border-radius: 6px;

  &:enabled {
    ${clickablePosterStyle}
  }
`;

/** A picture of a desktop session, which a click turns into its live view. */
export const LiveSessionBody = observer(function LiveSessionBody({
  store,
}: {
  store: ToolCallStore;
}) {
  // The controller's open, close and markEnded are passed on as bare functions, so they must work
  // without being called on their object.
  const { liveSessionCard: card, liveSessionController: controller } = store;
  if (!card || !controller || controller.ended) return null;

  // Expanded without a url falls through to the poster.
  if (controller.expanded && controller.url) {
    return (
      <LiveBox>
        <Corner>
          <IconButton $size="sm" aria-label={t`Close live view`} onClick={controller.close}>
            <XIcon size={14} weight="bold" />
          </IconButton>
        </Corner>
        <LiveSurface
          url={controller.url}
          protocol={controller.protocol}
          title={t`Live view`}
          readonly={false}
          onError={controller.markEnded}
        />
      </LiveBox>
    );
  }

  // A label from the store wins over the default, and "Opening…" wins over both.
  const caption = store.imageCardPlaceholder?.label ?? t`Tap to interact`;
  return (
    <Poster type="button" disabled={card.pending || controller.resolving} onClick={controller.open}>
      {store.imageUrl && !store.imgError && (
        <PosterImage
          src={store.imageUrl}
          alt={t`Live view`}
          $isVisible={store.imageCardState === "ready"}
          onLoad={() => store.handleImageLoad()}
          onError={() => store.handleImageError()}
        />
      )}
      <PosterCaption>{controller.resolving ? t`Opening…` : caption}</PosterCaption>
    </Poster>
  );
});
