import type { AppEvent, AppRuntimeError, WantedComponent } from "#shared/types/app-preview.ts";
import type { AppLog } from "./app-log.ts";
import type { Build } from "./build.ts";

/** What a part of an app is given. */
export interface ComponentParts {
  wanted: WantedComponent;
  /** The folder of the app. */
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
  /** Brings it up to date, for the first time or because files have changed. Answers what has come of them. */
  build(): Promise<Build>;
  close(): Promise<void>;
}

const shownLines = 20;

/** Tells that a part has failed, with the end of its log. */
export function tellCrash(parts: ComponentParts, message: string): AppRuntimeError {
  const last_log_lines = parts.log.text.split("\n").slice(-shownLines).join("\n").trim();
  const crashed_at = Date.now();
  const error: AppRuntimeError = { reason: "crashed", message, last_log_lines, crashed_at };
  tellState(parts, "error", error);
  return error;
}

export function tellState(
  { wanted, tell }: ComponentParts,
  state: "running" | "stopped" | "error",
  error?: AppRuntimeError,
) {
  const { attempt, id: componentId } = wanted;
  tell({ type: "app.state", componentId, attempt, state, error });
}
