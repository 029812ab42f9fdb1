import type { ThreadDisplaySnapshot } from "../runtime/conversation/thread/display/display-snapshot.ts";

/** "idle" is closed; "confirm" waits for the user to allow something. */
export type AmbientMode = "idle" | "text" | "listen" | "work" | "confirm";

/** The conversation as it is shown, by a page that has none itself. */
export type AmbientDisplay = ThreadDisplaySnapshot;

/** A question that yes or no answers. */
export interface AmbientApproval {
  title: string;
  subtitle: string;
  toolCallId: string;
  /** Null when it takes more than that: then the card only leads to the conversation. */
  primaryId: string | null;
  secondaryId: string;
}

/** One of the space's conversations. */
export interface AmbientShelfItem {
  id: string;
  title: string | null;
  needsReview: boolean;
  streaming: boolean;
  focused: boolean;
}

export interface AmbientTriggerBadge {
  tone: "none" | "gray" | "blue";
  spinning: boolean;
  count: number;
}

/** All that the assistant's window shows, but for how loud it is. */
export interface AmbientSnapshot {
  mode: AmbientMode;
  /** Hears the user without a key being held. */
  latched: boolean;
  /** Not yet while the microphone is being opened. */
  recording: boolean;
  transcribing: boolean;
  voiceError: string | null;
  showColumn: boolean;
  showComposer: boolean;
  showStop: boolean;
  composerDraft: string;
  display: AmbientDisplay | null;
  /** What the agent is doing, and a key that changes with it. */
  liveLine: string | null;
  liveKey: string | null;
  approval: AmbientApproval | null;
  shelf: AmbientShelfItem[];
  threadTitle: string;
  attentionCount: number;
  triggerBadge: AmbientTriggerBadge;
}

/** One for each bar of the meter. */
export const AMBIENT_LEVEL_BARS = 48;

/** What changes all the time while somebody speaks. */
export interface AmbientLivePatch {
  /** From 0 to 1, oldest first. */
  levels: readonly number[];
}

/** What the user does in the assistant's window. "openThread" and "openLink" bring the program's own window forward. */
export type AmbientAction =
  | { type: "submit" | "composerDraft"; text: string }
  | { type: "approve" | "deny"; elementId?: string; toolCallId: string }
  | { type: "selectThread" | "openThread"; threadId: string }
  | { type: "openLink"; url: string }
  | { type: "cancel" | "dismiss" | "enterText" | "enterListen" | "finishListen" | "newThread" };

/** The key that speaks in any program. */
export interface AmbientVoiceKey {
  /** "other" is another key, pressed while this one is held: what the user does there is no call. */
  type: "down" | "up" | "esc" | "other";
}

/** The shell's way between a page and the assistant's window. */
export interface AmbientBridge {
  pushSnapshot(snapshot: AmbientSnapshot): void;
  pushLive(patch: AmbientLivePatch): void;
  onAction(listener: (action: AmbientAction) => void): () => void;
  onVoiceKey?(listener: (key: AmbientVoiceKey) => void): () => void;
  setRecording?(isRecording: boolean): void;
  setOpen?(isOpen: boolean): void;
}
