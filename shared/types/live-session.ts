/** What the user does on the screen of another computer. Places are in the pixels of that screen. */
export type LiveSessionInput =
  | {
      kind: "mouse";
      action: "move" | "down" | "up" | "doubleClick";
      x: number;
      y: number;
      /** Absent for a move. */
      button?: "left" | "middle" | "right";
    }
  | { kind: "scroll"; x: number; y: number; deltaX: number; deltaY: number }
  /** The held modifiers and then the key, by its name in lower case, or as the sign that it types. */
  | { kind: "key"; keys: string[] }
  /** Is pasted there. */
  | { kind: "clipboard"; text: string };

export type FrameId = string | number;

/** From a viewer of the protocol "native", each as the JSON text of one message. */
export type LiveSessionRequest =
  | { type: "input"; input: LiveSessionInput }
  /** The frame is shown, and all before it are done with. */
  | { type: "ack"; frameId: FrameId; receivedAt: number }
  | { type: "visibility"; visible: boolean };

/** To a viewer. */
export type LiveSessionNews =
  /** The whole screen, as a JPEG picture in base64. */
  | { type: "frame"; frameId: FrameId; image: string; width: number; height: number }
  | { type: "error"; message: string }
  /** Something was copied there. */
  | { type: "clipboard"; text: string; timestamp: number };
