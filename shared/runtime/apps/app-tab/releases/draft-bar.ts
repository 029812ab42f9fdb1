/*
 * Turns the state of an app's draft into what the toolbar shows, and runs the step that is chosen
 * there. draftBarOf maps the state to a status and one action id; canRunDraftAction and
 * runDraftAction take such an id and hand the work to the draft or the live app. AppDraft reads
 * the id and isRunning back from its bar to decide whether the question about publishing may stay
 * open, so changing them here changes that too.
 */
import { t } from "@lingui/core/macro";
import { conflictsText, distanceText } from "../../../files/git/repository-texts.ts";
import type { OpenApp } from "../open-app.ts";
import { shortDeployError } from "./deploy-job.ts";
import type { StatusTone } from "./status-tone.ts";

export type DraftActionId =
  | "save"
  | "retry-save"
  | "pull"
  | "push"
  | "resolve"
  | "publish"
  | "retry-publish"
  | "review-release"
  | "open-published"
  | "view-log";

/** What the toolbar tells of an app's way to its users, and the one next step. */
export interface DraftBar {
  status: { tone: StatusTone; text: string; isError?: boolean } | null;
  /** An action that goes on already can't be chosen. */
  action: { id: DraftActionId; label: string; isRunning?: boolean };
}

/** Also of what a stash or a picked commit has left. */
function mergeText({ conflictCount, gitOperation }: OpenApp["data"]): string {
  // The operation goes first because a merge or rebase counts as merging even with a conflictCount
  // of 0, when the count would tell nothing.
  if (gitOperation === "merge") return t`Merge in progress`;
  return gitOperation === "rebase" ? t`A rebase is under way` : conflictsText(conflictCount);
}

/** Null while there is nothing to do. */
export function draftBarOf({ data, details, draft, live, releases }: OpenApp): DraftBar | null {
  const { publishError, saveError, state } = draft;
  const { commitsAhead, commitsBehind } = data;
  switch (state.kind) {
    case "hidden":
    case "clean":
      return null;
    case "unsaved":
      return saveError === null
        ? {
            status: { tone: "orange", text: t`Unsaved changes` },
            action: { id: "save", label: t`Save` },
          }
        : failed(saveError, "retry-save");
    case "saving":
      return { status: null, action: { id: "save", label: t`Saving…`, isRunning: true } };
    case "merging":
      return {
        status: { tone: "orange", text: mergeText(data) },
        action: { id: "resolve", label: t`Resolve` },
      };
    case "behind":
    case "unpushed": {
      const action =
        state.kind === "behind"
          ? ({ id: "pull", label: t`Pull` } as const)
          : ({ id: "push", label: t`Push` } as const);
      // The second action key replaces the Retry from failed(): a save whose commit was made but
      // not pushed shows its error in red beside Pull or Push.
      if (saveError !== null) return { ...failed(saveError, action.id), action };
      const text = distanceText(commitsAhead, commitsBehind);
      return { status: { tone: "orange", text }, action };
    }
    case "ready-to-publish":
      return { status: null, action: { id: "publish", label: t`Publish` } };
    case "publish-failed":
      return failed(state.error, "retry-publish");
    case "release-failed":
      // publishError is null when the failed row alone led here. The || matters, as deployJobOf
      // gives an empty string for a missing error.
      return failed(publishError ?? (releases.newest?.error || t`Publish failed`), "retry-publish");
    case "published-not-released":
      return { status: null, action: { id: "review-release", label: t`Publish` } };
    case "releasing":
      return {
        status: { tone: "blue", text: t`Publishing…` },
        action: { id: "view-log", label: t`View log` },
      };
    case "publishing":
    case "waiting-to-release":
      return publishing();
    case "released":
      if (live.url) return { status: null, action: { id: "open-published", label: t`Open` } };
      // Its address comes a moment later.
      return details.hasUiComponent ? publishing() : null;
  }
}

function failed(error: string, id: DraftActionId): DraftBar {
  const status = { tone: "red", text: shortDeployError(error), isError: true } as const;
  return { status, action: { id, label: t`Retry` } };
}

function publishing(): DraftBar {
  return { status: null, action: { id: "publish", label: t`Publishing…`, isRunning: true } };
}

/** The log can be read while something goes on. */
export function canRunDraftAction({ draft }: OpenApp, id: DraftActionId): boolean {
  // A running release makes isWorking true, so without this exception the log would be barred just
  // while it is offered.
  return id === "view-log" || !draft.isWorking;
}

export function runDraftAction({ data, draft, live }: OpenApp, id: DraftActionId) {
  switch (id) {
    case "save":
    case "retry-save":
      return draft.save();
    case "pull":
    case "push":
      // The ids pull and push are also the names of the store's methods, so they can't be renamed
      // here alone.
      return draft.withGit((git, itemId) => git[id](itemId));
    case "resolve":
      return draft.withGit((git, itemId) => git.openCommitModal(itemId));
    case "publish":
    case "retry-publish":
      return draft.requestPublish();
    case "review-release":
      // Releases the commit that is published already, so nothing is published again and no
      // question comes first.
      return draft.deployAgain(undefined, data.publishedCommitHash ?? undefined);
    case "open-published":
      return live.open();
    case "view-log":
      // The release may have ended since the button was drawn; then this does nothing.
      return draft.state.kind === "releasing" && draft.openLog(draft.state.jobId);
  }
}
