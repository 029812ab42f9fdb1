/*
 * Chooses how a tool call is drawn. A call without a usable name gets a plain status row, one
 * without a thread is painted from the display's snapshot, and the rest go to the notify row or
 * the live row, which read a store.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import {
  isRunningToolCall,
  type ToolCallSegment,
} from "#shared/runtime/conversation/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { ActivityRow } from "../activity/activity-row.tsx";
import { ToolRow } from "../activity/tool-row.tsx";
import type { FindMatch } from "../markdown/find-ranges.ts";
import { LiveToolRow } from "./live-tool-row.tsx";
import { NotifyToolRow } from "./notify-tool-row.tsx";
import { paintedRowParts } from "./tool-row-parts.tsx";

export interface ToolCallRowProps {
  tc: ToolCallSegment;
  /** Without a thread, the row is drawn from the display's snapshot. */
  store?: Thread;
  display?: ThreadDisplay;
  onImageClick?(url: string): void;
  findMatches: readonly FindMatch[];
  segmentStreaming: boolean;
}

export function ToolCallRow(props: ToolCallRowProps) {
  const { tc, store } = props;
  // This has to come first: until the name is known, the choice below cannot be made.
  if (!tc.name || tc.name === "_syncing") {
    const isRunning = isRunningToolCall(tc);
    return <ActivityRow title={isRunning ? t`Loading` : t`Tool call`} isStreaming={isRunning} />;
  }
  if (!store) return <PaintedToolRow {...props} />;
  if (tc.name === "notify") return <NotifyToolRow tc={tc} store={store} />;
  // The store is passed again by name because the check above narrows the variable, not the props
  // object.
  return <LiveToolRow {...props} store={store} />;
}

const PaintedToolRow = observer(function PaintedToolRow(props: ToolCallRowProps) {
  const { tc, display, findMatches } = props;
  // The snapshot is keyed by call id. If it has no body for this call, the row shows just the tool
  // and any badge.
  const paint = display?.paint?.bodies[tc.id];
  return (
    <ToolRow
      tool={tc}
      badgeDisplay={display?.paint?.badges[tc.id]}
      segmentStreaming={props.segmentStreaming}
      {...(paint?.body && paintedRowParts(paint, findMatches, props.onImageClick))}
    />
  );
});
