/*
 * Keeps the quit bridge in memory: a sent request reaches the `onShow` listeners, and a choice is
 * only recorded, so nothing closes or quits.
 */
import type { QuitBridge, QuitRequest } from "../../types/shell-dialogs.ts";
import { ShellSignal } from "./shell-signal.ts";

/** The family `quit`. */
export class MemoryQuit implements QuitBridge {
  readonly answers: ("cancel" | "close-window" | "quit-app")[] = [];
  readonly requests = new ShellSignal<QuitRequest>();
  readonly onShow = this.requests.subscribe;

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
