/*
 * Plays the shell's side of page dialogs: a test sends a request to the `onJsDialog` listeners and
 * reads the replies, oldest first, in `answers`.
 */
import type {
  DialogBridge,
  JsDialogAnswer,
  JsDialogRequest,
} from "../../../types/shell-dialogs.ts";
import { Listeners } from "../../ground/stores/listeners.ts";

/** The family `dialog`. */
export class MemoryDialog implements DialogBridge {
  readonly answers: JsDialogAnswer[] = [];
  readonly requests = new Listeners<JsDialogRequest>();
  readonly onJsDialog = this.requests.add;

  respondJsDialog(answer: JsDialogAnswer) {
    this.answers.push(answer);
  }
}
