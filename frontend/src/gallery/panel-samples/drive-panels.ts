/*
 * Sample fields for the drive and for git: item details, sync errors, switching branches,
 * committing and connecting a repository. The two large panels start from a complete, annotated
 * base in which little is going on, and a variant overrides the few fields that make its state.
 * The list of branches is shared by the branch picker and the commit dialog. Spreads are shallow,
 * so a nested object that changes is rebuilt in full.
 */
import type { CommitDialogProps } from "#shared/runtime/files/git/commit-dialog-props.ts";
import type { ConnectRepoProps } from "#shared/types/connect-repo.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { DriveItemInfo } from "../../overlay/drive/drive-item-info.tsx";
import type { DriveSyncError } from "../../overlay/drive/drive-sync-error.tsx";
import type { RemovedDriveItem } from "../../overlay/drive/removed-drive-item.tsx";
import type { BranchPicker } from "../../overlay/git/branch-picker.tsx";
import type { CommitDialog } from "../../overlay/git/commit-dialog.tsx";
import type { ConnectRepo } from "../../overlay/git/connecting/connect-repo.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * The size is in bytes and the times are in UTC. The connected folder sets the size to null,
 * having none to show.
 */
const itemInfo = {
  name: "figures.csv",
  type: "file",
  path: "Notes/Drafts/figures of the engine and its looms.csv",
  size: 1536,
  createdAt: "2026-03-05T08:41:07.000Z",
  modifiedAt: "2026-03-06T17:20:00.000Z",
};

/**
 * Shared by the two popovers that open beside a row; the const assertion keeps kind, side and
 * align as literals.
 */
const besideRow = { kind: "popover", side: "right", align: "start", sideOffset: 8 } as const;

/**
 * Exactly one branch is current, "main", and the branch field of the commit sample has to name the
 * same one.
 */
const branches = ["main", "looms", "a-branch-for-the-cards-of-the-second-mill"].map((name) => ({
  name,
  current: name === "main",
}));

/**
 * The switching field holds the name of the branch being switched to, or null when idle, so the
 * variant passes "looms" and not true.
 */
const picker = {
  repoName: "engine",
  filter: "",
  branches,
  loading: false,
  switching: null,
  error: null,
  selectedIdx: 0,
};

/**
 * The status codes are those of git: M for modified, ?? for untracked. The selected file is also
 * among the unsaved ones. The diff, its content and the selection describe the same file: the hunk
 * header counts two lines on either side, one unchanged and one replaced, so the content after the
 * change reads 4 wheels and 13 cards.
 */
const commit: CommitDialogProps = {
  files: [
    { path: "src/mill.ts", status: "M", staged: true },
    { path: "src/store/cards.ts", status: "??", staged: false },
  ],
  branch: "main",
  syncAction: {
    mode: "push",
    icon: "push",
    displayLabel: "Push",
    ahead: 2,
    behind: 0,
    busy: false,
    disabled: false,
  },
  syncDropdownActions: [{ type: "fetch", label: "Fetch", disabled: false }],
  operation: null,
  bodyMode: "changes",
  conflictFiles: [],
  mergedFiles: [],
  unsavedFiles: ["docs/plan.md", "src/mill.ts"],
  allConflictsResolved: false,
  versions: [],
  shownVersion: "file",
  branches,
  branchFilter: "",
  branchesLoading: false,
  branchSwitching: null,
  branchError: null,
  branchSelectedIdx: 0,
  history: [],
  historyLoading: false,
  historyError: null,
  selectedHistorySha: null,
  message: "Count the cards",
  committing: false,
  selectedFile: "src/mill.ts",
  verified: true,
  error: null,
  outcome: null,
  diffPicture: null,
  diffNote: null,
  diff: "@@ -1,2 +1,2 @@\n const wheels = 4;\n-const cards = 12;\n+const cards = 13;\n",
  diffContent: "const wheels = 4;\nconst cards = 13;\n",
  diffTruncated: false,
  diffLoading: false,
};

