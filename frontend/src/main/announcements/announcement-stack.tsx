/*
 * Keeps the stack of active announcements and the dialog for the opened one. Cards report their
 * heights, `layOutStack` turns these into places, and `styleAt` turns the places into CSS. A
 * dismissed card first moves to `leaving`, where it fades while the others close the gap, and only
 * then is it dismissed in the store.
 */
import { observer } from "mobx-react-lite";
import { type CSSProperties, useState } from "react";
import styled from "styled-components";
import { announcementsOf } from "#shared/runtime/workspace/preferences/announcements-store.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { shellLayers } from "../../components/tokens/layers.ts";
import { runtime } from "../../runtime.ts";
import { AnnouncementCard } from "./announcement-card.tsx";
import { layOutStack } from "./stack-layout.ts";

/**
 * A little longer than the card's fade of 0.24s, so that the card is invisible by the time it is
 * removed.
 */
const exitMs = 260;

const Stack = styled.div`
  position: fixed;
  bottom: 16px;
  left: 16px;
  z-index: ${shellLayers.announcements};
  width: 340px;
  transition: height 0.32s;
`;

/** The cards in the window's lower left corner, which fan out under the pointer. */
export const AnnouncementStack = observer(function AnnouncementStack() {
  const announcements = announcementsOf(runtime);
  const { activeCards, openCard } = announcements;
  const [isFanned, setFanned] = useState(false);
  const [heights, setHeights] = useState<Record<string, number>>({});
  /** Cards that fade out, each where it stood. */
  const [leaving, setLeaving] = useState<Record<string, CSSProperties>>({});

  // Has to stay below the hooks, which React needs in the same order at each render.
  if (!announcements.hostVisible) return null;

  // Cards on their way out no longer count for the layout, though they are still drawn below.
  const staying = activeCards.filter(({ id }) => !leaving[id]);
  const { height, places } = layOutStack(
    staying.map(({ id }) => heights[id]),
    isFanned,
  );
  // Behind a front card of 74px, a second one of 100px has a lift of 74 + 12.5 - 100 = -13.5. It
  // is moved down by 13.5px, and as much is clipped off its foot.
  const styleAt = (index: number): CSSProperties => {
    const { lift = 0, scale = 1, isHidden = false } = places[index] ?? {};
    return {
      transform: `translateY(${-lift}px) scale(${scale})`,
      // A card that is taller than the front one would stick out below it.
      clipPath: lift < 0 ? `inset(0 0 ${-lift}px)` : undefined,
      zIndex: staying.length - index,
      opacity: isHidden ? 0 : undefined,
      pointerEvents: isFanned || index === 0 ? undefined : "none",
    };
  };
  const dismiss = (id: string, style: CSSProperties) => {
    // Keeps the last style, so the card fades where it stood, above the others and deaf to a
    // second click.
    setLeaving({ ...leaving, [id]: { ...style, zIndex: 1000, opacity: 0, pointerEvents: "none" } });
    setTimeout(() => announcements.dismiss(id), exitMs);
  };

  return (
    <Stack
      style={{ height }}
      onMouseEnter={() => setFanned(true)}
      onMouseLeave={() => setFanned(false)}
    >
      {activeCards.map((card) => {
        const { id } = card;
        // The style in `leaving` has to come first, as such a card is not in `staying` and has no
        // index there.
        const style = leaving[id] ?? styleAt(staying.indexOf(card));
        return (
          <AnnouncementCard
            key={id}
            card={card}
            style={style}
            onMeasure={(measured) => {
              // Ignoring an equal height ends the cycle of measuring and rendering. The update
              // builds on `known`, since several cards may report in one pass.
              if (heights[id] !== measured) setHeights((known) => ({ ...known, [id]: measured }));
            }}
            onOpen={() => announcements.clickCard(id, (open) => open())}
            onDismiss={() => dismiss(id, style)}
          />
        );
      })}
      {openCard && (
        <OverlayModal
          open
          contentKey={PanelContentKey.Announcement}
          contentProps={{
            announcementId: openCard.id,
            title: openCard.title,
            subtitle: openCard.subtitle ?? "",
          }}
          maxWidth={440}
          dimBackground
          onAction={() => announcements.acknowledge()}
          onOpenChange={() => announcements.closeOpen()}
        />
      )}
    </Stack>
  );
});
