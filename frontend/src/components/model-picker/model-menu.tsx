/*
 * Puts a caller's trigger on the page and opens the model picker in a panel of its own, which gets
 * its content as data through `useOwnPanel`. A click or the imperative handle changes the open
 * state through `changeOpen`; the panel's choices come back through `onAction` and its end through
 * `onClose`. The focus is noted before opening, so that it can go back there after a choice.
 */
import { t } from "@lingui/core/macro";
import { Slot } from "radix-ui";
import { type ReactElement, type Ref, useImperativeHandle, useRef, useState } from "react";
import styled from "styled-components";
import { type FocusPlace, focusPlace, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { DismissGuard } from "../overlay/dismiss-guard.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";
import { useOwnPanel } from "../overlay/use-own-panel.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import {
  type ModelChoice,
  type ModelPanelAction,
  type ModelPickerState,
  modelPanelWidth,
} from "./model-rows.ts";

const Container = styled.span`
  display: inline-flex;
  min-width: 0;

  &[data-full-width="true"] {
    display: grid;
    width: 100%;
  }
`;

export interface ModelMenuHandle {
  open(): void;
  close(): void;
  toggle(): void;
}

interface ModelMenuProps extends ModelPickerState {
  ref?: Ref<ModelMenuHandle>;
  onSelect(modelId: string, choice: ModelChoice): void;
  /** A click whose default its own handler prevents opens nothing. */
  trigger(state: { open: boolean }): ReactElement;
  tooltipContent?: string;
  tooltipShortcut?: string;
  onOpenChange?(open: boolean): void;
  fullWidthTrigger?: boolean;
}

/** A button that opens the picker of models above everything. */
export function ModelMenu({
  ref,
  onSelect,
  trigger,
  tooltipContent,
  tooltipShortcut,
  onOpenChange,
  fullWidthTrigger,
  width = modelPanelWidth,
  ...state
}: ModelMenuProps) {
  const [open, setOpen] = useState(false);
  const [dismissals] = useState(() => new DismissGuard());
  const anchor = useRef<HTMLElement>(null);
  const focusBefore = useRef<FocusPlace>(null);
  // The handlers and the trigger are taken out by name above, so `state` holds just what the
  // picker shows. A new function prop must be taken out there too, or it ends up in the panel's
  // data.
  const contentProps = { ...state, width, edgeToEdge: true };

  // A call that changes nothing stops here, so closing twice tells `onOpenChange` once, and a
  // second opening does not overwrite the noted focus.
  const changeOpen = (next: boolean) => {
    if (next === open) return;
    if (next) focusBefore.current = focusPlace();
    setOpen(next);
    onOpenChange?.(next);
  };
  // Without a dependency list the handle is renewed after each render. Otherwise `toggle` would go
  // on using the `open` of the first one.
  useImperativeHandle(ref, () => ({
    open: () => changeOpen(true),
    close: () => changeOpen(false),
    toggle: () => changeOpen(!open),
  }));

  const label = t`Model`;
  useOwnPanel({
    open,
    anchor,
    kind: "menu",
    // Gives null while the trigger is not mounted, since there is no rectangle to place the panel
    // by.
    describe: (id) =>
      anchor.current && {
        id,
        kind: "menu",
        contentKey: PanelContentKey.ModelSelectPanel,
        contentProps,
        label,
        surface: "bare",
        trigger: "click",
        anchor: roundedRect(anchor.current),
        side: "top",
        align: "start",
        sideOffset: 6,
        minWidth: width,
      },
    liveFields: { contentProps, label },
    onAction(action) {
      // What remains after `type` and `modelId` is the effort and cost tier, handed on as the
      // choice.
      const { type, modelId, ...choice } = action as PanelAction & ModelPanelAction;
      if (type === "select" || type === "apply") onSelect(modelId, choice);
    },
    onClose(reason) {
      if (reason === "dismiss") dismissals.noteDismissed();
      // Who has chosen a model goes on writing.
      if (reason === "select" && focusBefore.current) returnFocusTo(focusBefore.current);
      changeOpen(false);
    },
  });

  const button = (
    <Container data-full-width={fullWidthTrigger}>
      <Slot.Root
        ref={anchor}
        aria-haspopup="menu"
        aria-expanded={open}
        onPointerDown={() => dismissals.notePress()}
        onClick={(event) => {
          // While the menu is open a click closes it without asking the guard. While it is closed,
          // the guard may drop the click, so that a press which has just dismissed the menu does
          // not open it again.
          if (!event.defaultPrevented && (open || !dismissals.ignores(event))) changeOpen(!open);
        }}
      >
        {trigger({ open })}
      </Slot.Root>
    </Container>
  );
  if (!tooltipContent) return button;
  return (
    <Tooltip content={tooltipContent} shortcut={tooltipShortcut}>
      {button}
    </Tooltip>
  );
}
