/*
 * Turns the raw columns of a profile row into what the interface shows of its proxy, its
 * verification and the control of its browser. The functions compute from the row alone and keep
 * no state. States and reasons are matched as strings, and one that is not known ends in a general
 * label or in null instead of an error.
 */
import { t } from "@lingui/core/macro";
import { parseRecord, textOf } from "../../../json.ts";
import { translateKnown } from "../../../locale/i18n.ts";
import type { BrowserProfileRow } from "../list/computer-settings-store.ts";

/** How a browser of a profile reaches the web. */
export interface BrowserProxy {
  isDesired: boolean;
  country: string | null;
  canRetry: boolean;
  statusLabel: string;
}

export function browserProxyOf(profile: BrowserProfileRow): BrowserProxy {
  const config = parseRecord(profile.proxy_config);
  // A proxy is wanted as soon as there is a config, whatever it holds. The state column has no say
  // in this.
  const isDesired = config !== null;
  // An empty state counts like a missing one. A wanted proxy without a state thus reads
  // "Connecting proxy…" and offers no retry.
  const state = profile.proxy_state || "connecting";
  return {
    isDesired,
    country: textOf(config?.country) || null,
    canRetry: isDesired && state === "fallback-direct",
    statusLabel: isDesired ? proxyLabel(state, textOf(profile.proxy_reason)) : t`Direct`,
  };
}

function proxyLabel(state: unknown, reason?: string): string {
  switch (state) {
    case "proxied":
      return t`Proxied`;
    case "connecting":
      return t`Connecting proxy…`;
    case "fallback-direct":
      return reason ? translateKnown(reason) : t`Proxy unavailable — browsing blocked`;
    default:
      return t`Proxy enabled`;
  }
}

/** Whether the service shall solve the challenges that pages show; unless somebody has said no. */
export function wantsVerification(profile: BrowserProfileRow): boolean {
  // Only the number 0 is a no; a column that is null or missing leaves verification on.
  return profile.automatic_verification_desired !== 0;
}

/** Whether the agent can drive the browser; null when nobody has told. */
export function browserControlLabel(profile: BrowserProfileRow): string | null {
  const reason = profile.control_connection_reason;
  // An unknown reason still gives a text, as in "Control failed: Browser control is unavailable".
  // Without a reason the label stands alone.
  const why = reason ? controlReasonLabel(reason) : null;
  switch (profile.control_connection_state) {
    case "connected":
      return t`Control connected`;
    case "starting":
      return t`Control starting`;
    case "failed":
      return why ? t`Control failed: ${why}` : t`Control failed`;
    case "disconnected":
      return why ? t`Control disconnected: ${why}` : t`Control disconnected`;
    default:
      return null;
  }
}

function controlReasonLabel(reason: unknown): string {
  switch (reason) {
    case "tovane-app-rpc-disconnected":
      return t`Tovane.app is not connected`;
    case "tovane-browser-snapshot-unavailable":
      return t`Browser state could not be read`;
    case "extension-ws-disconnected":
      return t`Browser extension is disconnected`;
    case "kernel-session-unavailable":
      return t`Kernel browser session is unavailable`;
    default:
      return t`Browser control is unavailable`;
  }
}
