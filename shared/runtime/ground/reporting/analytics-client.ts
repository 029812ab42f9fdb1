/*
 * Gives callers an analytics client at once, while the SDK behind it is still being imported and
 * started. Calls made until then wait in a queue that is emptied in order when loading ends, and
 * later ones go straight to the SDK. If loading fails, the silent client takes the SDK's place, so
 * the queue drains into nothing.
 */
import { attempt } from "../../../attempt.ts";
import type { AnalyticsClient, AnalyticsSdk, AnalyticsSettings } from "../../../types/analytics.ts";
import { captureExtensionRuntimeErrors } from "./extension-errors.ts";

export interface AnalyticsOptions {
  /** Without one analytics is off. */
  token: string;
  host: string;
  importSdk(): Promise<AnalyticsSdk>;
}

const settings: Omit<AnalyticsSettings, "host"> = {
  defaults: "2026-01-30",
  autocapture: true,
  pageViews: "history-change",
  pageLeave: true,
  recording: {
    sampleRate: 1,
    consoleLog: true,
    maskAllInputs: true,
    maskSelector: "[data-private], [data-private] *",
  },
  exceptions: { unhandledErrors: true, unhandledRejections: true, consoleErrors: true },
  personProfiles: "identified-only",
};

export const silentAnalytics: AnalyticsClient = {
  identify() {},
  capture() {},
  captureException() {},
  reset() {},
};

/** Takes calls at once and hands them to the SDK, in their order, when that has loaded. None fails. */
export function createAnalyticsClient(options: AnalyticsOptions): AnalyticsClient {
  if (!options.token) return silentAnalytics;

  type Call = (sdk: AnalyticsClient) => void;
  const waiting: Call[] = [];
  let sdk: AnalyticsClient | null = null;
  const forward = (call: Call) => {
    if (sdk) attempt(() => call(sdk as AnalyticsClient));
    else waiting.push(call);
  };

  // An SDK that is blocked must not leave the calls of a whole day waiting.
  void loadAnalyticsSdk(options)
    .catch(() => silentAnalytics)
    .then((loaded) => {
      // Has to be set before the queue is emptied, or forward would put each call back into it.
      sdk = loaded;
      for (const call of waiting.splice(0)) forward(call);
    });

  const client: AnalyticsClient = {
    identify: (...args) => forward((loaded) => loaded.identify(...args)),
    capture: (...args) => forward((loaded) => loaded.capture(...args)),
    captureException: (...args) => forward((loaded) => loaded.captureException(...args)),
    reset: () => forward((loaded) => loaded.reset()),
  };
  // The SDK need not be there yet, since errors that come early wait in the queue like other
  // calls.
  captureExtensionRuntimeErrors(client);
  return client;
}

async function loadAnalyticsSdk(options: AnalyticsOptions): Promise<AnalyticsClient> {
  const { start } = await options.importSdk();
  const sdk = await start(options.token, { ...settings, host: options.host });
  // Sent before the SDK is handed back, so the page view comes ahead of the calls that waited.
  sdk.capture("$pageview");
  return sdk;
}
