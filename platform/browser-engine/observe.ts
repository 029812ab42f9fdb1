import type { WebContents } from "#platform/desktop/contract.ts";
import type { ConsoleLine } from "#shared/types/browser-engine.ts";
import type { Observe, Questions } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";

const maxLines = 200;
const maxLineLength = 1000;

/** What a tab's documents write into their console, the last of it. */
export class ConsoleLog {
  private lines: ConsoleLine[] = [];

  get all(): ConsoleLine[] {
    return this.lines.slice(-maxLines);
  }

  follow(page: WebContents) {
    page.on("did-navigate", () => {
      this.lines = [];
    });
    page.on("console-message", (level, text, source, line) => {
      this.lines.push({ level, text: text.slice(0, maxLineLength), source, line });
      // Some pages write all the time, so it is not cut each time.
      if (this.lines.length > 2 * maxLines) this.lines = this.all;
    });
  }
}

export function createObserve(tabs: EngineTabs): Observe {
  return {
    console: (context) => tabs.run(context, ({ log }) => log.all),
    recordNetwork: (context) => tabs.run(context, (tab) => tab.recordNetwork()),
    readNetwork: (context) =>
      tabs.run(context, async (tab) => {
        await tab.recordNetwork();
        return tab.network.all;
      }),
  };
}

/** A tab without a page asks nothing, and none is opened for that. */
export function createQuestions(tabs: EngineTabs): Questions {
  return {
    question: (context) => tabs.run(context, async ({ view }) => view?.page.question() ?? null),
    answerQuestion: (context, { accept, text }) =>
      tabs.run(context, async (tab) => {
        tab.noteAct(context);
        return tab.view?.page.answerQuestion(accept, text) ?? null;
      }),
  };
}
