/** The service gets the changes of one container in the order in which they were made. */
export class ContainerQueues {
  /** The last change of each container that has any under way; it never fails. */
  private readonly last = new Map<string, Promise<void>>();

  run<Answer>(containerId: string, task: () => Promise<Answer>): Promise<Answer> {
    const answer = (this.last.get(containerId) ?? Promise.resolve()).then(task);
    const end = answer
      .then(
        () => {},
        () => {},
      )
      .then(() => {
        if (this.last.get(containerId) === end) this.last.delete(containerId);
      });
    this.last.set(containerId, end);
    return answer;
  }

  isBusy(containerId: string): boolean {
    return this.last.has(containerId);
  }
}
