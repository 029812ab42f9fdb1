import type { ToolCallSegment } from "#shared/runtime/thread/records/segments.ts";
import type { ToolCallBadge } from "#shared/tools/tool-call-badge.ts";
import { ActivityRow, type ActivityRowProps } from "./activity-row.tsx";

type Passed =
  | "title"
  | "subtitle"
  | "icon"
  | "children"
  | "onClick"
  | "forceExpanded"
  | "onUserExpand"
  | "expandable"
  | "growContent";

export interface ToolRowProps extends Partial<Pick<ActivityRowProps, Passed>> {
  tool: ToolCallSegment;
  badgeDisplay?: ToolCallBadge;
  segmentStreaming?: boolean;
}

/** The row of a tool call. It never opens by itself, and closes when the call ends. */
export function ToolRow({ tool, badgeDisplay: badge, segmentStreaming, ...row }: ToolRowProps) {
  const isRunning = badge?.isRunning ?? (tool.status === "pending" || tool.status === "running");
  const isAwaiting = badge?.isRequiredAction ?? tool.status === "awaiting_action";
  return (
    <ActivityRow
      {...row}
      title={row.title ?? badge?.displayTitle ?? tool.name}
      subtitle={row.subtitle ?? badge?.displaySubtitle}
      isStreaming={(isRunning && !isAwaiting) || segmentStreaming}
      autoCollapseOnDone
      autoExpandOnStream={false}
      titleLineHeight="150%"
    />
  );
}
