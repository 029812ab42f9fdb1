/** The rows of a transcript, for the thread pane, the ambient window and panels with markdown. They import nothing else from here. */

export { ActivityRow } from "./activity/activity-row.tsx";
export { useCopyFeedback } from "./copy-feedback.ts";
export { ErrorWithRetry } from "./error-with-retry.tsx";
export { FileEditBadge } from "./file-edits/file-edit-badge.tsx";
export * from "./file-edits/file-edit-rows.tsx";
export { MessageChangesButton } from "./file-edits/message-changes-button.tsx";
export { markdownPanelStyle } from "./markdown/markdown-bodies.ts";
export { MarkdownPiece, MarkdownRenderer } from "./markdown/markdown-renderer.tsx";
export { ContainerHeaderRow } from "./rows/container-header-row.tsx";
export { FooterPopover } from "./rows/footer-popover.tsx";
export * from "./rows/message-row-styles.ts";
export {
  AssistantRowShell,
  RowPlaceholder,
  transcriptColumnPx,
  UserRowShell,
} from "./rows/row-shells.ts";
export { TranscriptBlockContent, TranscriptBlockRow } from "./rows/transcript-block-row.tsx";
export { TranscriptSegment } from "./rows/transcript-segment.tsx";
export * from "./rows/transcript-turns.ts";
export * from "./rows/user-bubble.ts";
export { CalloutCard } from "./tools/callout-card.tsx";
export { useToolStore } from "./tools/use-tool-store.ts";
