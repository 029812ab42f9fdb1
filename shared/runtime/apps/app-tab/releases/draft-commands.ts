/*
 * Offers the toolbar's current step as a command in the palette too. It takes the action from the
 * draft's bar, adds a name, icon and keywords, and leaves both the check and the run to the
 * toolbar's functions, so the two places follow the same rules. The result has one command or
 * none.
 */
import { t } from "@lingui/core/macro";
import { keywordsOf } from "../../../workspace/palette/keywords.ts";
import type { PaletteAction } from "../../../workspace/palette/palette-records.ts";
import type { OpenApp } from "../open-app.ts";
import { canRunDraftAction, type DraftActionId, runDraftAction } from "./draft-bar.ts";

/** The next step on an app's way to its users, for the command palette. */
export function draftCommands(app: OpenApp): PaletteAction[] {
  const { bar } = app.draft;
  // Gives nothing without a bar, while the action is running, or for an id that has no look, such
  // as review-release.
  const look = bar && !bar.action.isRunning && looks()[bar.action.id];
  if (!look) return [];
  const { id } = bar.action;
  const [name, label, iconName, keywords] = look;
  return [
    {
      id: `app-workspace:${name}`,
      label,
      iconName,
      keywords: keywordsOf(keywords),
      // Checked at the time of the call, so a save begun after the list was made still blocks the
      // command.
      canExecute: () => canRunDraftAction(app, id),
      onSelect: () => void runDraftAction(app, id),
    },
  ];
}

type Look = readonly [name: string, label: string, iconName: string, keywords: string];

/**
 * Made anew on each call, so that the texts are in the language that is active then.
 */
function looks(): Partial<Record<DraftActionId, Look>> {
  const save = t`save, draft, commit, snapshot`;
  const publish = t`publish, deploy, release, ship`;
  const failed = t`retry, publish, deploy, failed`;
  const log = t`publish, deploy, log, logs, build`;
  const live = t`published, open, live, app`;
  return {
    save: ["save-draft", t`Save`, "file", save],
    "retry-save": ["save-draft", t`Retry save`, "arrows-clockwise", save],
    pull: ["pull", t`Pull`, "git-branch", t`git, pull, update, merge`],
    push: ["push", t`Push`, "git-branch", save],
    resolve: ["resolve-merge", t`Resolve`, "git-branch", t`git, merge, conflicts`],
    publish: ["publish", t`Publish`, "package", publish],
    "retry-publish": ["retry-publish", t`Retry publish`, "arrows-clockwise", failed],
    "view-log": ["view-publish-log", t`View publish log`, "terminal", log],
    "open-published": ["open-published", t`Go to published app`, "globe", live],
  };
}
