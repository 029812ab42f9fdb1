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

/** How it stands with the update of a running desktop program. */
export interface AppUpdateState {
  status:
    | "idle"
    | "checking"
    | "available"
    | "not-available"
    | "downloaded"
    | "restart-pending"
    | "restarting"
    | "error";
  /** The newest that the feed has named. */
  version: string | null;
  /** Of the last error, as the user may read it. */
  reason: string | null;
  lastChangedAt: number | null;
}

export interface AppUpdateReport extends AppUpdateState {
  appVersion: string | null;
  /** A newer version is known, and does not run yet. */
  pendingUpdate: boolean;
}

/** A failure is an answer too. */
export interface AppUpdateOutcome {
  ok: boolean;
  status?: "already_current" | "restart_requested" | "update_failed" | "update_unavailable";
  reason?: string;
  version?: string;
  state?: AppUpdateState;
}

/** What a device's program asks the desktop program, for the service too. */
export interface AppUpdateMethods {
  "app.checkForUpdates": { params: Record<string, never>; result: AppUpdateOutcome };
  /** Also loads and installs what it finds, which ends the program. */
  "app.ensureLatestVersion": { params: Record<string, never>; result: AppUpdateOutcome };
  "app.updateState": { params: Record<string, never>; result: AppUpdateReport };
}
