import type { ToolCallSegment } from "#shared/runtime/conversation/thread/records/segments.ts";
import { type CallState, callStateOf, outcomeMark } from "#shared/tools/call-state.ts";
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
  /** Of what the call has started, when that fares otherwise than the call. */
  state?: CallState;
}

/** The row of a tool call. It never opens by itself, and closes when the call ends. */
export function ToolRow(props: ToolRowProps) {
  const { tool, badgeDisplay: badge, segmentStreaming, state = callStateOf(tool), ...row } = props;
  const isRunning = badge?.isRunning ?? (tool.status === "pending" || tool.status === "running");
  const isAwaiting = badge?.isRequiredAction ?? tool.status === "awaiting_action";
  const saysSo = tool.status === "cancelled" && row.title === undefined;
  return (
    <ActivityRow
      {...row}
      mark={saysSo ? undefined : outcomeMark(state)}
      title={row.title ?? badge?.displayTitle ?? tool.name}
      subtitle={row.subtitle ?? badge?.displaySubtitle}
      isStreaming={(isRunning && !isAwaiting) || segmentStreaming}
      autoCollapseOnDone
      autoExpandOnStream={false}
      titleLineHeight="150%"
    />
  );
}
