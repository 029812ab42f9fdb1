/*
 * Sets up `chrome` and the parts of a service worker's scope that scripts expect, before the
 * extension's script runs. Calls made by that script wait in the link until a message brings the
 * port, and then go out ahead of "ready". `clients` is answered from the runtime's list of
 * contexts.
 */
import type { ExtensionInfo } from "../protocol.ts";
import { createChrome } from "./chrome.ts";
import { RuntimeLink } from "./link.ts";

// Runs in an extension's worker before its own script. That expects a service worker.

declare const extensionInfo: ExtensionInfo;

interface PageContext {
  contextId: string;
  contextType: string;
  documentUrl: string;
}

const link = new RuntimeLink();
const chrome = createChrome(link, extensionInfo);

const take = (event: MessageEvent) => {
  const [port] = event.ports;
  if (event.data !== "runtime-port" || !port) return;
  // The extension's own message listeners, added later, don't see this message.
  event.stopImmediatePropagation();
  removeEventListener("message", take);
  port.onmessage = ({ data }) => link.receive(JSON.parse(data));
  link.open((text) => port.postMessage(text));
  // By now its own script has run.
  link.tell("ready");
};
addEventListener("message", take);

const registration = { scope: extensionInfo.baseUrl, active: null, installing: null };
const { getContexts } = chrome.runtime as { getContexts(filter: object): Promise<PageContext[]> };
/** Extensions look there for their hidden page. */
const matchAll = async () => {
  const contexts = await getContexts({});
  // The worker is a context too, but no client of itself.
  const pages = contexts.filter(({ contextType }) => contextType !== "BACKGROUND");
  return pages.map(({ contextId: id, documentUrl: url }) => ({ id, url, type: "window" }));
};
/**
 * `claim` and `skipWaiting` resolve without doing anything, and `get` finds no client.
 */
const clients = { claim: async () => {}, matchAll, get: async () => undefined };
Object.assign(globalThis, {
  chrome,
  browser: chrome,
  clients,
  registration: Object.assign(new EventTarget(), registration),
  skipWaiting: async () => {},
});
