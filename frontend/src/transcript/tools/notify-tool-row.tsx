/*
 * Shows a notification from the agent as a callout card with an optional picture and an optional
 * button. Words, picture state and the action all come from the call's store, and the image
 * element reports loading and failure back to it. Picture and button share one handler, so both
 * lead to the same tab.
 */
import { t } from "@lingui/core/macro";
import { BellIcon } from "@phosphor-icons/react/Bell";
import { ImageBrokenIcon } from "@phosphor-icons/react/ImageBroken";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ToolCallSegment } from "#shared/runtime/conversation/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { Button } from "../../components/button/button.tsx";
import {
  CardMediaFrame,
  CardMediaImage,
  CardMediaInner,
} from "../../components/card/card-chrome.ts";
import { ForeignPicture } from "../embeds/foreign-picture.tsx";
import { RowPlaceholder } from "../rows/row-shells.ts";
import { CalloutCard } from "./callout-card.tsx";
import { useToolImage, useToolStore } from "./use-tool-store.ts";

const PosterButton = styled.button`
  display: block;
  border: none;
  background: none;
`;

/** As tall as the picture: a card that shrinks would slip below the question on top. */
const LostPicture = styled.div`
  display: grid;
  height: 100%;
  place-items: center;
  color: var(--text-muted);
`;

interface NotifyToolRowProps {
  tc: ToolCallSegment;
  /**
   * Required here, since the row has no painted form of its own.
   */
  store: Thread;
}

/** What the agent wants the user to see, and the tab that shows more of it. */
export const NotifyToolRow = observer(function NotifyToolRow({ tc, ...props }: NotifyToolRowProps) {
  const store = useToolStore(props.store, tc);
  useToolImage(store);
  const { notifyCallout: callout, notifyImageOpensAction: posterOpens } = store;
  // A placeholder keeps the row's place while the store has no callout. The hooks have to stay
  // above this return.
  if (!callout) return <RowPlaceholder />;

  const open = () => store.openNotifyTab();
  // Without a poster address there is no frame at all. With one, the image is mounted before it is
  // ready to be seen, because its load event is what tells the store that it has arrived.
  const poster = store.notifyPosterUrl && (
    <CardMediaFrame $isClickable={posterOpens}>
      <CardMediaInner>
        {store.imgError ? (
          <LostPicture>
            <ImageBrokenIcon size={24} />
          </LostPicture>
        ) : (
          <CardMediaImage
            // A second try may bring the same address.
            key={String(store.retried)}
            src={store.notifyPosterUrl}
            alt=""
            $isVisible={store.notifyPosterReady}
            onLoad={() => store.handleImageLoad()}
            onError={() => store.handleImageError()}
          />
        )}
      </CardMediaInner>
    </CardMediaFrame>
  );
  // The picture is wrapped in a button only when it opens something. Its alt text is empty, so the
  // button takes the callout's title as its label.
  const media =
    poster && posterOpens ? (
      <PosterButton type="button" aria-label={callout.title} onClick={open}>
        {poster}
      </PosterButton>
    ) : (
      poster
    );
  // When the store has a direct address, the media goes inside ForeignPicture as its child;
  // otherwise it is placed in the card as it is.
  const { notifyDirectImageUrl: address } = store;
  return (
    <CalloutCard
      icon={<BellIcon size={18} weight="fill" />}
      title={callout.title}
      body={callout.body}
      media={address ? <ForeignPicture src={address}>{media}</ForeignPicture> : media}
      actions={store.notifyTabAction && <Button onClick={open}>{t`Open`}</Button>}
    />
  );
});
