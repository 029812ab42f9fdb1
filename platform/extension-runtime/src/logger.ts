/*
 * Passes an event to the current sink unless its level stands before the logger's in `levels`: at
 * `warn`, `info` is dropped.
 */
import type { RuntimeLogEvent, RuntimeLogger } from "../contract.ts";

const levels = ["debug", "info", "warn", "error"];

let logger: RuntimeLogger = {
  level: "warn",
  sink: ({ source, message }) => console.warn(source, message),
};

export function setLogger(next: RuntimeLogger) {
  logger = next;
}

export function log(event: RuntimeLogEvent) {
  if (levels.indexOf(event.level) >= levels.indexOf(logger.level)) logger.sink(event);
}
