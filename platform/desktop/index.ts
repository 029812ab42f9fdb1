import { ChromiumHost } from "./chromium/host.ts";
import type { DesktopHost, HostOptions } from "./contract.ts";

export { createMemoryHost } from "./memory/host.ts";

/** The host with real windows; `whenReady` of its application starts Chromium. */
export function startChromiumHost(options: HostOptions): DesktopHost {
  return new ChromiumHost(options);
}
