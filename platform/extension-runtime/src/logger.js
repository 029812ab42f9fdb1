/**
 * Passes an event to the current sink unless its level stands before the logger's in `levels`.
 */
const levels = ["debug", "info", "warn", "error"];

let logger = { level: "warn", sink: ({ source, message }) => console.warn(source, message) };

export function setLogger({ level, sink }) {
  logger = { level, sink };
}

export function log(event) {
  if (levels.indexOf(event.level) >= levels.indexOf(logger.level)) logger.sink(event);
}
