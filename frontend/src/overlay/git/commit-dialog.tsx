import { t } from "@lingui/core/macro";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import styled from "styled-components";
import type { GitBranch } from "#shared/runtime/files/git/branch-picker-state.ts";
import type { CommitDialogProps } from "#shared/runtime/files/git/commit-dialog-props.ts";
import { isLetter } from "#shared/runtime/ground/page/stray-letter.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { shortcutKeyFromEvent } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { ownEscapeAttribute } from "../../components/overlay/inside-panel.ts";
import { ResizableContainer } from "../../components/resizable/resizable-container.tsx";
import { useTypedText } from "../account-gate/use-typed-text.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { BranchList, branchKeyAction } from "./branch-list.tsx";
import { ChangesSide } from "./changes-side.tsx";
import { CommitHistory } from "./commit-history.tsx";
import { ConflictBar } from "./conflict-bar.tsx";
import { DiffPane } from "./diff-pane.tsx";
import type { CommitDialogAction } from "./git-actions.ts";
import { ListNote } from "./list-note.tsx";
import { MergeSide } from "./merge-side.tsx";
import { type BarList, RepositoryBar } from "./repository-bar.tsx";
import { Side, Tab, Tabs } from "./side-parts.ts";
import { stepFrom } from "./step-from.ts";
import { useChangedFiles } from "./use-changed-files.ts";
import { useDialogKeys } from "./use-dialog-keys.ts";

const Frame = styled.div`
  display: flex;
  flex-direction: column;
  height: min(840px, 100vh - 96px);
  outline: none;
`;

const Body = styled.div`
  display: flex;
  flex: 1;
  min-height: 0;
`;

