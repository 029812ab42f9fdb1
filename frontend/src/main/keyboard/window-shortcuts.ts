import { useEffect } from "react";
import { runtime } from "../../runtime.ts";
import { installKeyboardLayer } from "./keyboard-layer.ts";

/** Mounts anew with the language, and so gives the keys their names in it. */
export function WindowShortcuts() {
  useEffect(() => installKeyboardLayer(runtime), []);
  return null;
}
