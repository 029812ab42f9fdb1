/** The modules in `src/`, by their names. */
export interface ExtensionRuntimeModules {
  "runtime-version": { getRuntimeVersion(): string };
  logger: { setLogger(logger: RuntimeLogger): void; log(event: RuntimeLogEvent): void };
  "ipc-client": {
    installChromeApiIpc(scope: object, request: (...values: unknown[]) => Promise<unknown>): void;
  };
}

export type RuntimeLogLevel = "debug" | "info" | "warn" | "error";

export interface RuntimeLogger {
  /** Events below it do not reach the sink. */
  level: RuntimeLogLevel;
  sink(event: RuntimeLogEvent): void;
}

export interface RuntimeLogEvent {
  level: RuntimeLogLevel;
  /** The part of the runtime that speaks. */
  source: string;
  message: string;
  context?: Record<string, unknown>;
  err?: Partial<Error>;
}
