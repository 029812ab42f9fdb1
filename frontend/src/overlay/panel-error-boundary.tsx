/*
 * Catches what the children of a panel throw while rendering. The failed state first draws nothing
 * in their place, then `componentDidCatch` reports the error to `panels` under the panel's id.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import type { OpenPanels } from "./open-panels.ts";

interface Props {
  panelId: string;
  panels: OpenPanels;
  children: ReactNode;
}

/** Removes a panel that can't be drawn; the others stay. */
export class PanelErrorBoundary extends Component<Props, { hasFailed: boolean }> {
  /**
   * Never set back: only a new mount draws the children again.
   */
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    this.props.panels.fail(this.props.panelId, error, componentStack);
  }

  override render(): ReactNode {
    return this.state.hasFailed ? null : this.props.children;
  }
}
