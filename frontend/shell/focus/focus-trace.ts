import { writeSync } from "node:fs";
import type { Variables } from "../start/environment.ts";

/** Notes why the keyboard of a window has moved. */
export type FocusTrace = (event: string, fields: object) => void;

/** Null unless somebody has asked for it at the start. */
export function focusTraceOf({ TOVANE_FOCUS_TRACE }: Variables): FocusTrace | null {
  if (TOVANE_FOCUS_TRACE !== "1") return null;
  return (event, fields) => {
    const record = JSON.stringify({ event, at: Date.now(), ...fields }, null, 2);
    writeSync(process.stderr.fd, `[desktop-main-focus] ${record}\n`);
  };
}
