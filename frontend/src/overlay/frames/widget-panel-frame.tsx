import { observer } from "mobx-react-lite";
import { DismissableLayer } from "radix-ui/internal";
import type { MouseEvent } from "react";
import styled from "styled-components";
import {
  widgetFrameInHost,
  widgetHasHitInsets,
} from "#shared/runtime/ground/overlay/widget-geometry.ts";
import type { PanelAction, PanelLayout, WidgetPanel } from "#shared/types/overlay.ts";
import { panelFrameAttribute } from "../escape-key.ts";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";

/** Solid widgets float above menus and dialogs. */
const floatingLayer = 2100;

/** For a host without room, which may wait for the content's size to make some. */
const noFrame = { display: "contents" } as const;

/**
 * As a branch of the layers around it, a widget closes no menu or dialog when it is clicked. It lets
 * the pointer through wherever its content draws nothing.
 */
const Frame = styled(DismissableLayer.Branch)`
  position: fixed;
  /* Makes the frame the viewport of whatever its content fixes. */
  transform: translate3d(0, 0, 0);

  & > * {
    pointer-events: auto;
  }
`;

/** Content at a place of its own. */
export const WidgetPanelFrame = observer(function WidgetPanelFrame(props: FrameProps<WidgetPanel>) {
  const { spec, panels, Content } = props;
  const { hostBounds, hasRoom } = panels;
  const panelId = spec.id;

  const place = hasRoom &&
    hostBounds && {
      ...widgetFrameInHost(spec, hostBounds.view, hostBounds.window),
      zIndex: widgetHasHitInsets(spec) ? undefined : floatingLayer,
    };
  return (
    <Frame
      style={place || noFrame}
      onMouseDown={spec.preserveFocusOnInteraction ? keepFocus : undefined}
    >
      <Content
        {...spec.contentProps}
        {...contentCallbacks(spec, panels)}
        onAction={(action: PanelAction) => {
          panels.emit({ type: "panel:action", panelId, action });
          // Also a toast that goes by itself is an action, while somebody writes in another panel.
          if (!spec.preserveFocusOnInteraction || isPanelFocused()) return;
          panels.emit({ type: "panel:yield-focus", panelId });
        }}
        onLayout={(layout: PanelLayout) =>
          panels.emit({ type: "panel:layout", panelId, ...layout })
        }
      />
    </Frame>
  );
});

function isPanelFocused(): boolean {
  return Boolean(document.activeElement?.closest(`[${panelFrameAttribute}]`));
}

function keepFocus(event: MouseEvent) {
  if (event.target instanceof Element && event.target.closest("button")) event.preventDefault();
}
