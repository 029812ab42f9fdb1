import { findPort } from "./port-to-runtime.ts";

// The page that an extension's worker belongs to.

const { worker = "", type } = document.documentElement.dataset;
const background = new Worker(worker, { type: type as WorkerType });
findPort((port) => background.postMessage("runtime-port", [port]));
