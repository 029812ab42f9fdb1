// What the build makes one script of; the shell calls one of them in each of its own pages.
export { installAmbientBridge } from "./ambient-bridge.ts";
export { installBridge } from "./install-bridge.ts";
export { installOverlayBridge } from "./overlay-bridge.ts";
