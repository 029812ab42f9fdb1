export type TabLifecycleKind = "browser" | "thread";

/** What would be done to a tab out of sight: it stands still, or its content goes. */
export type TabRest = "freeze" | "discard";

export type TabBlockingSignal =
  | "visible"
  | "recently-visible"
  | "audible"
  | "capturing-media"
  | "being-captured"
  | "fullscreen"
  | "picture-in-picture"
  | "has-form-input"
  | "pinned"
  | "streaming-thread"
  | "devtools-open"
  | "invalid-url"
  | "already-discarded"
  | "kind-disabled"
  | "ai-using"
  | "unsaved-changes";

/** How much a tab is in use. */
export interface TabSignals {
  isPinned: boolean;
  isAudible: boolean;
  /** A tab that has just fallen silent may go on: there is a pause between two songs. */
  recentlyAudibleUntil: number | null;
  hasFormInput: boolean;
  hasUnsavedChanges: boolean;
  isStreaming: boolean;
  isCapturingMedia?: boolean;
  isBeingCaptured?: boolean;
  isFullscreen?: boolean;
  isPictureInPicture?: boolean;
  devToolsOpen?: boolean;
  hasValidCommittedUrl?: boolean;
  estimatedMemoryKB: number;
}

/** What speaks against it, as far as the tab itself knows. */
export function signalBlockingReasons(
  signals: TabSignals,
  rest: TabRest,
  now: number,
): TabBlockingSignal[] {
  const isAudible = signals.isAudible || (signals.recentlyAudibleUntil ?? 0) > now;
  const always: Partial<Record<TabBlockingSignal, boolean>> = {
    audible: isAudible,
    "capturing-media": signals.isCapturingMedia,
    "being-captured": signals.isBeingCaptured,
    fullscreen: signals.isFullscreen,
    "picture-in-picture": signals.isPictureInPicture,
    "devtools-open": signals.devToolsOpen,
    "streaming-thread": signals.isStreaming,
  };
  const forDiscard: typeof always = {
    "has-form-input": signals.hasFormInput,
    "unsaved-changes": signals.hasUnsavedChanges,
    "invalid-url": signals.hasValidCommittedUrl === false,
    pinned: signals.isPinned,
  };
  const reasons = rest === "discard" ? { ...always, ...forDiscard } : always;
  return Object.entries(reasons).flatMap(([reason, holds]) =>
    holds ? [reason as TabBlockingSignal] : [],
  );
}
