/*
 * Turns one message into the flat run of rows that the transcript shows, and tells whether rows
 * built earlier still fit a newer state of it. An assistant message with segments is first folded
 * into a tree, which is then walked depth first: a container gives its header row, and its
 * children follow if the context says that it is expanded. The default for that choice is worked
 * out here from the state of the work. Whatever the builder reads from a message must also be
 * compared in haveSameRows, or stale rows are kept.
 */
import type { ToolCallStatus } from "../../../../../types/chat.ts";
import type { ThreadMessage } from "../../records/messages.ts";
import { isActiveToolCall, isToolCall } from "../../records/segments.ts";
import { workedLabel, workingLabel } from "./durations.ts";
import type { ActivityHeader, RenderBlock, RenderBlockKind, SpacingRole } from "./render-block.ts";
import { runContainerLabel } from "./run-summary.ts";
import {
  buildSegmentTree,
  isAnswerType,
  type SegmentContainer,
  type SegmentTreeNode,
  type TreeContext,
} from "./segment-tree.ts";

export interface BlockBuildContext extends TreeContext {
  hasUnloadedAbove: boolean;
  /**
   * Asked once for each header that gets a row, so the caller learns which containers the rows
   * depend on; those inside a folded container are not asked about.
   */
  isExpanded(key: string, defaultExpanded: boolean): boolean;
  durationMs: number;
}

interface Position {
  isFirstTopLevel: boolean;
  isLastTopLevel: boolean;
  isLastInParent: boolean;
}

/** The rows of one message; those of a container follow its header only while it is expanded. */
export function buildRenderBlocks(
  message: ThreadMessage,
  context: BlockBuildContext,
): RenderBlock[] {
  const { id: messageId, role, segments } = message;
  const rows: RenderBlock[] = [];
  const add = (kind: RenderBlockKind, key: string, spacingRole: SpacingRole, segmentIndex = -1) => {
    const isMessageStart = rows.length === 0;
    const row: RenderBlock = {
      kind,
      key,
      messageId,
      segmentIndex,
      spacingRole,
      isMessageStart,
      isMessageEnd: false,
    };
    rows.push(row);
    return row;
  };
  // The cast holds because a row has been added before each call: even a tree has at least one
  // node when there are segments.
  const last = () => rows.at(-1) as RenderBlock;

  const addNodes = (nodes: readonly SegmentTreeNode[], parent?: Position) => {
    nodes.forEach((node, index) => {
      if ("segment" in node) {
        add("assistant-segment", node.key, parent ? "leaf" : "prose", node.segmentIndex);
        return;
      }
      const isLastInParent = index === nodes.length - 1;
      // For a nested run, isLastTopLevel means that it ends its parent and the parent ends the
      // message.
      const position = {
        isFirstTopLevel: !parent && index === 0,
        isLastTopLevel: isLastInParent && (parent?.isLastTopLevel ?? true),
        isLastInParent,
      };
      const row = add("container-header", node.key, node.containerType);
      row.containerType = node.containerType;
      row.header = activityHeaderFor(node, context, position, message);
      if (row.header.expanded) addNodes(node.children, position);
      // Must come after the children are added. The last row is then the last visible one of the
      // turn, or the header itself when folded, which then carries both marks.
      if (node.containerType === "turn") row.isActivityStart = last().isActivityEnd = true;
    });
  };

  if (role !== "assistant") add(role, messageId, "chrome");
  else if (segments.length === 0) add("assistant-empty", `${messageId}:empty`, "chrome");
  else addNodes(buildSegmentTree(message, context));
  last().isMessageEnd = true;
  return rows;
}

/**
 * Whether the rows of a message, as it was, are right for what it is now. No row depends on the words of
 * a text or thought, and those are what changes in most frames of a reply.
 */
export function haveSameRows(was: ThreadMessage, is: ThreadMessage): boolean {
  if (was === is) return true;
  return (
    was.role === is.role &&
    was.turn_outcome === is.turn_outcome &&
    was.segments.length === is.segments.length &&
    was.segments.every((segment, index) => {
      const next = is.segments[index];
      if (segment === next) return true;
      const { type, order, segmentId } = segment;
      const isSamePlace =
        next?.type === type && next.order === order && next.segmentId === segmentId;
      // A replaced call always means new rows, since its status, name and input feed the headers
      // and its place in the tree.
      return isSamePlace && !isToolCall(segment);
    })
  );
}

function activityHeaderFor(
  { key, containerType, segments }: SegmentContainer,
  context: BlockBuildContext,
  position: Position,
  message: ThreadMessage,
): ActivityHeader {
  const { isStreamingTail: streaming, hasUnloadedAbove, isExpanded, durationMs } = context;
  const hasCall = (status: ToolCallStatus) =>
    segments.some((segment) => isToolCall(segment) && segment.status === status);
  const newest = message.segments.at(-1);
  // Compared by identity, so only a container that holds the newest segment of the message counts
  // as thinking.
  const isThinking =
    streaming &&
    newest === segments.at(-1) &&
    (newest?.type === "thinking" || newest?.type === "summary");
  const active = isThinking || segments.some(isActiveToolCall);

  const isTurn = containerType === "turn";
  // The default only. A settled turn that ends in a text folds unless it errored or is held open;
  // a call awaiting action opens its run and its turn alike.
  const needsLook = isTurn
    ? streaming || context.isHeldOpen || message.turn_outcome === "errored" || !isAnswerType(newest)
    : hasCall("error") || (streaming && position.isLastInParent);
  const label = (isTurn ? workedLabel(durationMs) : runContainerLabel(segments)) || workedLabel(0);
  return {
    key,
    containerType,
    expanded: isExpanded(key, needsLook || hasCall("awaiting_action")),
    active,
    streaming,
    shimmer: streaming && hasCall("running"),
    openTop: position.isFirstTopLevel && hasUnloadedAbove,
    openBottom: position.isLastTopLevel && streaming && active,
    durationMs: isTurn ? durationMs : undefined,
    label,
    streamingLabel: isTurn ? workingLabel(durationMs) : label,
  };
}
