import type { App } from "#platform/desktop/contract.ts";
import { isLoopbackHost } from "#shared/url/own-addresses.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";
import type { ShellEnvironment } from "./environment.ts";

/** Tells the browser engine how to run; it has no effect once that has started. */
export function setEngineSwitches(app: App, environment: ShellEnvironment) {
  const { platform, variables, debugPort } = environment;
  app.setSwitch("disable-quic");
  // A tab that opens in the background stays silent.
  app.setSwitch("autoplay-policy", "document-user-activation-required");

  const features = ["PlatformHEVCDecoderSupport"];
  // Without it a view that has just been shown stays blank until its window gets the focus.
  if (platform === "darwin" && variables.TOVANE_MAC_OCCLUSION !== "0") {
    features.push("MacWebContentsOcclusion");
  }
  app.setSwitch("enable-features", features.join());

  // Only at 127.0.0.1 has the program asked who answers. Chromium tries "::1" first, where any user of the machine can listen
  // while the service is off.
  const { hostname, port } = new URL(serviceUrl(environment));
  if (port && isLoopbackHost(hostname)) {
    app.setSwitch("host-resolver-rules", `MAP *localhost:${port} 127.0.0.1`);
  }

  if (debugPort) app.setSwitch("remote-debugging-port", debugPort);
}
