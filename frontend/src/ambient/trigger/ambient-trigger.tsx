/*
 * Draws a pill in a corner of the window that can be dragged to another corner and that opens,
 * while the pointer is over it, into two buttons and the list of threads. During a drag the
 * position is written straight to the container's style and the pieces are measured at each move;
 * only the drop sets React state. The ref hasMoved ties press and click together: a drag sets it
 * and the click that may follow reads it, so that a drag does not open the text entry as well.
 */
import { t } from "@lingui/core/macro";
import { KeyboardIcon } from "@phosphor-icons/react/Keyboard";
import { MicrophoneIcon } from "@phosphor-icons/react/Microphone";
import { observer } from "mobx-react-lite";
import {
  type ComponentProps,
  type PointerEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import type { AmbientTriggerBadge } from "#shared/types/ambient.ts";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import type { AmbientPage } from "../ambient-page.ts";
import { surface } from "../surface.ts";
import { usePiece, windowPieces } from "../window-pieces.ts";
import { AmbientMark } from "./ambient-mark.tsx";
import { AmbientShelf } from "./ambient-shelf.tsx";
import { type Corner, isDrag, nearestCorner } from "./trigger-corner.ts";

const edgePx = 20;

/** Between the list and the pill the pointer is outside of the window. */
const closeDelayMs = 250;

/**
 * The pill comes first in the document. In a lower corner the reversed column puts the list above
 * it, so the pill keeps its place when the list opens.
 */
const Container = styled.div`
  position: fixed;
  z-index: 1;
  display: flex;
  flex-direction: column;
  gap: 8px;
  align-items: flex-start;
  pointer-events: auto;

  &[data-from-bottom] {
    flex-direction: column-reverse;
  }

  &[data-from-right] {
    align-items: flex-end;
  }
`;

/**
 * Without touch-action: none the browser could take a drag by touch for a scroll and cancel the
 * pointer.
 */
const Pill = styled.div`
  ${surface}
  position: relative;
  display: flex;
  align-items: center;
  justify-content: center;
  width: 40px;
  height: 40px;
  border-radius: 20px;
  cursor: grab;
  touch-action: none;

  &[data-open] {
    width: 74px;
  }

  &:active {
    cursor: grabbing;
  }
`;

/**
 * The display set here would override the browser's own rule for hidden, so that rule has to be
 * repeated.
 */
const MarkSlot = styled.span`
  display: grid;
  place-items: center;

  &[hidden] {
    display: none;
  }
`;

const PillButton = styled.button`
  position: relative;
  display: grid;
  place-items: center;
  width: 32px;
  height: 32px;
  border: 0;
  border-radius: 16px;
  background: transparent;
  color: var(--text-secondary);

  &:is(:hover, :focus-visible) {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

/**
 * Stands above its button in a lower corner and below it in an upper one, away from the window's
 * edge. The negated selectors test the direct parent of the pill; a plain ancestor test would
 * match in each corner, since some element further up always lacks the attribute.
 */
const Tip = styled.span`
  ${surface}
  position: absolute;
  z-index: 2;
  display: flex;
  gap: 8px;
  align-items: center;
  padding: 4px 6px 4px 10px;
  border-radius: 8px;
  color: var(--text-primary);
  font-size: 12px;
  white-space: nowrap;
  pointer-events: none;

  [data-from-bottom] & {
    bottom: calc(100% + 10px);
  }

  :not([data-from-bottom]) > ${Pill} & {
    top: calc(100% + 10px);
  }

  [data-from-right] & {
    right: 0;
  }

  :not([data-from-right]) > ${Pill} & {
    left: 0;
  }
`;

const Disc = styled.span`
  position: absolute;
  top: -5px;
  right: -5px;
  display: grid;
  place-items: center;
  width: 20px;
  height: 20px;
  border-radius: 10px;
  background: #d4d4d4;
  color: #181818;
  font-size: 11px;
  font-weight: 700;
  font-variant-numeric: tabular-nums;

  &[data-tone="blue"] {
    background: white;
    color: #0a58d0;
  }
`;

export const AmbientTrigger = observer(function AmbientTrigger({ page }: { page: AmbientPage }) {
  const [isOpen, setOpen] = useState(false);
  // Each mount begins at the lower left; the chosen corner is kept nowhere but in this state.
  const [corner, setCorner] = useState<Corner>({ fromRight: false, fromBottom: true });
  const container = useRef<HTMLDivElement>(null);
  const pill = usePiece<HTMLDivElement>();
  // The timer and the drag flag are refs, because handlers change them without anything to draw.
  const closing = useRef<number>(undefined);
  const hasMoved = useRef(false);

  // Drops a pending close, which would otherwise still fire after the unmount.
  useEffect(() => () => clearTimeout(closing.current), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the pieces move with the corner
  useLayoutEffect(() => windowPieces.measure(), [corner]);

  const enter = () => {
    clearTimeout(closing.current);
    setOpen(true);
  };
  // The earlier timer is cleared first, so at most one is pending and enter can cancel it by its
  // id.
  const leave = () => {
    clearTimeout(closing.current);
    closing.current = window.setTimeout(() => setOpen(false), closeDelayMs);
  };

  const begin = ({ button, clientX, clientY, pointerId }: PointerEvent) => {
    const box = container.current?.getBoundingClientRect();
    // Reset at the press and not at the drop, because the click comes after the pointerup and
    // still has to see whether there was a drag.
    hasMoved.current = false;
    if (!box || button !== 0) return;
    // One signal serves all three listeners, so a single abort removes them together.
    const released = new AbortController();
    const { signal } = released;
    // Offsets count from the press: a box at x 20 that is pressed at 40 and moved to 100 is placed
    // at 80.
    const move = (event: globalThis.PointerEvent) => {
      const [dx, dy] = [event.clientX - clientX, event.clientY - clientY];
      // Small movements are ignored until isDrag holds once; after that the box follows even back
      // to where it started.
      if (!container.current || !(hasMoved.current || isDrag(dx, dy))) return;
      // From now on the release presses no button.
      if (!hasMoved.current) pill.current?.setPointerCapture(pointerId);
      hasMoved.current = true;
      place(container.current, { left: `${box.x + dx}px`, top: `${box.y + dy}px` });
      // A move changes no size, so the ResizeObserver stays silent and the pieces have to be
      // measured by hand.
      windowPieces.measure();
    };
    const drop = () => {
      released.abort();
      if (!hasMoved.current || !container.current) return;
      // Shadows the global window inside drop only; innerWidth and innerHeight still come from the
      // global one.
      const window = { width: innerWidth, height: innerHeight };
      const nearest = nearestCorner(container.current.getBoundingClientRect(), window);
      // React writes only the style values that differ from its last render. Dropped into the same
      // corner nothing differs for it, so the left and top of the drag would stay unless they were
      // undone here.
      place(container.current, placeOf(nearest));
      // nearestCorner returns a new object each time, so the layout effect measures again even
      // when the corner is the same.
      setCorner(nearest);
      setOpen(false);
    };
    // They listen on the window, as the pointer can leave the pill before it is captured.
    window.addEventListener("pointermove", move, { signal });
    window.addEventListener("pointerup", drop, { signal });
    window.addEventListener("pointercancel", drop, { signal });
  };

  return (
    <Container
      ref={container}
      data-ambient-hit=""
      data-from-right={corner.fromRight || undefined}
      data-from-bottom={corner.fromBottom || undefined}
      style={placeOf(corner)}
      onPointerEnter={enter}
      onPointerLeave={leave}
      // The message box keeps the keyboard.
      onMouseDown={(event) => event.preventDefault()}
    >
      <Pill
        ref={pill}
        data-ambient-hit=""
        data-open={isOpen || undefined}
        onPointerDown={begin}
        onClick={() => hasMoved.current || page.enterText()}
      >
        {/* It stays, since React is not told that the pointer has left what was removed. */}
        <MarkSlot hidden={isOpen}>
          <AmbientMark />
          {!isOpen && <Badge {...page.state.triggerBadge} />}
        </MarkSlot>
        {isOpen && (
          <>
            <TippedButton
              aria-label={t`Talk to Tovane`}
              tip={t`Talk`}
              keys="~"
              onPress={() => page.send({ type: "enterListen" })}
            >
              <MicrophoneIcon size={17} />
            </TippedButton>
            <TippedButton
              aria-label={t`Type to Tovane`}
              tip={t({ message: "Type", context: "verb" })}
              keys="alt+t"
              onPress={() => page.enterText()}
            >
              <KeyboardIcon size={17} />
            </TippedButton>
          </>
        )}
      </Pill>
      {isOpen && <AmbientShelf page={page} />}
    </Container>
  );
});

/**
 * The hook for the disc sits in a component of its own, so it registers when a badge appears and
 * unregisters when the tone becomes "none".
 */
function Badge({ tone, spinning, count }: AmbientTriggerBadge) {
  return tone === "none" ? null : <BadgeDisc {...{ tone, spinning, count }} />;
}

/**
 * The disc reaches beyond the pill's edge, so it has to be a piece itself; a window cut along the
 * pill alone would take off that part.
 */
function BadgeDisc({ tone, spinning, count }: AmbientTriggerBadge) {
  const disc = usePiece<HTMLSpanElement>();
  return (
    <Disc ref={disc} data-ambient-hit="" data-tone={tone}>
      {spinning ? (
        <SpinnerRing
          size={10}
          borderWidth={1.5}
          color="currentColor"
          trackColor="transparent"
          spinDurationS={0.8}
        />
      ) : (
        count
      )}
    </Disc>
  );
}

interface TippedButtonProps extends ComponentProps<"button"> {
  tip: string;
  /**
   * Only shown as a hint; nothing here listens for these keys.
   */
  keys: string;
  onPress(): void;
}

/**
 * The rest is spread first, so the type and the handlers set here win over those that are passed
 * in.
 */
function TippedButton({ tip, keys, onPress, children, ...rest }: TippedButtonProps) {
  const [isHovered, setHovered] = useState(false);
  return (
    <PillButton
      {...rest}
      type="button"
      onClick={(event) => {
        // The pill has a use of its own for a click.
        event.stopPropagation();
        onPress();
      }}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      {children}
      {isHovered && <ButtonTip tip={tip} keys={keys} />}
    </PillButton>
  );
}

/**
 * Mounted only while the button is hovered, so the tip is a piece of the window for just that
 * time. It is hidden from screen readers, as the buttons here carry labels of their own.
 */
function ButtonTip({ tip, keys }: Pick<TippedButtonProps, "tip" | "keys">) {
  const piece = usePiece<HTMLSpanElement>();
  return (
    <Tip ref={piece} aria-hidden>
      {tip}
      <ShortcutHint combo={keys} />
    </Tip>
  );
}

/**
 * Names all four sides, so that a new corner also clears the old one: the lower right gives 20px
 * for right and bottom, and "auto" for left and top.
 */
function placeOf({ fromRight, fromBottom }: Corner) {
  const edge = `${edgePx}px`;
  return {
    left: fromRight ? "auto" : edge,
    right: fromRight ? edge : "auto",
    top: fromBottom ? "auto" : edge,
    bottom: fromBottom ? edge : "auto",
  };
}

/**
 * Sides that are left out become "auto". If a drag set left while right kept its 20px, the
 * container would be stretched between the two.
 */
function place(element: HTMLElement, sides: Partial<ReturnType<typeof placeOf>>) {
  const { left = "auto", right = "auto", top = "auto", bottom = "auto" } = sides;
  Object.assign(element.style, { left, right, top, bottom });
}
