/** A copy or move to another container, which may take an hour. */
interface Transfer {
  containerId: string;
  paths: readonly string[];
  answer: Promise<unknown>;
}

/**
 * The service gets the changes of one container in the order in which they were made. Transfers to other containers go
 * beside them.
 */
export class ContainerQueues {
  /** The last change of each container that has any under way; it never fails. */
  private readonly last = new Map<string, Promise<void>>();
  private readonly transfers = new Set<Transfer>();

  /** Also waits for the transfer of what it changes, of what lies in that, and of a folder above it. */
  run<Answer>(
    containerId: string,
    changedPaths: readonly string[],
    task: () => Promise<Answer>,
  ): Promise<Answer> {
    const answer = (this.last.get(containerId) ?? Promise.resolve()).then(async () => {
      const transfers = [...this.transfers].filter(
        (transfer) =>
          transfer.containerId === containerId && haveCommonFiles(transfer.paths, changedPaths),
      );
      await Promise.allSettled(transfers.map(({ answer }) => answer));
      return task();
    });
    const end = Promise.allSettled([answer]).then(() => {
      if (this.last.get(containerId) === end) this.last.delete(containerId);
    });
    this.last.set(containerId, end);
    return answer;
  }

  /** Begins once all earlier changes are made. Later ones don't wait for its end. */
  async transfer<Answer>(
    operation: "move" | "copy",
    containerId: string,
    paths: readonly string[],
    task: () => Promise<Answer>,
  ): Promise<Answer> {
    const changedPaths = operation === "move" ? paths : [];
    const { answer } = await this.run(containerId, changedPaths, async () => {
      const transfer = { containerId, paths, answer: task() };
      this.transfers.add(transfer);
      void Promise.allSettled([transfer.answer]).then(() => this.transfers.delete(transfer));
      return transfer;
    });
    return answer;
  }

  isBusy(containerId: string): boolean {
    return this.last.has(containerId);
  }
}

function haveCommonFiles(some: readonly string[], others: readonly string[]): boolean {
  return some.some((one) =>
    others.some((other) => `${one}/`.startsWith(`${other}/`) || `${other}/`.startsWith(`${one}/`)),
  );
}
