import type { AppEvent, WantedComponent } from "#shared/types/app-preview.ts";
import type { AppLog } from "./app-log.ts";
import type { Build } from "./build.ts";

/** What a part of an app is given. */
export interface ComponentParts {
  wanted: WantedComponent;
  /** That of the app. */
  folder: string;
  isReleased: boolean;
  build(): Promise<Build>;
  environment: NodeJS.ProcessEnv;
  log: AppLog;
  tell(event: AppEvent): void;
}

/** A part of an app that is to run. */
export interface Component {
  readonly wanted: WantedComponent;
  /** Brings it up to date, for the first time or because files have changed. */
  build(): Promise<void>;
  close(): Promise<void>;
}

const shownLines = 20;

/** Tells that a part has failed, with the end of its log. */
export function tellCrash({ wanted, log, tell }: ComponentParts, message: string) {
  const last_log_lines = log.text.split("\n").slice(-shownLines).join("\n");
  tell({
    type: "app.state",
    componentId: wanted.id,
    attempt: wanted.attempt,
    state: "error",
    error: { reason: "crashed", message, last_log_lines },
  });
}

export function tellState({ wanted, tell }: ComponentParts, state: "running" | "stopped") {
  tell({ type: "app.state", componentId: wanted.id, attempt: wanted.attempt, state });
}
