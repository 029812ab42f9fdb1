/*
 * Joins a panel's frame to its content. The callbacks already carry the panel's id, so the content
 * can report actions or ask to be closed without knowing which panel it is in.
 */
import type { PanelSpec } from "#shared/types/overlay.ts";
import type { OpenPanels } from "../open-panels.ts";
import type { PanelContent, PanelContentProps } from "../panel-content.ts";

export interface FrameProps<Spec extends PanelSpec> {
  spec: Spec;
  panels: OpenPanels;
  Content: PanelContent;
}

/** What the content of every interactive panel can tell. */
export function contentCallbacks({ id }: PanelSpec, panels: OpenPanels): PanelContentProps {
  return {
    onAction: (action, value) => panels.tellAction(id, action, value),
    onDismiss: () => panels.dismiss(id, "dismiss"),
  };
}
