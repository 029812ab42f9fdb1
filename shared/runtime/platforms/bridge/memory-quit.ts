/*
 * Lets a test send quit requests to the `onShow` listeners and records each answer as a word, in
 * order. It reports no losses, and nothing is really closed or quit.
 */
import { noLosses, type QuitBridge, type QuitRequest } from "../../../types/shell-dialogs.ts";
import { Listeners } from "../../ground/stores/listeners.ts";

/** The family `quit`. */
export class MemoryQuit implements QuitBridge {
  readonly answers: ("cancel" | "close-window" | "quit-app")[] = [];
  readonly requests = new Listeners<QuitRequest>();
  readonly onShow = this.requests.add;

  noteDrawn() {}

  async listLosses() {
    return noLosses;
  }

  cancel() {
    this.answers.push("cancel");
  }

  closeWindow() {
    this.answers.push("close-window");
  }

  quitApp() {
    this.answers.push("quit-app");
  }
}
