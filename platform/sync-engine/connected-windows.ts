import type { EngineWindow } from "./session.ts";

interface Question {
  window: EngineWindow;
  ask(window: EngineWindow): void;
  fail(error: Error): void;
}

/** The windows that sync. Credentials and uploads come from one of them, and from another when it goes. */
export class ConnectedWindows {
  private readonly windows = new Set<EngineWindow>();
  private readonly questions = new Set<Question>();

  get size(): number {
    return this.windows.size;
  }

  has(window: EngineWindow): boolean {
    return this.windows.has(window);
  }

  add(window: EngineWindow) {
    this.windows.add(window);
  }

  /** The window wants no more questions, but still answers those it has. */
  remove(window: EngineWindow) {
    this.windows.delete(window);
  }

  /** The window is no more: others get its questions. */
  lose(window: EngineWindow) {
    this.remove(window);
    const [next] = this.windows;
    for (const question of this.questions) {
      if (question.window !== window) continue;
      if (next) question.ask(next);
      else question.fail(new Error("No window is connected"));
    }
  }

  /** Null when no window is connected. */
  ask<Answer>(what: (window: EngineWindow) => Promise<Answer>): Promise<Answer> | null {
    const [first] = this.windows;
    if (!first) return null;
    return new Promise<Answer>((resolve, reject) => {
      const question: Question = {
        window: first,
        ask: (window) => {
          question.window = window;
          const isCurrent = () => question.window === window && this.questions.delete(question);
          what(window).then(
            (answer) => isCurrent() && resolve(answer),
            (error) => isCurrent() && reject(error),
          );
        },
        fail: (error) => {
          this.questions.delete(question);
          reject(error);
        },
      };
      this.questions.add(question);
      question.ask(first);
    });
  }
}
