/*
 * Shows the file of a tab, going from the general to the particular: loading, failure, excessive
 * size, and then the view for its kind. The first test that holds decides, so their order is part
 * of the behaviour. A failed file is loaded again by the button or, after some time, when its tab
 * becomes the active one. The hooks stand above the early returns because React needs them to run
 * in the same order at each render.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { runtime } from "../runtime.ts";
import { MarkdownFileView } from "./editor/markdown-file-view.tsx";
import { SourceFileView } from "./editor/source-file-view.tsx";
import { FileFailure, FileLoading, FileNotice } from "./file-notices.tsx";
import { FileHeader } from "./header/file-header.tsx";
import { HtmlFileView } from "./html-file-view.tsx";
import { MediaFileView } from "./media-file-view.tsx";
import { retryFileLoad } from "./retry-file-load.ts";
import { SkillFileView } from "./skills/skill-file-view.tsx";

/**
 * A younger failure is left alone, so going back and forth between tabs does not start a load each
 * time.
 */
const FILE_AUTO_RETRY_MS = 10_000;

/** A file in a tab, in the one way that fits it. */
export const FileViewer = observer(function FileViewer({ tab }: { tab: FileTab }) {
  const { content, editorMode } = tab;
  useAutomaticRetry(tab);
  const { showsInEditor } = tab;
  const hasFailed = content.loadState === "error";
  // With the editor showing and no failure, neither branch runs and the early words are left
  // alone.
  useEffect(() => {
    // The source of a preview would get them, some day.
    if (!showsInEditor) tab.dropEarlyWords();
    else if (hasFailed) tab.leaveEarlyWords();
  }, [tab, showsInEditor, hasFailed]);

  if (content.loadState === "loading" && content.source.length === 0) {
    return <FileLoading content={content} />;
  }
  if (hasFailed) {
    return <FileFailure text={content.loadError} onRetry={() => retryFileLoad(tab)} />;
  }
  if (content.fileTier === "huge") {
    return (
      <>
        <FileHeader tab={tab} />
        <FileNotice content={content}>{t`File too large to display in editor`}</FileNotice>
      </>
    );
  }
  // Source mode is asked first; otherwise a previewable file that is also media could not show its
  // source.
  if (content.isPreviewable && editorMode === "source") return <SourceFileView tab={tab} />;
  if (content.mediaKind) return <MediaFileView tab={tab} />;
  if (content.isPreviewable) return <HtmlFileView tab={tab} />;
  // Comes after media and previews, so only binary files without a view of their own end here.
  if (content.contentType === "binary") {
    return (
      <>
        <FileHeader tab={tab} />
        <FileNotice content={content}>{t`This format can't be previewed here`}</FileNotice>
      </>
    );
  }
  // Must precede the Markdown test, or a skill file that is Markdown too would open in the plain
  // Markdown view.
  if (content.isSkillMd) return <SkillFileView tab={tab} />;
  return content.isMarkdown ? <MarkdownFileView tab={tab} /> : <SourceFileView tab={tab} />;
});

/** A file that has failed is tried again when the user comes back to it. */
function useAutomaticRetry(tab: FileTab) {
  // Read while `FileViewer` renders, which makes that observer render again when one of them
  // changes.
  const { lastErrorAt, loadState } = tab.content;
  const isActive = runtime.panes.isActivePaneTab(tab.id);
  useEffect(() => {
    // No timer is set: the age is looked at only when a dependency changes. After a failure at
    // second 0, coming back at second 4 does nothing, while coming back at second 10 or later
    // loads again.
    if (!isActive || loadState !== "error" || lastErrorAt === null) return;
    // What has failed stands there until there is something else.
    if (Date.now() - lastErrorAt >= FILE_AUTO_RETRY_MS)
      void tab.content.load(runtime, { force: true });
  }, [tab, isActive, loadState, lastErrorAt]);
}
