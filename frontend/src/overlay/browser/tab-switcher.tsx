import { type PointerEvent, useRef } from "react";
import styled from "styled-components";
import type { TabIcon } from "#shared/runtime/ground/icons/tab-icon.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Unseen } from "../../components/unseen.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { TabCardIcon } from "./tab-card-icon.tsx";

interface TabCard {
  tabId: string;
  title: string;
  snapshotUri: string | null;
  /** The tab that letting go of the keys chooses. */
  focused: boolean;
  tabIcon: TabIcon;
}

interface TabSwitcherProps extends PanelContentProps {
  items: readonly TabCard[];
  /** These two are for the frame. */
  focusedTabId: string | null;
  releaseKeys: readonly string[];
}

const cardWidth = 200;
const iconSize = 44;

const Row = styled.div`
  display: flex;
  justify-content: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.xl}px;
`;

const Card = styled.button.attrs({ type: "button" })`
  display: grid;
  flex: 0 1 ${cardWidth}px;
  align-content: start;
  gap: ${spacing.md}px;
  min-width: 0;
  padding: 0;
  border: 0;
  background: transparent;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;

  &[aria-current] {
    color: var(--text-primary);
  }
`;

const Picture = styled.span`
  display: flex;
  align-items: center;
  justify-content: center;
  min-height: 0;
  aspect-ratio: 4 / 3;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  background: var(--fill-subtle);
  ${smoothCorners("12px")}

  ${Card}:hover & {
    border-color: var(--blue);
  }

  [aria-current] > & {
    border-color: var(--blue);
    box-shadow: 0 0 0 2px var(--blue);
  }

  /* With very many tabs. */
  > svg {
    max-width: 70%;
  }

  > img {
    width: 100%;
    height: 100%;
    object-fit: cover;
    object-position: top;
  }
`;

const Title = styled.span`
  ${oneLine}
`;

/** The tabs of a window, side by side, while the keys that lead through them are held. */
export function TabSwitcher({ items, onAction }: TabSwitcherProps) {
  const pointer = useRef<string>(undefined);

  /** The cards may come up under a pointer that rests, which chooses none. */
  const onPointerMove = ({ clientX, clientY }: PointerEvent, { tabId, focused }: TabCard) => {
    const place = `${clientX} ${clientY}`;
    const hasMoved = pointer.current !== undefined && pointer.current !== place;
    pointer.current = place;
    if (hasMoved && !focused) onAction({ type: "hover", tabId });
  };

  return (
    <Row role="group">
      <Unseen role="status">{items.find(({ focused }) => focused)?.title}</Unseen>
      {items.map((item) => (
        <Card
          key={item.tabId}
          tabIndex={-1}
          aria-current={item.focused || undefined}
          onPointerMove={(event) => onPointerMove(event, item)}
          onClick={() => onAction({ type: "select", tabId: item.tabId })}
        >
          <Picture>
            {item.snapshotUri ? (
              <img src={item.snapshotUri} alt="" draggable={false} />
            ) : (
              <TabCardIcon icon={item.tabIcon} size={iconSize} />
            )}
          </Picture>
          <Title>{item.title}</Title>
        </Card>
      ))}
    </Row>
  );
}
