import { type ComponentType, lazy } from "react";
import { fetchCode } from "#shared/runtime/ground/page/fetch-code.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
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

export interface ModalContentProps extends PanelContentProps {
  /**
   * Has Escape and a press beside the dialog call `ask` in place of closing it, so that nothing typed
   * is lost. Until the disposer is called, only the opener can close the dialog.
   */
  guardDismissal(ask: () => void): Disposer;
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
/** What fetches the code of the others. */
const panelCode: (() => Promise<unknown>)[] = [];
/** What asks again for code that has not come, by key. */
const failedContents = new Map<string, () => void>();

/** The properties are what openers of the key send; they are not checked again here. */
export function registerPanelContent<Properties>(
  key: PanelContentKey,
  content: ComponentType<Properties>,
) {
  panelContentRegistry.set(key, content as unknown as PanelContent);
}

/** For a content that is fetched when a panel first shows it. */
export function registerPanelCode<Properties>(
  key: PanelContentKey,
  load: () => Promise<ComponentType<Properties>>,
) {
  const fetchContent = async () => {
    try {
      return { default: await fetchCode(load) };
    } catch (error) {
      failedContents.set(key, register);
      throw error;
    }
  };
  const register = () => registerPanelContent(key, lazy(fetchContent));
  register();
  panelCode.push(load);
}

/** So that each panel opens without a network too. */
export async function fetchPanelCode(): Promise<void> {
  for (const load of panelCode) await load();
}

/** React keeps the failure of a `lazy` view for good, so the next panel of this key gets a new one. */
export function renewPanelContent(key: string | undefined) {
  failedContents.get(key ?? "")?.();
  failedContents.delete(key ?? "");
}

export function getPanelContent(key: string | undefined): PanelContent | null {
  return panelContentRegistry.get(key ?? "") ?? null;
}
