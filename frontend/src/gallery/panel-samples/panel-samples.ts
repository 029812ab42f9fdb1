import { accountPanels } from "./account-panels.ts";
import { agentPanels } from "./agent-panels.ts";
import { appPanels } from "./app-panels.ts";
import { browserPanels } from "./browser-panels.ts";
import { computerPanels } from "./computer-panels.ts";
import { developerPanels } from "./developer-panels.ts";
import { downloadPanels } from "./download-panels.ts";
import { drivePanels } from "./drive-panels.ts";
import { importPanels } from "./import-panels.ts";
import type { PanelSample } from "./panel-sample.ts";
import { programPanels } from "./program-panels.ts";
import { sitePanels } from "./site-panels.ts";
import { vaultPanels } from "./vault-panels.ts";
import { windowPanels } from "./window-panels.ts";

/** A sample of each content that is registered, by its key. */
export const panelSamples: Partial<Record<string, PanelSample>> = {
  ...accountPanels,
  ...agentPanels,
  ...appPanels,
  ...browserPanels,
  ...computerPanels,
  ...developerPanels,
  ...downloadPanels,
  ...drivePanels,
  ...importPanels,
  ...programPanels,
  ...sitePanels,
  ...vaultPanels,
  ...windowPanels,
};
