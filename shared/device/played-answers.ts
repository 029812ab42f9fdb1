export interface PlayedAnswer {
  method: string;
  result?: unknown;
  /** In place of a result. */
  error?: string;
  delayMs?: number;
  /** How many answers this is; without it, all until it is set to 0. */
  times?: number;
}

/** What somebody who tries the clients has a computer say, in place of its own answers. */
export class PlayedAnswers {
  private readonly answers = new Map<string, PlayedAnswer>();

  set(answer: PlayedAnswer): void {
    if (answer.times === 0) this.answers.delete(answer.method);
    else this.answers.set(answer.method, { ...answer });
  }

  /** Null when the computer shall answer by itself. */
  async take(method: string): Promise<{ result: unknown } | { error: string } | null> {
    const answer = this.answers.get(method);
    if (!answer) return null;
    if (answer.times !== undefined && --answer.times === 0) this.answers.delete(method);
    const { delayMs, error, result = null } = answer;
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    return error === undefined ? { result } : { error };
  }
}
