/**
 * What a page and the frame of its messenger tell each other. The messenger is code from outside, so it runs
 * under an origin of its own. Each side takes messages from the other's window and origin alone.
 */

/** The page says so once the frame's document is there. */
export interface MessengerOpening {
  type: "tovane-support-open";
  /** What the messenger is booted with. */
  settings: Record<string, unknown>;
  /** The call that shows what the user has asked for, with its arguments. */
  view: [name: string, ...values: unknown[]];
}

/** The page gives the keyboard to the field in which the user writes. */
export interface MessengerFocus {
  type: "tovane-support-focus";
  /** A letter that was typed for it meanwhile. */
  typed?: string;
}

export type MessengerFrameNews =
  /** Where the messenger shows in the frame. */
  | { type: "tovane-support-layout"; x: number; y: number; width: number; height: number }
  /** The user has closed it. */
  | { type: "tovane-support-hidden" };
