/*
 * Sample fields for the developer tools: the build menu, the error dialog and the view of the
 * system prompt. The long texts and full objects are constants, and the map spreads them into
 * variants or passes them whole. The sample error is built to agree with itself, its message and
 * source repeating what the trace says.
 */
import type { DevBuildFields } from "#shared/types/developer-menu.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { DevBuild } from "../../overlay/dev-tools/dev-build.tsx";
import type { SystemPrompt } from "../../overlay/dev-tools/system-prompt.tsx";
import type { DevError } from "../../overlay/dialogs/dev-error.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * The annotation checks the nested kinds, such as "toggle" and "action", so no const assertion is
 * needed. The toggle carries an active flag, the action a hint and a status.
 */
const menu: DevBuildFields = {
  title: "Dev tools",
  showDesignSystem: true,
  version: "1.2.3",
  mode: "development",
  runtimeVersion: "n/a",
  chromeVersion: "140.0.0.0",
  streamDebug: true,
  promptLabel: "System prompt",
  showSpace: true,
  showComputer: true,
  computerStatus: "connected",
  consecutiveFailures: 1,
  computerLog: "✓ process.exec\nok",
  currentSpaceName: "Analytical Engine",
  currentSpaceId: "3f2a9c81-d0aa",
  sandboxSummary: "81d03f2a... (online)",
  spaceLoading: false,
  controlsLayout: "mac",
  context: {
    title: "Thread",
    sections: [
      {
        id: "stream",
        title: "Stream",
        items: [
          { id: "slow", label: "Slow", kind: "toggle", active: true },
          {
            id: "cut",
            kind: "action",
            label: "Cut the line",
            hint: "It comes back by itself",
            status: "2 times",
          },
        ],
      },
    ],
  },
  clearDataLabel: "Clear local data (cold sync)",
};

/**
 * Line breaks and indentation inside the backticks belong to the value, so the text starts at the
 * margin. It mixes a heading, a tagged block and a numbered list.
 */
const prompt = `# Who you are

You help with the mill.

<rules attempt="2">
Count the cards twice.
</rules>

1. Ask before a run.
2. Say what it costs.
`;

/**
 * The first frame ends in 12:34, the same place that the source field of the error names.
 */
const trace = `TypeError: Cannot read properties of undefined (reading 'cards')
    at Mill.count (https://example.com/assets/mill.js:12:34)
    at Mill.run (https://example.com/assets/mill.js:56:7)`;

const error = {
  title: "TypeError",
  message: "Cannot read properties of undefined (reading 'cards')",
  stack: trace,
  source: "https://example.com/assets/mill.js:12:34",
  hint: "window.onerror",
  canReload: true,
};

/**
 * Without a space, the id, the name and the context are null together, while showSpace stays true
 * from the base. The bare error is not spread from the full one: its stack, source and hint are
 * absent, and its message is empty.
 */
export const developerPanels = {
  [PanelContentKey.DevBuild]: panelSample<typeof DevBuild>(
    { kind: "popover", side: "top", align: "start" },
    {
      menu,
      "without a space": {
        ...menu,
        context: null,
        currentSpaceId: null,
        currentSpaceName: null,
        sandboxSummary: "Not created",
        showComputer: false,
      },
    },
  ),
  [PanelContentKey.DevError]: panelSample<typeof DevError>(
    { kind: "modal", maxWidth: 640, pinTop: true, focusOnOpen: false },
    {
      "with a trace": { ...error, copied: false },
      copied: { ...error, copied: true },
      bare: { title: "Error", message: "", canReload: false, copied: false },
    },
  ),
  [PanelContentKey.SystemPrompt]: panelSample<typeof SystemPrompt>(
    { kind: "modal", maxWidth: 1000 },
    { prompt: { value: prompt }, empty: { value: "" } },
  ),
};
