/*
 * Finds one short label for the agent's present activity from the connection phase and the live
 * segments, and gives it a key for the window.
 */
import { t } from "@lingui/core/macro";
import { toolActivityLabel } from "../../../../tools/tool-labels.ts";
import type { ConnectionPhase } from "../../thread/connection/stream-session.ts";
import { isToolCall, type Segment } from "../../thread/records/segments.ts";
import type { Thread } from "../../thread/thread.ts";

interface AmbientStatusLine {
  label: string;
  kind: "tool" | "thinking" | "responding" | "connecting";
}

/** What the agent is doing at the moment, in a word or two; null while it rests. */
export function ambientStatusLine(
  phase: ConnectionPhase,
  segments: readonly Segment[],
): AmbientStatusLine | null {
  // Looked for before the phase, so a running tool keeps its label even while the connection is
  // being restored.
  const tool = segments.find((segment) => isToolCall(segment) && segment.status === "running");
  if (tool && isToolCall(tool)) {
    return { label: toolActivityLabel(tool.name, tool.input), kind: "tool" };
  }
  if (phase === "connecting") return { label: t`Connecting`, kind: "connecting" };
  if (phase === "reconnecting") return { label: t`Reconnecting`, kind: "connecting" };
  if (phase !== "streaming") return null;
  // An earlier thought stands before the answer.
  const last = segments.at(-1)?.type;
  if (last === "text") return { label: t`Responding`, kind: "responding" };
  const isThinking = last === undefined || last === "thinking";
  // Another last segment, such as a finished tool call, reads "Working" but shares the kind
  // "thinking".
  return { label: isThinking ? t`Thinking` : t`Working`, kind: "thinking" };
}

export function ambientLiveLine({ stream }: Thread) {
  const line = ambientStatusLine(stream.session.connection, stream.state.liveSegments);
  // The kind is part of the key, so equal labels of different kinds stay distinct. At rest both
  // values are null.
  return { liveLine: line?.label ?? null, liveKey: line && `${line.kind}:${line.label}` };
}
