export type AnalyticsProperties = Record<string, unknown>;

export interface AnalyticsClient {
  identify(userId: string, properties?: AnalyticsProperties): void;
  capture(event: string, properties?: AnalyticsProperties): void;
  captureException(error: unknown, properties?: AnalyticsProperties): void;
  reset(): void;
}

export interface AnalyticsSettings {
  host: string;
  /** The dated set of defaults for all that is not said here. */
  defaults: string;
  autocapture: boolean;
  pageViews: "history-change";
  pageLeave: boolean;
  recording: {
    sampleRate: number;
    consoleLog: boolean;
    maskAllInputs: boolean;
    /** No text inside an element that matches it may leave the page. */
    maskSelector: string;
  };
  exceptions: { unhandledErrors: boolean; unhandledRejections: boolean; consoleErrors: boolean };
  personProfiles: "identified-only";
}

/** What a module exports that connects a page to an analytics service. */
export interface AnalyticsSdk {
  start(token: string, settings: AnalyticsSettings): AnalyticsClient | Promise<AnalyticsClient>;
}

/** An error that the shell's extension runtime has logged. */
export interface RuntimeErrorPayload {
  source?: string;
  message?: string;
  context?: AnalyticsProperties;
  err?: { name?: string; message?: string; stack?: string } | null;
}

export interface RuntimeErrorsBridge {
  onError(listener: (payload: RuntimeErrorPayload) => void): () => void;
}