/**
 * The part that the token form and the key form have in common; the secrets and the user name are
 * added where it is spread.
 */
const noForm = { visible: false, name: "", canSave: false };

/**
 * The checkout computer must be the id of one of the options, here "office". With no address
 * typed, canSubmit is false.
 */
const repo: ConnectRepoProps = {
  authMode: "public",
  draftUrl: "",
  urlPlaceholder: "https://example.com/ada/engine.git",
  showUrlInput: true,
  showCredentialDropdown: false,
  credentialId: null,
  checkoutComputerId: "office",
  checkoutComputerOptions: [
    {
      id: "office",
      label: "Office",
      subtitle: "Online",
      type: "cloud",
      platform: "linux",
      disabled: false,
    },
  ],
  githubInstalls: [],
  pats: [],
  sshKeys: [],
  githubRepos: [],
  loadingRepos: false,
  installing: false,
  connecting: false,
  canSubmit: false,
  error: null,
  saveCredentialError: null,
  savingCredential: false,
  patForm: { ...noForm, token: "", username: "" },
  sshForm: { ...noForm, privateKey: "" },
};

/**
 * In the conflicts variant, UU means that both sides changed the file. Two files are listed but
 * the outcome speaks of one, because the second has no markers left. The shown version has to be
 * among the versions, which the base leaves empty. The token variant spreads repo.patForm again
 * before making it visible: a bare object with visible alone would drop the token, the name and
 * the rest.
 */
export const drivePanels = {
  [PanelContentKey.DriveItemInfo]: panelSample<typeof DriveItemInfo>(
    { kind: "modal", maxWidth: 360, dimBackground: false },
    {
      file: itemInfo,
      "connected folder": { ...itemInfo, name: "Engine", type: "mount", size: null },
    },
  ),
  [PanelContentKey.DriveSyncError]: panelSample<typeof DriveSyncError>(besideRow, {
    error: { message: "fatal: repository not found", copied: false, canRetry: true },
    copied: { message: "Sync failed", copied: true, canRetry: false },
  }),
  [PanelContentKey.RemovedDriveItem]: panelSample<typeof RemovedDriveItem>(
    { ...besideRow, focusOnOpen: false },
    { "connected folder": {} },
  ),
  [PanelContentKey.BranchPicker]: panelSample<typeof BranchPicker>(
    { kind: "modal", maxWidth: 480 },
    {
      branches: picker,
      switching: { ...picker, switching: "looms" },
      refused: { ...picker, error: "Your local changes would be overwritten by checkout." },
    },
  ),
  [PanelContentKey.CommitModal]: panelSample<typeof CommitDialog>(
    { kind: "modal", maxWidth: 1260 },
    {
      changes: commit,
      committing: { ...commit, committing: true },
      refused: { ...commit, error: "The hook has refused the commit." },
      conflicts: {
        ...commit,
        bodyMode: "conflicts",
        outcome: { text: "1 file has conflicts", hasFailed: false },
        conflictFiles: [
          { path: "src/mill.ts", status: "UU", conflictMarkerCount: 2 },
          { path: "src/store/cards.ts", status: "UU", conflictMarkerCount: 0 },
        ],
        mergedFiles: [{ path: "src/looms.ts", status: "A", isMerged: true }],
        versions: ["file", "ours", "theirs"],
        shownVersion: "theirs",
      },
    },
  ),
  [PanelContentKey.ConnectRepo]: panelSample<typeof ConnectRepo>(
    { kind: "modal", maxWidth: 520, stageHeight: 560 },
    {
      public: repo,
      "by a token": { ...repo, authMode: "pat", patForm: { ...repo.patForm, visible: true } },
      busy: { ...repo, draftUrl: repo.urlPlaceholder, connecting: true },
      refused: { ...repo, draftUrl: repo.urlPlaceholder, error: "fatal: repository not found" },
    },
  ),
};
