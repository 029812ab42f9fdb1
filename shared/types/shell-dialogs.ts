export interface QuitRequest {
  windowCount: number;
  /** What runs in the terminals that end with the program. */
  endingShells: string[];
}

/** The shell asks before the program quits, and waits for one of the three answers. */
export interface QuitBridge {
  onShow(listener: (request: QuitRequest) => void): () => void;
  cancel(): void;
  closeWindow(): void;
  quitApp(): void;
}

/** A question of a browser extension. */
export interface JsDialogRequest {
  id: string;
  message?: string;
  detail?: string;
  /** The text that accepts, then the one that refuses. */
  buttons?: string[];
}

export interface JsDialogAnswer {
  id: string;
  accepted: boolean;
}

export interface DialogBridge {
  onJsDialog?(listener: (request: JsDialogRequest) => void): () => void;
  respondJsDialog?(answer: JsDialogAnswer): void;
  /** The user chooses a folder of this device. */
  openDirectory?(): Promise<ChosenFolder>;
}

export type ChosenFolder =
  /** The id stands for this machine and its user. */
  | { success: true; path: string; name: string; deviceId: string }
  | { success: false; canceled: true }
  | { success: false; canceled?: false; error: string };

export type OpenedPath =
  { success: true; path: string } | { success: false; error: string; path?: string };
