export interface ActionState {
  hasContent: boolean;
  /** A turn streams, and can be stopped from here. */
  canStop?: boolean;
  /** This composer's dictation runs. */
  isRecording?: boolean;
  isEditMode?: boolean;
  isBrowseMode?: boolean;
  isCopyMode?: boolean;
  voiceOnly?: boolean;
}

export type SubmitAction = "send" | "save" | "copy" | "go";
export type ComposerAction = "voice" | "stop" | SubmitAction;

/** The buttons at the right end of the composer, in their order. */
export function chooseActions(state: ActionState): ComposerAction[] {
  const { hasContent } = state;
  // A recording keeps its button, whatever is typed or starts to stream meanwhile.
  if (state.voiceOnly || state.isRecording) return ["voice"];
  if (state.canStop && !hasContent) return ["stop"];
  if (state.isEditMode && hasContent) return ["save"];
  if (state.isCopyMode) return hasContent ? ["copy"] : [];
  if (state.isBrowseMode) return hasContent ? ["go"] : [];
  return hasContent ? ["voice", "send"] : ["voice"];
}
