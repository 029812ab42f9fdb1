/*
 * Shows its children under a translate and scale, and turns wheel, keys, drags, double clicks and
 * messages of an embedded frame into gestures for applyGesture. Handlers first convert pointer
 * positions to offsets from the container's centre, then pass a gesture to apply, which measures
 * the container and sets the next view. The view is the only state that is drawn; a drag keeps its
 * starting point and view in a ref. A layer for dragging lies over the content only while it is
 * zoomed in.
 */
import {
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import {
  applyGesture,
  frameGesture,
  type Gesture,
  keyGesture,
  type Point,
  unzoomed,
  wheelZoom,
  type ZoomView,
} from "./zoom-view.ts";

const Container = styled.div`
  position: relative;
  width: 100%;
  height: 100%;
  overflow: clip;
`;

const Content = styled.div`
  display: flex;
  align-items: center;
  justify-content: center;
  width: 100%;
  height: 100%;
`;

/** It leaves the bottom edge free, where the controls of a document are. */
const PanLayer = styled.div`
  position: absolute;
  inset: 0 0 64px;
  cursor: grab;
  touch-action: none;

  &:active {
    cursor: grabbing;
  }
`;

interface ZoomablePreviewProps {
  children: ReactNode;
  /** Whether it takes the keys and the messages of its frame. */
  active?: boolean;
  /** Another value shows the content unzoomed. */
  resetKey?: unknown;
}

/** Zooms into a picture or a frame, and moves about in it. */
export function ZoomablePreview({ children, active = true, resetKey }: ZoomablePreviewProps) {
  const container = useRef<HTMLDivElement>(null);
  const drag = useRef<{ from: Point; view: ZoomView } | null>(null);
  const [view, setView] = useState(unzoomed);
  // Both this and the setter below wrap the key in a function, since React would call a key that
  // is itself a function.
  const [shownKey, setShownKey] = useState(() => resetKey);
  // Setting state during render makes React render again at once, so new content is not painted
  // with the old zoom. Object.is keeps a NaN key from looping forever.
  if (!Object.is(shownKey, resetKey)) {
    setShownKey(() => resetKey);
    setView(unzoomed);
  }

  // With from, the gesture applies to that earlier view instead of the current one, as a drag
  // needs.
  const apply = (gesture: Gesture, from?: ZoomView) => {
    const { clientWidth: width = 0, clientHeight: height = 0 } = container.current ?? {};
    setView((current) => applyGesture(from ?? current, gesture, { width, height }));
  };
  const offsetFromCentre = ({ x, y }: Point): Point => {
    const box = container.current?.getBoundingClientRect() ?? new DOMRect();
    // In a box at left 100 with width 400, x = 350 becomes 350 - 100 - 200 = 50, right of the
    // centre.
    return { x: x - box.left - box.width / 2, y: y - box.top - box.height / 2 };
  };

  const onWheel = useEffectEvent((event: WheelEvent) => {
    const { deltaX, deltaY } = event;
    // Browsers report a trackpad pinch as a wheel event with ctrlKey set, so a pinch zooms too.
    const zooms = event.ctrlKey || event.metaKey;
    // A plain wheel over unzoomed content is left to the page, which can still scroll.
    if (!zooms && view.scale === 1) return;
    event.preventDefault();
    if (zooms) apply(wheelZoom(deltaY, offsetFromCentre(pointOf(event))));
    else apply({ type: "pan", by: { x: -deltaX, y: -deltaY } });
  });
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const gesture = (event.ctrlKey || event.metaKey) && keyGesture(event.key);
    if (!gesture) return;
    event.preventDefault();
    apply(gesture);
  });
  const onMessage = useEffectEvent(({ data, source }: MessageEvent) => {
    const frame = container.current?.querySelector("iframe");
    // Any window may post a message here, so only the one inside this preview's frame is heard.
    // The check for a source matters because a detached frame's contentWindow is null as well.
    if (!frame || !source || source !== frame.contentWindow) return;
    const gesture = frameGesture(data, (point) =>
      offsetFromCentre(previewPointToPage(frame, point)),
    );
    if (gesture) apply(gesture);
  });

  useEffect(() => {
    // One signal removes all the listeners when active changes or the component goes. The wheel
    // works even while inactive.
    const ending = new AbortController();
    const { signal } = ending;
    // React's own listener of the wheel is passive, and could not keep the page from zooming.
    container.current?.addEventListener("wheel", (event) => onWheel(event), {
      signal,
      passive: false,
    });
    if (active) {
      window.addEventListener("keydown", (event) => onKeyDown(event), { signal });
      window.addEventListener("message", (event) => onMessage(event), { signal });
    }
    return () => ending.abort();
  }, [active]);

  const onDoubleClick = (event: MouseEvent) => {
    // Browsers show a film in full screen then.
    if ((event.target as Element).closest("button, video, [data-preview-chrome]")) return;
    apply({ type: "toggle", at: offsetFromCentre(pointOf(event)) });
  };
  const startDrag = (event: PointerEvent) => {
    drag.current = { from: pointOf(event), view };
    // Captured, the pointer keeps reporting moves outside the layer; losing the capture ends the
    // drag.
    event.currentTarget.setPointerCapture(event.pointerId);
  };
  const moveDrag = ({ clientX, clientY, buttons }: PointerEvent) => {
    if (!drag.current || !buttons) return;
    const { from, view: atStart } = drag.current;
    // The whole distance since the press is applied to the view at the press. Summing single steps
    // would lose what the clamp cuts off, and the content would drift from the pointer after it
    // was dragged past an edge.
    apply({ type: "pan", by: { x: clientX - from.x, y: clientY - from.y } }, atStart);
  };
  const endDrag = () => {
    drag.current = null;
  };

  const { scale, tx, ty } = view;
  return (
    <Container ref={container} onDoubleClick={onDoubleClick}>
      <Content style={{ transform: `translate(${tx}px, ${ty}px) scale(${scale})` }}>
        {children}
      </Content>
      {scale > 1 && (
        <PanLayer
          onPointerDown={startDrag}
          onPointerMove={moveDrag}
          onLostPointerCapture={endDrag}
        />
      )}
    </Container>
  );
}

function pointOf({ clientX, clientY }: { clientX: number; clientY: number }): Point {
  return { x: clientX, y: clientY };
}

/** The frame may be drawn larger than its page believes. */
function previewPointToPage(frame: HTMLIFrameElement, { x, y }: Point): Point {
  const { left, top, width, height } = frame.getBoundingClientRect();
  // A frame 400 wide inside but drawn 800 wide puts its x = 100 at left + 200. A frame without a
  // size yields NaN, which frameGesture turns into null.
  return { x: left + (x / frame.clientWidth) * width, y: top + (y / frame.clientHeight) * height };
}
