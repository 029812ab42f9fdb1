/*
 * A test sends a payload through `errors`, and whoever has subscribed with `onError` receives it.
 */
import type { RuntimeErrorPayload, RuntimeErrorsBridge } from "../../../types/analytics.ts";
import { Listeners } from "../../ground/stores/listeners.ts";

/** The family `runtimeErrors`. */
export class MemoryRuntimeErrors implements RuntimeErrorsBridge {
  readonly errors = new Listeners<RuntimeErrorPayload>();
  readonly onError = this.errors.add;
}
