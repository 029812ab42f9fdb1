import { Popover } from "radix-ui";
import styled, { css } from "styled-components";
import type { PopoverPanel } from "#shared/types/overlay.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { glassIn, glassSurface } from "../../components/tokens/surfaces.ts";
import { panelFrameAttribute } from "../escape-key.ts";
import { AnchorBox } from "./anchor-box.tsx";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";

const Surface = styled(Popover.Content)<{ $hasChrome: boolean }>`
  outline: none;
  pointer-events: auto;
  ${({ $hasChrome }) =>
    $hasChrome
      ? css`
          z-index: 2001;
          max-height: var(--radix-popover-content-available-height);
          overflow: auto;
          ${glassSurface}
          ${smoothCorners("var(--radius-lg)")}
          transform-origin: var(--radix-popover-content-transform-origin);
          animation: ${glassIn} 0.14s ease-out;
        `
      : "z-index: 1500;"}
`;

/** A panel beside its trigger that may hold any controls. */
export function PopoverPanelFrame({ spec, panels, Content }: FrameProps<PopoverPanel>) {
  const callbacks = contentCallbacks(spec, panels);
  const { anchor, hostBounds } = spec;
  const keepUnless = (mayDismiss: boolean | undefined) => (event: Event) => {
    if (mayDismiss === false) event.preventDefault();
  };

  return (
    <Popover.Root open onOpenChange={callbacks.onDismiss}>
      <Popover.Anchor asChild>
        <AnchorBox
          anchor={{
            ...anchor,
            x: anchor.x - (hostBounds?.x ?? 0),
            y: anchor.y - (hostBounds?.y ?? 0),
          }}
        />
      </Popover.Anchor>
      <Surface
        {...{ [panelFrameAttribute]: "" }}
        side={spec.side ?? "bottom"}
        align={spec.align ?? "start"}
        sideOffset={spec.sideOffset ?? 6}
        alignOffset={spec.alignOffset ?? 0}
        collisionPadding={8}
        style={spec.matchAnchorWidth ? exactWidth(anchor.width) : undefined}
        onOpenAutoFocus={(event) => {
          if (spec.focusOnOpen === false) event.preventDefault();
        }}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onPointerDownOutside={keepUnless(spec.dismissOnInteractOutside)}
        onFocusOutside={keepUnless(spec.dismissOnFocusOutside)}
        $hasChrome={spec.shellChrome !== false}
      >
        <Content
          {...spec.contentProps}
          {...callbacks}
          onSelect={() => panels.dismiss(spec.id, "select")}
        />
      </Surface>
    </Popover.Root>
  );
}

function exactWidth(width: number) {
  return { width, minWidth: width, maxWidth: width };
}
