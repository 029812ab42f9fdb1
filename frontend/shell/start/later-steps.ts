import type { Shell } from "../shell.ts";

// Steps of the start whose work is still to come. Each keeps its place in the order, and leaves
// this file when it gets one of its own.

function nothingYet(_shell: Shell) {}

export const registerAmbientRoutes = nothingYet;
export const initAmbientOverlay = nothingYet;
export const closeAmbientOverlay = nothingYet;
