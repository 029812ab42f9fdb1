import type { RunningExtension } from "./running-extension.ts";

interface PanelBehavior {
  openPanelOnActionClick?: boolean;
}

/** Whether a press on its button opens its side panel. Most extensions say so once, when they are installed. */
export async function panelBehaviorOf({ storage }: RunningExtension): Promise<PanelBehavior> {
  const { panelBehavior } = await storage.kept.read();
  return { openPanelOnActionClick: false, ...(panelBehavior as PanelBehavior) };
}

export async function setPanelBehavior({ storage }: RunningExtension, behavior: unknown) {
  (await storage.kept.read()).panelBehavior = behavior;
  await storage.kept.save();
}
