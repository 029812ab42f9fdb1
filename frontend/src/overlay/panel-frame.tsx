import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { MenuPanelFrame } from "./frames/menu-panel-frame.tsx";
import { ModalPanelFrame } from "./frames/modal-panel-frame.tsx";
import { PopoverPanelFrame } from "./frames/popover-panel-frame.tsx";
import { SwitcherPanelFrame } from "./frames/switcher-panel-frame.tsx";
import { TooltipPanelFrame } from "./frames/tooltip-panel-frame.tsx";
import { WidgetPanelFrame } from "./frames/widget-panel-frame.tsx";
import type { OpenPanel, OpenPanels } from "./open-panels.ts";
import { getPanelContent } from "./panel-content.ts";

/** Draws a panel in the frame of its kind, and tells the host once its content is there. */
export const PanelFrame = observer(function PanelFrame(props: {
  panel: OpenPanel;
  panels: OpenPanels;
}) {
  const { panel, panels } = props;
  const { spec, openNumber } = panel;
  const Content = getPanelContent(spec.contentKey);

  // Once drawn it stays, whatever becomes of the room: a minimized window has none, and what was typed
  // would be lost.
  const [hadRoom, setHadRoom] = useState(false);
  if (!hadRoom && panels.hasRoomFor(spec)) setHadRoom(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each open is answered, each time
  useEffect(() => {
    if (spec.kind !== "tooltip") panels.emit({ type: "panel:opened", panelId: spec.id });
  }, [openNumber]);

  if (spec.kind === "tooltip") {
    return <TooltipPanelFrame spec={spec} panels={panels} Content={Content} />;
  }
  if (!Content) return null;
  if (spec.kind === "widget")
    return <WidgetPanelFrame spec={spec} panels={panels} Content={Content} />;
  if (!hadRoom) return null;
  switch (spec.kind) {
    case "menu":
      return <MenuPanelFrame spec={spec} panels={panels} Content={Content} />;
    case "popover":
      return <PopoverPanelFrame spec={spec} panels={panels} Content={Content} />;
    case "modal":
      return <ModalPanelFrame spec={spec} panels={panels} Content={Content} />;
    case "switcher":
      return <SwitcherPanelFrame spec={spec} panels={panels} Content={Content} />;
  }
});
