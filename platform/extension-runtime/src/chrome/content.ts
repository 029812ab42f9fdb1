import type { ExtensionInfo } from "../protocol.ts";
import { createChrome } from "./chrome.ts";
import { RuntimeLink } from "./link.ts";

// Runs first in the world that an extension has in a site's document.

declare const extensionInfo: ExtensionInfo;

const scope = globalThis as unknown as {
  callProgram(text: string): void;
  receive(text: string): void;
  chrome: object;
  browser: object;
};
const link = new RuntimeLink();
scope.receive = (text) => link.receive(JSON.parse(text));
scope.chrome = createChrome(link, extensionInfo);
scope.browser = scope.chrome;
link.open((text) => scope.callProgram(text));
link.tell("ready");
