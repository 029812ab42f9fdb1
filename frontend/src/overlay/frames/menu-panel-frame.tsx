import { useEffect, useRef } from "react";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import type { MenuPanel, PanelAction, PanelCloseReason } from "#shared/types/overlay.ts";
import {
  BareMenuContent,
  GlassMenu,
  GlassMenuContent,
  GlassMenuTrigger,
} from "../../components/menu/glass-menu.tsx";
import { panelFrameAttribute } from "../escape-key.ts";
import { AnchorBox } from "./anchor-box.tsx";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";
import { useReturnFocusToPanel } from "./return-focus.ts";

const enabledEntry = "[role^=menuitem]:not([data-disabled])";

/** A menu below its trigger, or where the pointer was. */
export function MenuPanelFrame({ spec, panels, Content }: FrameProps<MenuPanel>) {
  const closeReason = useRef<PanelCloseReason>("dismiss");
  const surface = useRef<HTMLDivElement>(null);
  const hasBegun = useRef(false);
  const returnFocus = useReturnFocusToPanel();
  const { onAction } = contentCallbacks(spec, panels);
  const close = () => panels.dismiss(spec.id, closeReason.current);

  const reportAction = (action: PanelAction, value?: unknown) => {
    // The content closes the menu next, and then for this reason.
    if (action.type === "select") closeReason.current = "select";
    onAction(action, value);
  };

  /** The menu comes after the key that has opened it, and so can't know of it by itself. */
  const takeFocus = (event: Event) => {
    hasBegun.current = true;
    if (spec.focusOnOpen === false) return event.preventDefault();
    const firstEntry = spec.isByKey && surface.current?.querySelector<HTMLElement>(enabledEntry);
    if (!firstEntry) return;
    event.preventDefault();
    firstEntry.focus({ preventScroll: true });
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: an update may take the focused entry away
  useEffect(() => {
    const hasLostFocus = hasBegun.current && spec.focusOnOpen !== false && isFocusNowhere();
    if (hasLostFocus) surface.current?.focus({ preventScroll: true });
  }, [spec.contentProps]);

  const Surface = spec.surface === "bare" ? BareMenuContent : GlassMenuContent;
  return (
    <GlassMenu open modal={false} onOpenChange={close}>
      <GlassMenuTrigger asChild>
        <AnchorBox anchor={spec.anchor} panels={panels} />
      </GlassMenuTrigger>
      <Surface
        ref={surface}
        {...{ [panelFrameAttribute]: "" }}
        {...(spec.label && {
          role: "dialog",
          "aria-label": spec.label,
          "aria-labelledby": undefined,
          "aria-orientation": undefined,
        })}
        side={spec.side ?? "bottom"}
        align={spec.align ?? "start"}
        sideOffset={spec.sideOffset ?? 4}
        alignOffset={spec.alignOffset ?? 0}
        collisionPadding={8}
        loop
        style={{
          minWidth: spec.minWidth ?? 200,
          padding: spec.contentProps?.edgeToEdge === true ? 0 : undefined,
        }}
        onCloseAutoFocus={returnFocus}
        // The menu hands this on to its focus scope, though its own type leaves it out.
        {...{ onOpenAutoFocus: takeFocus }}
        onPointerDownOutside={(event) => panels.tellPressBeside(event)}
        onInteractOutside={(event) => {
          if (isInsideModelInfoCard(event.target)) event.preventDefault();
        }}
      >
        <Content {...spec.contentProps} onAction={reportAction} onDismiss={close} />
      </Surface>
    </GlassMenu>
  );
}

/** The card beside a list of models belongs to the menu that it explains. */
function isInsideModelInfoCard(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest("[data-model-info-card]") !== null;
}
