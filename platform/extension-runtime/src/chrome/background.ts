import { findPort } from "./port-to-runtime.ts";

// The page that an extension's worker belongs to.

const { worker = "", type } = document.documentElement.dataset;
const background = new Worker(worker, { type: type as WorkerType });
findPort((port) => background.postMessage("runtime-port", [port]));
// Of the extension's hidden page, which lies in a frame beside this one.
addEventListener("message", ({ data, ports, origin, source }) => {
  if (origin === location.origin && source !== window) background.postMessage(data, [...ports]);
});
