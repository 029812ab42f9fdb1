/** What recordings are said to hold. Nobody listens to them. */
export class Transcripts {
  private count = 0;
  private next: string | null = null;

  setNext(text: string): void {
    this.next = text;
  }

  take(): string {
    const text = this.next ?? `dictation ${++this.count}`;
    this.next = null;
    return text;
  }
}
