/*
 * Builds the palette entries of an open app anew from its present state: a start or stop of the
 * draft preview, a switch to the view that is not shown, and the commands for drafts. Labels and
 * the choice of entries are fixed at the call, so a change of state shows once the list is built
 * again.
 */
import { t } from "@lingui/core/macro";
import { keywordsOf } from "../../workspace/palette/keywords.ts";
import type { PaletteAction } from "../../workspace/palette/palette-records.ts";
import type { AppTab } from "./app-tab.ts";
import type { OpenApp } from "./open-app.ts";
import { draftCommands } from "./releases/draft-commands.ts";

/** What an open app offers to the command palette. */
export function appCommands(app: OpenApp, tab: AppTab): PaletteAction[] {
  const control = app.intentControl;
  // Without a control this comes out as the stop entry, but the list below then leaves the toggle
  // out.
  const toggle =
    control?.action === "start"
      ? {
          label: t`Start draft preview`,
          iconName: "play",
          keywords: keywordsOf(t`start, preview, draft, run, dev, launch`),
        }
      : {
          label: t`Stop draft preview`,
          iconName: "stop",
          keywords: keywordsOf(t`stop, preview, draft, kill, shutdown`),
        };
  return [
    ...(control
      ? [
          {
            id: "app-workspace:preview-toggle",
            ...toggle,
            canExecute: () => !control.disabled,
            // The action is also the name of the method: "stop" calls preview.stop(). A rejection
            // is swallowed here, as the palette does not wait for the result.
            onSelect: () => void app.preview[control.action]().catch(() => {}),
          },
        ]
      : []),
    tab.viewMode === "manage"
      ? {
          id: "app-workspace:show-preview",
          label: t`Open draft preview`,
          iconName: "desktop",
          keywords: keywordsOf(t`show, preview, draft, view, switch`),
          canExecute: () => !app.isWithoutPage,
          onSelect: () => tab.setViewMode("preview"),
        }
      : {
          id: "app-workspace:show-manage",
          label: t`Manage app`,
          iconName: "gear",
          keywords: keywordsOf(t`show, manage, details, settings, config, switch`),
          onSelect: () => tab.setViewMode("manage"),
        },
    ...draftCommands(app),
  ];
}
