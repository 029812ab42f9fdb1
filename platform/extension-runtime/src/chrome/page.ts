/*
 * Gives a page of an extension its `chrome` and `browser` objects at once, though the port to the
 * runtime comes later; the link keeps what is said until then.
 */
import { schemeUrl } from "../../../../shared/url/scheme-url.ts";
import { backgroundHost, type ExtensionInfo } from "../protocol.ts";
import { createChrome } from "./chrome.ts";
import { followHiddenPage } from "./hidden-page.ts";
import { RuntimeLink } from "./link.ts";
import { findPort } from "./port-to-runtime.ts";

// Runs first in each page of an extension.

declare const extensionInfo: ExtensionInfo;

const link = new RuntimeLink();
const chrome = createChrome(link, extensionInfo);
Object.assign(globalThis, { chrome, browser: chrome });
// The first ancestor is the page directly around this one. A page at the top has none, so the
// comparison fails there.
if (schemeUrl("chrome-extension", backgroundHost) === `${location.ancestorOrigins[0]}/`) {
  followHiddenPage((type, values) => link.call(type, values));
}
findPort((port) => {
  port.onmessage = ({ data }) => link.receive(JSON.parse(data));
  link.open((text) => port.postMessage(text));
  link.tell("ready");
  const tellParsed = () => link.tell("parsed");
  // The port may come after parsing, when the event would never fire again.
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", tellParsed);
  else tellParsed();
});
