import {
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { foldLetters } from "#shared/fold-letters.ts";
import type { StagedFile } from "#shared/runtime/files/git/commit-dialog-props.ts";
import { SelectionModel } from "#shared/runtime/ground/stores/selection-model.ts";
import type { CommitDialogAction } from "./git-actions.ts";
import { stepFrom } from "./step-from.ts";

interface ChangedFilesInput {
  files: readonly StagedFile[];
  selectedFile: string | null;
  /** Whether the list is on the screen. */
  isShown: boolean;
  send(action: CommitDialogAction): void;
}

export type ChangedFilesView = ReturnType<typeof useChangedFiles>;

/** What the user does to the list of changed files. */
export function useChangedFiles({ files, selectedFile, isShown, send }: ChangedFilesInput) {
  const [filter, setFilter] = useState("");
  const wanted = foldLetters(filter);
  const matches = ({ path }: StagedFile) => foldLetters(path).includes(wanted);
  const visibleFiles = wanted ? files.filter(matches) : files;
  const stagedCount = files.reduce((count, { staged }) => count + Number(staged), 0);

  const listed = useRef(visibleFiles);
  useLayoutEffect(() => {
    listed.current = visibleFiles;
  });
  const visiblePaths = () => listed.current.map(({ path }) => path);
  const [selection] = useState(() => new SelectionModel(visiblePaths));

  const followSelectedFile = useEffectEvent(() => {
    if (!selectedFile || selection.isSelected(selectedFile)) return;
    if (visibleFiles.some(({ path }) => path === selectedFile)) selection.select(selectedFile);
  });
  // The user's own selection stays until then.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what it follows
  useEffect(() => followSelectedFile(), [selectedFile, isShown]);

  /** Takes all of the group into the commit, or leaves them out when all are in. */
  const toggle = (group: ReadonlySet<string>) => {
    const members = files.filter(({ path }) => group.has(path));
    const isWanted = members.some(({ staged }) => !staged);
    for (const { path, staged } of members) {
      if (staged !== isWanted) send({ type: "toggle-file", path });
    }
  };

  return {
    filter,
    setFilter,
    visibleFiles,
    stagedCount,
    count: files.length,
    selectedFile,
    selection,
    selectAll: () => selection.selectMultiple(visiblePaths()),
    toggleAll: () => send({ type: stagedCount === files.length ? "unstage-all" : "stage-all" }),
    toggleSelected() {
      toggle(selection.hasSelection ? selection.selectedIds : new Set([selectedFile ?? ""]));
    },
    tick(path: string) {
      const isInGroup = selection.isMultiSelect && selection.isSelected(path);
      toggle(isInGroup ? selection.selectedIds : new Set([path]));
    },
    press(path: string, event: MouseEvent) {
      selection.handleClick(path, event);
      send({ type: "select-file", path });
    },
    move(step: 1 | -1) {
      const path = stepFrom(visibleFiles, (file) => file.path === selectedFile, step)?.path;
      if (!path || path === selectedFile) return;
      selection.select(path);
      send({ type: "select-file", path });
    },
  };
}
