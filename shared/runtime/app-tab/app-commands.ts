/*
 * Lists what the palette can do with an open app: start or stop its draft preview if it has a
 * control for that, go to the view that isn't shown, and whatever `draftCommands` adds.
 */
import { t } from "@lingui/core/macro";
import type { PaletteAction } from "../palette/palette-records.ts";
import type { AppTab } from "./app-tab.ts";
import type { OpenApp } from "./open-app.ts";
import { draftCommands } from "./releases/draft-commands.ts";

/** What an open app offers to the command palette. */
export function appCommands(app: OpenApp, tab: AppTab): PaletteAction[] {
  const control = app.intentControl;
  // Shared by both view commands, so the same words find whichever is on offer.
  const views = ["show", "manage", "preview", "switch"];
  return [
    ...(control
      ? [
          {
            id: "app-workspace:preview-toggle",
            label: control.action === "start" ? t`Start draft preview` : t`Stop draft preview`,
            iconName: control.action === "start" ? "play" : "stop",
            keywords: ["preview", "draft", "run", control.action],
            canExecute: () => !control.disabled,
            // Nobody awaits the command, so a rejection has to be caught here.
            onSelect: () => void app.preview[control.action]().catch(() => {}),
          },
        ]
      : []),
    tab.viewMode === "manage"
      ? {
          id: "app-workspace:show-preview",
          label: t`Open draft preview`,
          iconName: "desktop",
          keywords: views,
          // An app without a page stays in the manage view, so this command is listed but can't
          // run.
          canExecute: () => !app.isWithoutPage,
          onSelect: () => tab.setViewMode("preview"),
        }
      : {
          id: "app-workspace:show-manage",
          label: t`Manage app`,
          iconName: "gear",
          keywords: views,
          onSelect: () => tab.setViewMode("manage"),
        },
    ...draftCommands(app),
  ];
}
