import type { Dialogs, OpenDialogResult, SaveDialogResult } from "../contract.ts";
import type { Memory } from "./host.ts";
import { Noted } from "./noted.ts";

export class MemoryDialogs extends Noted implements Dialogs {
  constructor(private readonly memory: Memory) {
    super(memory.calls);
  }

  setTexts() {}

  showFailure() {}

  async open(): Promise<OpenDialogResult> {
    return this.memory.answers.open.shift() ?? { canceled: true, filePaths: [] };
  }

  async save(): Promise<SaveDialogResult> {
    return this.memory.answers.save.shift() ?? { canceled: true };
  }
}
