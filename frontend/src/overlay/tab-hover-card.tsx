/*
 * Draws one hover card that slides under the tab it describes, and tells its opener which area it
 * fills. A resize observer measures the content, whose height then sets the card's own, and each
 * measurement or change of place goes through report to onLayout. While the card slides, the
 * reported area spans both its old and new place; when a transition ends, it shrinks to the card.
 * Pointer entry, leaving and button presses go out as actions.
 */
import { t } from "@lingui/core/macro";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { PushPinSlashIcon } from "@phosphor-icons/react/PushPinSlash";
import { XIcon } from "@phosphor-icons/react/X";
import {
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled, { keyframes } from "styled-components";
import type {
  TabHoverCardEvent,
  TabHoverCardProps,
  TabHoverCardRun,
} from "#shared/types/tab-hover-card.ts";
import { smoothCorners } from "../components/tokens/corners.ts";
import { oneLine } from "../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";
import { glassIn, glassSurface } from "../components/tokens/surfaces.ts";
import type { WidgetContentProps } from "./panel-content.ts";

const cardWidth = 280;
/** Both sides together. */
const borders = 2;
const leastLeft = 32;

/**
 * The width is without the borders, so the outer width is 282.
 */
const Card = styled.div`
  position: absolute;
  top: 0;
  left: 0;
  box-sizing: content-box;
  width: ${cardWidth}px;
  overflow: clip;
  transform-origin: top;
  ${glassSurface}
  box-shadow: 0 6px 24px rgb(0 0 0 / 0.22);
  ${smoothCorners("20px")}

  /* A view of its own cuts it off, but not where the strip of the divider lies below. */
  [data-shell="desktop"] & {
    box-shadow: none;
  }

  @media (prefers-reduced-motion: no-preference) {
    animation: ${glassIn} 120ms ease-out;
    transition: translate 180ms cubic-bezier(0.2, 0, 0, 1), height 180ms cubic-bezier(0.2, 0, 0, 1);
  }
`;

const Texts = styled.div`
  display: grid;
  gap: ${spacing.xs}px;
  padding: 10px ${spacing.lg}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: 1.4;
  overflow-wrap: anywhere;
`;

const Title = styled.div`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 500;
`;

const Meta = styled.div`
  color: var(--text-muted);
  ${oneLine}
`;

/**
 * With only a start given, it ends at the element's own height limit and opacity.
 */
const growIn = keyframes`
  from { opacity: 0; max-height: 0; }
`;

const Snapshot = styled.img`
  display: block;
  width: 100%;
  max-height: 160px;
  border-top: 1px solid var(--border);
  object-fit: cover;
  object-position: top;
  animation: ${growIn} 180ms ease-out;
`;

const Actions = styled.div`
  display: flex;
  gap: ${spacing.sm}px;
  padding: ${spacing.sm}px;
  border-top: 1px solid var(--border);
`;

const Action = styled.button.attrs({ type: "button" })`
  display: flex;
  flex: 1;
  align-items: center;
  justify-content: center;
  gap: ${spacing.field}px;
  height: 26px;
  border: 0;
  background: transparent;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  ${smoothCorners("12px")}

  &:hover {
    background: var(--fill-hover);
    color: var(--text-primary);
  }
`;

/** The card under a chip of the strip. It is one card, which slides from chip to chip. */
export function TabHoverCard(props: TabHoverCardProps & WidgetContentProps) {
  const { title, subtitle, meta, snapshotUri, targetCenterX, tabId, pinId, isPinned } = props;
  const { windowWidth } = props;
  // Only an explicit false takes a button away; left undefined, it is offered.
  const offersPin = props.hasActions && props.canPin !== false;
  const offersClose = props.hasActions && props.canClose !== false;
  const hasButtons = offersPin || offersClose;
  const content = useRef<HTMLDivElement>(null);
  // Unset until the first measurement, then a number, so that the height transition has two
  // lengths to run between.
  const [height, setHeight] = useState<number>();

  const mostLeft = windowWidth - cardWidth - spacing.md;
  // Centred under the target, then kept inside: in a wide window a centre of 500 gives 360, and
  // one of 100 gives -40 and so 32. The left limit is applied last and wins where the window is
  // too narrow for both.
  const left = Math.round(Math.max(leastLeft, Math.min(targetCenterX - cardWidth / 2, mostLeft)));
  /** Where it slides from. */
  const lastLeft = useRef(left);

  const report = useEffectEvent((measured = height ?? 0) => {
    setHeight(measured);
    const x = Math.min(left, lastLeft.current);
    // Sliding from 100 to 300 gives x 100 and width 300 + 280 + 2 - 100 = 482, so neither end is
    // cut off.
    const width = Math.max(left, lastLeft.current) + cardWidth + borders - x;
    const filled = { x, y: 0, width, height: measured + borders };
    props.onLayout({ width: windowWidth, height: filled.height, filled });
  });
  const arrive = () => {
    // From here on start and target are the same, so the area is the card's 282 alone.
    lastLeft.current = left;
    report();
  };
  useEffect(() => {
    // On the first run both are equal, and the observer makes the first report instead.
    if (lastLeft.current !== left) report();
  }, [left]);
  useLayoutEffect(() => {
    // The inner element is watched, as the card's own height is set from this. A content height of
    // 84.3 becomes 85, and 87 with the borders.
    const observer = new ResizeObserver(([entry]) =>
      report(Math.ceil(entry?.contentRect.height ?? 0)),
    );
    if (content.current) observer.observe(content.current);
    return () => observer.disconnect();
  }, []);

  const send = (event: TabHoverCardEvent) => props.onAction({ type: "tab-hover-card", ...event });
  // Acts on the press, without waiting for the click, and only for the main button.
  const run = (action: TabHoverCardRun["action"]) => (event: PointerEvent) => {
    event.preventDefault();
    if (event.button === 0) send({ kind: "run", action, tabId, pinId });
  };

  return (
    <Card
      role="group"
      aria-label={title}
      style={{ height, translate: left, pointerEvents: hasButtons ? "auto" : "none" }}
      onPointerEnter={() => send({ kind: "hover" })}
      onPointerLeave={() => send({ kind: "leave" })}
      onTransitionEnd={arrive}
    >
      <div ref={content}>
        <Texts>
          <Title>{title}</Title>
          {subtitle && <div>{subtitle}</div>}
          {meta && <Meta>{meta}</Meta>}
        </Texts>
        {snapshotUri && <Snapshot src={snapshotUri} alt="" />}
        {hasButtons && (
          <Actions>
            {offersPin && (
              <Action onPointerDown={run("toggle-pin")}>
                {isPinned ? <PushPinSlashIcon size={13} /> : <PushPinIcon size={13} />}
                {isPinned ? t`Unpin` : t`Pin`}
              </Action>
            )}
            {offersClose && (
              <Action onPointerDown={run("close")}>
                <XIcon size={13} />
                {t`Close`}
              </Action>
            )}
          </Actions>
        )}
      </div>
    </Card>
  );
}
