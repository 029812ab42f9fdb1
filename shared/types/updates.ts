export interface UpdateStatusEvent {
  status: "checking" | "available" | "not-available" | "downloading" | "downloaded" | "error";
  version?: string;
  /** Markdown. */
  releaseNotes?: string;
  percent?: number;
  message?: string;
  detail?: string;
}

export interface UpdateBridge {
  /** Only the focused window hears an event. */
  onStatus(listener: (event: UpdateStatusEvent) => void): () => void;
  /** Ends when the check has. */
  checkNow(): Promise<void>;
  /** Quits the program, installs what was downloaded and starts it again. */
  installNow(): void;
}
