/** Milliseconds. */
export const PUSH_TO_TALK_TIMING = {
  /** Nobody has said anything in less. */
  holdMinMs: 250,
  doubleTapMs: 350,
};

export interface PushToTalkState {
  listening: boolean;
  /** A second tap has it listen on without the key. */
  latched: boolean;
  downAt: number | null;
  lastTapAt: number | null;
}

export const releasedState: PushToTalkState = {
  listening: false,
  latched: false,
  downAt: null,
  lastTapAt: null,
};

/** "other" is another key, pressed while this one is held. */
export type PushToTalkEvent = "down" | "up" | "timeout" | "esc" | "other";
/** "drop" leaves all as it was before the key. */
export type PushToTalkIntent = "startListen" | "send" | "latch" | "cancel" | "drop";

interface Step {
  state: PushToTalkState;
  intent?: PushToTalkIntent;
  /** "timeout" is to follow after so long. */
  armTimeout?: number;
}

/**
 * Held, the key sends what was said while it was. Tapped twice, it listens until the next press. Tapped once, it sends
 * once no second tap has come.
 */
export function reducePushToTalk(
  state: PushToTalkState,
  event: PushToTalkEvent,
  time: number,
  { holdMinMs, doubleTapMs } = PUSH_TO_TALK_TIMING,
): Step {
  const { listening, latched, downAt, lastTapAt } = state;
  switch (event) {
    case "down": {
      const isNew = !latched && !listening;
      const pressed = { ...state, listening: listening || isNew, downAt: time };
      return { state: pressed, intent: isNew ? "startListen" : undefined };
    }
    case "up": {
      if (downAt === null) return { state };
      const isTap = time - downAt < holdMinMs;
      if (latched || !isTap) return { state: releasedState, intent: "send" };
      if (lastTapAt !== null && time - lastTapAt <= doubleTapMs) {
        return { state: { ...releasedState, listening: true, latched: true }, intent: "latch" };
      }
      const tapped = { ...releasedState, listening: true, lastTapAt: time };
      return { state: tapped, armTimeout: doubleTapMs };
    }
    case "timeout": {
      const isOver = listening && !latched && downAt === null && lastTapAt !== null;
      return isOver ? { state: releasedState, intent: "send" } : { state };
    }
    case "other":
      if (downAt === null) return { state };
      return latched
        ? { state: { ...state, downAt: null } }
        : { state: releasedState, intent: "drop" };
    case "esc":
      return listening || latched ? { state: releasedState, intent: "cancel" } : { state };
  }
}
