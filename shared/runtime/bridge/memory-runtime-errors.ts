/*
 * Passes a payload sent through `errors` to the `onError` listeners; `errors` comes first because
 * fields initialize in order.
 */
import type { RuntimeErrorPayload, RuntimeErrorsBridge } from "../../types/analytics.ts";
import { ShellSignal } from "./shell-signal.ts";

/** The family `runtimeErrors`. */
export class MemoryRuntimeErrors implements RuntimeErrorsBridge {
  readonly errors = new ShellSignal<RuntimeErrorPayload>();
  readonly onError = this.errors.subscribe;
}
