import type { ExtensionInfo } from "../protocol.ts";
import { createChrome } from "./chrome.ts";
import { RuntimeLink } from "./link.ts";

// Runs in an extension's worker before its own script. That expects a service worker.

declare const extensionInfo: ExtensionInfo;

const link = new RuntimeLink();
const chrome = createChrome(link, extensionInfo);

const take = (event: MessageEvent) => {
  const [port] = event.ports;
  if (event.data !== "runtime-port" || !port) return;
  event.stopImmediatePropagation();
  removeEventListener("message", take);
  port.onmessage = ({ data }) => link.receive(JSON.parse(data));
  link.open((text) => port.postMessage(text));
  // By now its own script has run.
  link.tell("ready");
};
addEventListener("message", take);

const registration = { scope: extensionInfo.baseUrl, active: null, installing: null };
const clients = { claim: async () => {}, matchAll: async () => [], get: async () => undefined };
Object.assign(globalThis, {
  chrome,
  browser: chrome,
  clients,
  registration: Object.assign(new EventTarget(), registration),
  skipWaiting: async () => {},
});