const Content = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
`;

/** What has changed in a repository: to be looked at, committed, and brought in step with the remote. */
export function CommitDialog(props: CommitDialogProps & PanelContentProps) {
  const { files, committing, verified, selectedFile, syncAction, history } = props;
  const mergeFiles = [...props.conflictFiles, ...props.mergedFiles];
  const conflict = props.conflictFiles.find(({ path }) => path === selectedFile);
  const { branches, branchSwitching, branchError, branchSelectedIdx } = props;
  const send = (action: CommitDialogAction) => props.onAction(action);
  const frame = useRef<HTMLDivElement>(null);
  const filterField = useRef<HTMLInputElement>(null);
  const [tab, setTab] = useState<"changes" | "history">("changes");
  const [openList, setOpenList] = useState<BarList | null>(null);
  const [message, typeMessage] = useTypedText(props.message, (value) =>
    send({ type: "set-message", value }),
  );

  const mode = props.bodyMode === "conflicts" ? "conflicts" : tab;
  const changes = useChangedFiles({ files, selectedFile, isShown: mode === "changes", send });
  const canCommit = !committing && verified && message.trim() !== "" && changes.stagedCount > 0;
  const canCommitMerge = !committing && !syncAction.busy && props.allConflictsResolved;
  const shownCommit = history.find(({ sha }) => sha === props.selectedHistorySha) ?? history[0];

  // The branches stay until a switch is over, and when it has failed.
  const [lastSwitching, setLastSwitching] = useState(branchSwitching);
  if (branchSwitching !== lastSwitching) {
    setLastSwitching(branchSwitching);
    if (!branchSwitching && !branchError && openList === "branches") setOpenList(null);
  }

  const focusFrame = () => frame.current?.focus({ preventScroll: true });
  const showList = (list: BarList | null) => {
    setOpenList(list);
    if (list === "branches") send({ type: "load-branches" });
    else focusFrame();
  };
  const showHistory = () => {
    setTab("history");
    send({ type: "load-history" });
  };

  const selectFile = (path: string) => send({ type: "select-file", path });
  const selectCommit = (sha: string) => send({ type: "select-history", sha });
  const move = (step: 1 | -1) => {
    if (mode === "changes") return changes.move(step);
    if (mode === "history") {
      const sha = stepFrom(history, (commit) => commit === shownCommit, step)?.sha;
      if (sha && sha !== shownCommit?.sha) selectCommit(sha);
      return;
    }
    const path = stepFrom(mergeFiles, (file) => file.path === selectedFile, step)?.path;
    if (path && path !== selectedFile) selectFile(path);
  };
  const submit = () => {
    if (mode === "conflicts" && canCommitMerge) send({ type: "commit-merge" });
    if (mode !== "conflicts" && canCommit) send({ type: "commit" });
  };

  const branchList = {
    branches,
    selectedIdx: branchSelectedIdx,
    onMove(step: number) {
      const index = Math.max(0, Math.min(branchSelectedIdx + step, branches.length - 1));
      send({ type: "hover-branch", index });
    },
    onChoose({ name, current }: GitBranch) {
      if (current) showList(null);
      else send({ type: "switch-branch", branchName: name });
    },
  };

  const onKey = (event: KeyboardEvent): boolean => {
    const { key } = event;
    const target = event.target as Element;
    const isModified = event.metaKey || event.ctrlKey;
    const step = ({ ArrowUp: -1, ArrowDown: 1 } as const)[key];
    if (isModified && key === "Enter") {
      submit();
      return true;
    }
    if (step && target === filterField.current) {
      changes.move(step);
      return true;
    }
    if (target.closest(textFields) || event.altKey) return false;
    // Who has only just opened this goes on in the message that was begun earlier.
    const isFirst = !frame.current?.contains(target);
    const isWritten = key === " " && isFirst && message !== "";
    if (isFirst && (step || isModified)) focusFrame();
    if (isModified) {
      if (!/^(ctrl|meta)\+a$/.test(shortcutKeyFromEvent(event))) return false;
      if (mode === "changes") changes.selectAll();
      return true;
    }
    // A button that has the focus is pressed by these.
    if ((key === "Enter" || key === " ") && target.closest("button")) return false;
    const act = openList === "branches" && branchKeyAction(key, branchList);
    if (act) act();
    else if (step) move(step);
    else if (key === "/") filterField.current?.focus();
    else if (isWritten || (key !== "Enter" && key !== " ")) {
      // Most people begin with the message. The browser puts the letter into what now has the focus.
      if (isLetter(event, true) && !openList) frame.current?.querySelector("textarea")?.focus();
      return false;
    } else if (mode === "changes") changes.toggleSelected();
    return true;
  };
  const onEscape = () => {
    const field = frame.current?.querySelector(`:is(${textFields}):focus`);
    if (openList) return showList(null);
    if (!field) return send({ type: "close" });
    if (field === filterField.current) changes.setFilter("");
    focusFrame();
  };
  useDialogKeys(frame, { onKey, onEscape });

  // Who has corrected in another program what the dialog shows commits that.
  const loadChanges = useEffectEvent(() => send({ type: "load-changes" }));
  useEffect(() => {
    window.addEventListener("focus", loadChanges);
    return () => window.removeEventListener("focus", loadChanges);
  }, []);

  return (
    <Frame
      ref={frame}
      // Else a screen reader would read out all of it, with each file's text.
      role="group"
      aria-label={mode === "history" ? t`History` : t`Changes`}
      tabIndex={-1}
      {...{ [ownEscapeAttribute]: "" }}
    >
      <RepositoryBar
        branch={props.branch}
        syncAction={syncAction}
        syncCommands={props.syncDropdownActions}
        checkedAt={props.gitCheckedAt}
        isLoginRefused={props.isLoginRefused}
        outcome={props.outcome}
        openList={openList}
        onToggle={(list) => showList(list === openList ? null : list)}
        onSync={(type) => send({ type })}
        onClose={() => send({ type: "close" })}
      >
        <BranchList
          {...branchList}
          placeholder={t`Find branch...`}
          emptyText={t`No branches found`}
          filter={props.branchFilter}
          loading={props.branchesLoading}
          switching={branchSwitching}
          error={branchError}
          onFilter={(value) => send({ type: "set-branch-filter", value })}
          onHover={(index) => send({ type: "hover-branch", index })}
        />
      </RepositoryBar>
      {verified ? (
        <Body>
          <ResizableContainer
            key={mode === "conflicts" ? mode : "changes"}
            storageKey={mode === "conflicts" ? "commit-conflicts-sidebar" : "commit-sidebar"}
            defaultSize={300}
            minSize={200}
            maxSize={480}
            animated={false}
          >
            <Side>
              {mode === "conflicts" ? (
                <MergeSide
                  operation={props.operation}
                  files={mergeFiles}
                  selectedFile={selectedFile}
                  unsavedFiles={props.unsavedFiles}
                  error={props.error}
                  isCommitting={committing}
                  isBusy={syncAction.busy}
                  canCommit={canCommitMerge}
                  onSelect={selectFile}
                  onCommit={submit}
                  onAbort={() => send({ type: "abort-merge" })}
                />
              ) : (
                <Tabs>
                  <Tab aria-selected={mode === "changes"} onClick={() => setTab("changes")}>
                    {t`Changes`}
                  </Tab>
                  <Tab aria-selected={mode === "history"} onClick={showHistory}>
                    {t`History`}
                  </Tab>
                </Tabs>
              )}
              {mode === "changes" && (
                <ChangesSide
                  view={changes}
                  filterField={filterField}
                  message={message}
                  unsavedFiles={props.unsavedFiles}
                  error={props.error}
                  operation={props.operation}
                  isBusy={syncAction.busy}
                  isCommitting={committing}
                  canCommit={canCommit}
                  onMessage={typeMessage}
                  onCommit={submit}
                  onAbort={() => send({ type: "abort-merge" })}
                />
              )}
              {mode === "history" && (
                <CommitHistory
                  history={history}
                  isLoading={props.historyLoading}
                  error={props.historyError}
                  shown={shownCommit}
                  onSelect={selectCommit}
                />
              )}
            </Side>
          </ResizableContainer>
          {mode === "history" ? (
            <ListNote>
              {shownCommit
                ? `${shownCommit.subject} · ${shownCommit.shortSha}`
                : t`Select a commit to view changes`}
            </ListNote>
          ) : (
            <Content>
              {mode === "conflicts" && conflict && (
                <ConflictBar
                  file={conflict}
                  versions={props.versions}
                  shownVersion={props.shownVersion}
                  isBusy={syncAction.busy}
                  onShow={(version) => send({ type: "show-version", version })}
                  onSolve={(version) => send({ type: "solve", version })}
                />
              )}
              <DiffPane
                path={selectedFile}
                diff={props.diff}
                content={props.diffContent}
                picture={props.diffPicture}
                note={props.diffNote}
                isTruncated={props.diffTruncated}
                isLoading={props.diffLoading}
                emptyText={
                  mode === "conflicts"
                    ? t`Select a conflict to view changes`
                    : t`Select a file to view changes`
                }
              />
            </Content>
          )}
        </Body>
      ) : (
        <Body>
          {props.error ? (
            <ListNote isError>{props.error}</ListNote>
          ) : (
            files.length === 0 && <ListNote isLoading />
          )}
        </Body>
      )}
    </Frame>
  );
}
