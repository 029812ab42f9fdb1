import type { ExtensionInfo } from "../protocol.ts";
import { createChrome } from "./chrome.ts";
import { RuntimeLink } from "./link.ts";
import { findPort } from "./port-to-runtime.ts";

// Runs among a site's own scripts, where an extension lists the site as one that may talk to it.

declare const extensionInfo: ExtensionInfo;

type Talk = (extensionId: string, ...values: unknown[]) => unknown;

interface SiteRuntime {
  connect: Talk;
  sendMessage: Talk;
  lastError?: unknown;
}

const { id } = extensionInfo;
const link = new RuntimeLink();
const own = createChrome(link, extensionInfo).runtime as SiteRuntime;
const scope = globalThis as unknown as { chrome?: { runtime?: SiteRuntime } };
scope.chrome ??= {};
/** Of another extension that the page may talk to. */
const { runtime: other = own } = scope.chrome;
const talk =
  (name: "connect" | "sendMessage"): Talk =>
  (extensionId, ...values) =>
    (extensionId === id ? own : other)[name](extensionId, ...values);
scope.chrome.runtime = {
  connect: talk("connect"),
  sendMessage: talk("sendMessage"),
  get lastError() {
    return own.lastError ?? (other === own ? undefined : other.lastError);
  },
};
findPort((port) => {
  port.onmessage = ({ data }) => link.receive(JSON.parse(data));
  link.open((text) => port.postMessage(text));
  link.tell("ready");
}, id);
