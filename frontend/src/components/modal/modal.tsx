import { t } from "@lingui/core/macro";
import { Dialog, VisuallyHidden } from "radix-ui";
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import styled, { css, keyframes } from "styled-components";
import { focusPlace, isFocusNowhere, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { useSecondClickGuard } from "../button/use-second-click-guard.ts";
import { FocusKeeper } from "../overlay/focus-keeper.ts";
import { usePortalContainer } from "../overlay/inside-panel.ts";
import { KeyLayer } from "../shortcut/key-layer.ts";
import { raised } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { fadeIn } from "../tokens/fade-in.ts";
import { documentLayers } from "../tokens/layers.ts";
import { DialogLetters } from "./dialog-letters.ts";
import { DialogSpeech, type SpokenParts } from "./dialog-speech.tsx";

export type ModalPlacement = "center" | "top-right";
export type ModalSurface = "default" | "glass";

export interface ModalProps {
  children: ReactNode;
  /** Asked for by Escape and by a press beside the dialog; the owner then stops drawing it. */
  onClose(): void;
  maxWidth?: number;
  /** Keeps the top edge in place while the dialog's own height changes: it hangs in a stage this high. */
  stageHeight?: number;
  zIndex?: number;
  dimBackground?: boolean;
  /** Drawn in the stage below the dialog. */
  afterContent?: ReactNode;
  overflow?: CSSProperties["overflow"];
  /** The top edge stays where it first appeared. */
  pinTop?: boolean;
  placement?: ModalPlacement;
  surface?: ModalSurface;
  /** False leaves the focus where it is, also on closing. */
  focusOnOpen?: boolean;
  /** Escape in a text field only leaves the field; a second one closes. */
  escapeBlursFields?: boolean;
}

const growIn = keyframes`
  from { opacity: 0; transform: scale(0.97); }
`;

const Scrim = styled.div<{ $isDimmed: boolean }>`
  position: fixed;
  inset: 0;
  background: ${({ $isDimmed }) => ($isDimmed ? "var(--scrim)" : "transparent")};
  pointer-events: auto;
  animation: ${fadeIn} 0.15s;
  -webkit-app-region: no-drag;
`;

const placements = {
  center: css`
    align-items: center;
    justify-content: center;
    padding: 48px;
  `,
  "top-right": css`
    align-items: flex-start;
    justify-content: flex-end;
    padding: 48px 24px 48px 48px;
  `,
};

const Positioner = styled.div<{ $placement: ModalPlacement }>`
  position: fixed;
  inset: 0;
  display: flex;
  pointer-events: none;
  ${({ $placement }) => placements[$placement]}

  @media (max-width: 560px) {
    padding: 16px;
  }
`;

const Stage = styled.div`
  width: 100%;

  & > * {
    pointer-events: auto;
  }
`;

const surfaces = {
  default: css`
    background: ${raised("--modal-bg")};
  `,
  glass: css`
    background: ${raised("--tovane-modal-surface-bg")};
    backdrop-filter: blur(28px) saturate(145%);
  `,
};

const Panel = styled(Dialog.Content)<{ $surface: ModalSurface }>`
  position: relative;
  display: flex;
  flex-direction: column;
  max-height: calc(100vh - 96px);
  border: 1px solid var(--border-strong);
  color: var(--text-primary);
  box-shadow: 0 24px 80px var(--scrim), 0 4px 16px var(--scrim);
  -webkit-app-region: no-drag;
  animation: ${growIn} 0.15s;
  ${smoothCorners("var(--radius-xl)")}
  ${({ $surface }) => surfaces[$surface]}

  @media (prefers-reduced-motion: reduce) {
    animation: none;
  }
`;

/** What floats above a dialog and belongs to it. A tooltip is in nobody's way. */
const openFloating = '[data-radix-popper-content-wrapper]:not(:has([role="tooltip"]))';

/** The one frame of dialogs: a scrim over the page, and a panel that keeps the focus. */
export function Modal({
  children,
  onClose,
  maxWidth = 460,
  stageHeight,
  zIndex = documentLayers.dialog,
  dimBackground = true,
  afterContent,
  overflow = "hidden",
  pinTop = false,
  placement = "center",
  surface = "default",
  focusOnOpen = true,
  escapeBlursFields = true,
}: ModalProps) {
  const container = usePortalContainer();
  const panel = useRef<HTMLDivElement>(null);
  const pressedBesideFloating = useRef(false);
  const dropSecondClick = useSecondClickGuard();
  const [{ title, text }, speakFor] = useState<SpokenParts>({ title: [], text: [] });
  const [pinnedTop, setPinnedTop] = useState<number | null>(null);
  // Taken before the content is there, which may focus a field of its own at once.
  const [focusedBefore] = useState(() => focusPlace());

  useLayoutEffect(() => {
    const { element } = focusedBefore;
    if (element instanceof HTMLElement && element.isContentEditable) element.blur();
  }, [focusedBefore]);

  // The offset is free of the opening motion, which scales the panel.
  useLayoutEffect(() => {
    if (pinTop && panel.current) setPinnedTop((top) => top ?? panel.current?.offsetTop ?? null);
  }, [pinTop]);

  const takeFocus = (event: Event) => {
    event.preventDefault();
    if (focusOnOpen) panel.current?.focus({ preventScroll: true });
  };

  const returnFocus = (event: Event) => {
    event.preventDefault();
    if (focusOnOpen && isFocusNowhere()) returnFocusTo(focusedBefore);
  };

  const onEscape = (event: KeyboardEvent) => {
    const focused = document.activeElement;
    if (!escapeBlursFields || !(focused instanceof HTMLElement) || !focused.matches(textFields)) {
      return;
    }
    event.preventDefault();
    // The keyboard stays in the dialog: on the page around it, Tab leads nowhere.
    if (panel.current?.contains(focused)) panel.current.focus({ preventScroll: true });
    else focused.blur();
  };

  const onPressOutside = (event: CustomEvent<{ originalEvent: Event }>) => {
    const { target } = event.detail.originalEvent;
    const isOnScrim = target instanceof HTMLElement && target.dataset.modalScrim !== undefined;
    if (!isOnScrim || pressedBesideFloating.current) event.preventDefault();
  };

  const stage = stageHeight === undefined ? undefined : `min(${stageHeight}px, 100vh - 96px)`;
  // The window may get smaller than it was.
  const pinned = pinnedTop === null ? undefined : `min(${pinnedTop}px, 50vh)`;
  const fixedTop = pinned ?? (stage && placement === "center" && `(100vh - ${stage}) / 2`);

  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal container={container}>
        <div onClickCapture={dropSecondClick}>
          <Scrim
            data-modal-scrim=""
            $isDimmed={dimBackground}
            style={{ zIndex }}
            // It would take the keyboard from the panel, which may stay.
            onMouseDown={(event) => event.preventDefault()}
            // The press closes a menu at once; the dialog hears of it only after the click.
            onPointerDown={() => {
              pressedBesideFloating.current = document.querySelector(openFloating) !== null;
            }}
          />
          <Positioner
            $placement={placement}
            style={{
              zIndex: zIndex + 1,
              ...(pinned && { alignItems: "flex-start", paddingTop: pinned }),
            }}
          >
            <Stage style={{ maxWidth, height: stage }}>
              <Panel
                ref={panel}
                data-allow-shell-tab-focus="true"
                // Else Tab leads out of it from where it is no stop, such as the panel itself.
                data-tab-ring=""
                {...(title.length > 0 && { "aria-labelledby": title.join(" ") })}
                aria-describedby={text.join(" ") || undefined}
                $surface={surface}
                style={{
                  overflow,
                  // Where the top edge stays in place, the dialog grows down to the window's end.
                  ...(fixedTop && { maxHeight: `calc(100vh - 48px - ${fixedTop})` }),
                }}
                onOpenAutoFocus={takeFocus}
                onCloseAutoFocus={returnFocus}
                onEscapeKeyDown={onEscape}
                onPointerDownOutside={onPressOutside}
              >
                <KeyLayer />
                <FocusKeeper panel={panel} />
                <DialogLetters panel={panel} />
                <VisuallyHidden.Root>
                  <Dialog.Title>{t`Dialog`}</Dialog.Title>
                </VisuallyHidden.Root>
                <DialogSpeech value={speakFor}>{children}</DialogSpeech>
              </Panel>
              {afterContent}
            </Stage>
          </Positioner>
        </div>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
