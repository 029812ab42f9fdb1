/*
 * Keeps the dialog bridge in memory: whoever holds it sends requests through the signal and reads
 * the answers back in call order.
 */
import type { DialogBridge, JsDialogAnswer, JsDialogRequest } from "../../types/shell-dialogs.ts";
import { ShellSignal } from "./shell-signal.ts";

/** The family `dialog`. */
export class MemoryDialog implements DialogBridge {
  readonly answers: JsDialogAnswer[] = [];
  readonly requests = new ShellSignal<JsDialogRequest>();
  readonly onJsDialog = this.requests.subscribe;

  respondJsDialog(answer: JsDialogAnswer) {
    this.answers.push(answer);
  }
}
