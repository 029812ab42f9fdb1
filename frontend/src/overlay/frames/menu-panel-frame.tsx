import { DropdownMenu } from "radix-ui";
import { useRef } from "react";
import styled, { css } from "styled-components";
import type { MenuPanel, PanelAction, PanelCloseReason } from "#shared/types/overlay.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { glassDropdownSurface, glassIn } from "../../components/tokens/surfaces.ts";
import { panelFrameAttribute } from "../escape-key.ts";
import { AnchorBox } from "./anchor-box.tsx";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";

const Surface = styled(DropdownMenu.Content)<{ $isBare: boolean; $isEdgeToEdge: boolean }>`
  z-index: 2001;
  outline: none;
  pointer-events: auto;
  max-height: var(--radix-dropdown-menu-content-available-height);
  overflow-y: auto;
  ${({ $isBare, $isEdgeToEdge }) =>
    $isBare
      ? css`
          transform-origin: var(--radix-dropdown-menu-content-transform-origin);
          animation: ${glassIn} 0.14s ease-out;
        `
      : css`
          ${glassDropdownSurface}
          padding: ${$isEdgeToEdge ? 0 : 4}px;
          ${smoothCorners("var(--radius-md)")}
        `}
`;

/** A menu below its trigger, or where the pointer was. */
export function MenuPanelFrame({ spec, panels, Content }: FrameProps<MenuPanel>) {
  const closeReason = useRef<PanelCloseReason>("dismiss");
  const { onAction } = contentCallbacks(spec, panels);
  const close = () => panels.dismiss(spec.id, closeReason.current);

  const reportAction = (action: PanelAction, value?: unknown) => {
    // The content closes the menu next, and then for this reason.
    if (action.type === "select") closeReason.current = "select";
    onAction(action, value);
  };

  return (
    <DropdownMenu.Root open modal={false} onOpenChange={close}>
      <DropdownMenu.Trigger asChild>
        <AnchorBox anchor={spec.anchor} />
      </DropdownMenu.Trigger>
      <Surface
        {...{ [panelFrameAttribute]: "" }}
        side={spec.side ?? "bottom"}
        align={spec.align ?? "start"}
        sideOffset={spec.sideOffset ?? 4}
        alignOffset={spec.alignOffset ?? 0}
        collisionPadding={8}
        loop
        style={{ minWidth: spec.minWidth ?? 200 }}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          if (isInsideModelInfoCard(event.target)) event.preventDefault();
        }}
        $isBare={spec.surface === "bare"}
        $isEdgeToEdge={spec.contentProps?.edgeToEdge === true}
      >
        <Content {...spec.contentProps} onAction={reportAction} onDismiss={close} />
      </Surface>
    </DropdownMenu.Root>
  );
}

/** The card beside a list of models belongs to the menu that it explains. */
function isInsideModelInfoCard(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest("[data-model-info-card]") !== null;
}
