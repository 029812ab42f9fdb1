import type { ComponentType } from "react";
import type { PanelAction, PanelContentKey, PanelLayout } from "#shared/types/overlay.ts";

/**
 * What every content gets beside its `contentProps`. A content draws from its properties and reports
 * what the user wants; its opener keeps the state, and closes it.
 */
export interface PanelContentProps {
  onAction(action: PanelAction, value?: unknown): void;
  /** Closes the panel without a choice. */
  onDismiss(): void;
}

export interface PopoverContentProps extends PanelContentProps {
  /** Closes the panel after a choice, which decides where the keyboard goes. */
  onSelect(): void;
}

export interface WidgetContentProps extends PanelContentProps {
  onLayout(layout: PanelLayout): void;
}

export type PanelContent = ComponentType<Record<string, unknown>>;

const panelContentRegistry = new Map<string, PanelContent>();

/** The properties are what openers of the key send; they are not checked again here. */
export function registerPanelContent<Properties>(
  key: PanelContentKey,
  content: ComponentType<Properties>,
) {
  panelContentRegistry.set(key, content as unknown as PanelContent);
}

export function getPanelContent(key: string | undefined): PanelContent | null {
  return panelContentRegistry.get(key ?? "") ?? null;
}
