/**
 * Describes how users, events and errors are reported, with a client that drops them all, so
 * callers need no null check.
 */
export type AnalyticsProperties = Record<string, unknown>;

export interface AnalyticsClient {
  identify(userId: string, properties?: AnalyticsProperties): void;
  capture(event: string, properties?: AnalyticsProperties): void;
  captureException(error: unknown, properties?: AnalyticsProperties): void;
  reset(): void;
}

export const silentAnalytics: AnalyticsClient = {
  identify() {},
  capture() {},
  captureException() {},
  reset() {},
};
